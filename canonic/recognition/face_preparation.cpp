/*
 * Turns the input surface into the arrays and measures that the detection of forms reads. ReadFace
 * copies the mesh, then collects points, centres and normals; PrepareFace goes on to borders,
 * filtered points, sag, noise and the starting tolerance. Vertices and triangles are numbered from
 * 1 and the arrays from 0, hence the many shifts by one. The steps build on each other through the
 * shared state, so their order matters.
 */
#include "VRKPolyP2D_UtilKTW.h"
#include "kernels/default_sag.h"
#include "kernels/height_remainders.h"
#include "math/curved_facets.h"
#include "mesh_tools/geo_util.h"
#include "mesh_tools/holes.h"
#include "recognition/border_curves.h"
#include "recognition/corners.h"
#include "recognition/face_candidates.h"
#include "system/output.h"
#include "system/parallel.h"

namespace {

// Numbers start at 1, so the highest equals the count only when none is left out. Arrays indexed
// by t - 1 depend on this, and MeasureSag needs at least one triangle.
bool IsNumberedWithoutGaps(const VRKIPolyMesh& mesh) {
  return mesh.GetNbTriangles() > 0 && mesh.GetMaxTriangleIndex() == mesh.GetNbTriangles();
}

// True when every triangle has a normal, at least that of its neighbourhood.
bool ReadTriangles(FaceRecognition& state) {
  const int count = state._Mesh->GetNbTriangles();
  // The zero vectors also clear the values of an earlier face: a normal that is not supplied stays
  // zero and shows in the count below.
  state._TriangleNormals.assign(static_cast<std::size_t>(count), {});
  state._TriangleCenters.assign(static_cast<std::size_t>(count), {});
  VRKParallelFor(1, count + 1, [&](int t) {
    state._OperData->GetFacetNormal(t, state._TriangleNormals[t - 1]);
    state._OperData->GetTriangleCenter(t, state._TriangleCenters[t - 1]);
  });
  return std::ranges::count(state._TriangleNormals, VRKMathVector{}) == 0;
}

// Each triangle weighs the same, whatever its area. ReadTriangles must have filled the normals.
VRKMathVector GetMeanNormal(const FaceRecognition& state, int vertex) {
  VRKMathVector sum;
  for (const int t : state._Mesh->GetFacetNeighborsOfVertex(vertex)) sum += state._TriangleNormals[t - 1];
  return sum.Normalized();
}

void ReadVertexNormals(FaceRecognition& state) {
  const VRKIPolyMesh& mesh = *state._Mesh;
  state._Normals.resize(state._Points.size());
  // Each task writes only its own element, so the array gets its full size before the loop.
  VRKParallelFor(1, mesh.GetNbVertices() + 1, [&](int v) {
    const VRKMathVector normal = mesh.GetNormal(v);
    state._Normals[v - 1] = normal == VRKMathVector{} ? GetMeanNormal(state, v) : normal;
  });
}

// Of a model so small that all its triangles count as degenerate, or of one without area.
void ComputeNormals(FaceRecognition& state) {
  // Replaces every normal, including those that ReadTriangles could read, so that all come from
  // the same source.
  const VRKPolyGeoUtil geometry(*state._Mesh);
  state._Normals.resize(state._Points.size());
  VRKParallelFor(1, state._Mesh->GetNbTriangles() + 1,
                 [&](int t) { state._TriangleNormals[t - 1] = geometry.GetTriangleNormal(t); });
  VRKParallelFor(1, state._Mesh->GetNbVertices() + 1,
                 [&](int v) { state._Normals[v - 1] = geometry.GetVertexNormal(v); });
}

// Keeps the square of the longest median of each triangle. Corners (0, 0), (4, 0) and (0, 3) give
// 6.25, 18.25 and 13, so 18.25 is stored; whoever needs lengths must take the root.
void MeasureTriangles(FaceRecognition& state) {
  state._TriangleMedians.resize(state._TriangleCenters.size());
  VRKParallelFor(1, state._Mesh->GetNbTriangles() + 1, [&](int t) {
    const auto [a, b, c] = state._Mesh->GetTrianglePositions(t);
    state._TriangleMedians[t - 1] =
        std::max({b.SquareDistanceTo(Lerp(a, c, 0.5)), a.SquareDistanceTo(Lerp(b, c, 0.5)),
                  c.SquareDistanceTo(Lerp(a, b, 0.5))});
  });
}

void FindBorders(FaceRecognition& state) {
  constexpr double kShortestBorder = 0.25;  // of the longest one
  state._Holes = VRKPolyGetHolesOper::Run(*state._Mesh);
  // Counts all borders, also the short ones that are left out of _Borders below.
  state._NbBorders = static_cast<int>(state._Holes.size());
  double longest = 0, sum = 0;
  for (const VRKRawCollint& hole : state._Holes) {
    const double length = GetLength(state, hole);
    longest = std::max(longest, length);
    sum += length;
  }
  // A strip of 10 by 1 has area 10 and perimeter 22, which gives 0.91, close to its true width. A
  // closed surface has no border and counts as infinitely wide.
  state._Width = sum > 0 ? 2 * state._Area / sum : VRKMathInfinite;
  state._Borders.clear();
  // With a longest border of 100, one of 25 stays and one of 20 goes.
  for (const VRKRawCollint& hole : state._Holes)
    if (GetLength(state, hole) >= kShortestBorder * longest) state._Borders.push_back(hole);
}

// Points of a straight border say nothing about a form, and where there are many they outvote the others.
void FilterPoints(FaceRecognition& state) {
  constexpr double kStraight = 0.5;  // degrees
  std::vector<char> isAligned(state._Points.size());
  if (state._FiltreAlignPts)
    for (const VRKRawCollint& hole : state._Holes) {
      // First the whole border is marked, then its corners are released. Vertices inside the face
      // are never marked.
      for (const int v : hole) isAligned[v - 1] = 1;
      for (const std::size_t corner : FindCorners(GetPositions(state, hole), kStraight))
        isAligned[hole[static_cast<int>(corner) + 1] - 1] = 0;
    }
  state._FilteredPoints.clear();
  for (std::size_t i = 0; i < state._Points.size(); ++i)
    if (!isAligned[i]) state._FilteredPoints.push_back(state._Points[i]);
  state._FilteredCenters = state._TriangleCenters;
  // Built last, as the fits must see only the points that passed the filter.
  state._FitPoints.emplace(state._FilteredPoints);
}

// How far the surface that the vertex normals suggest bulges out of its triangles.
double MeasureSag(const FaceRecognition& state) {
  std::vector<double> sags(state._TriangleCenters.size());
  VRKParallelFor(1, state._Mesh->GetNbTriangles() + 1, [&](int t) {
    const auto [a, b, c] = state._Mesh->GetTriangle(t);
    // The weights add up to 1 and pick a point near the middle of the curved patch, which is
    // compared with the centre of the flat triangle.
    const VRKMathPoint curved = VRKPolyMathPNTriangleSurface::Evaluate(
        state._Mesh->GetTrianglePositions(t),
        {state._Normals[a - 1], state._Normals[b - 1], state._Normals[c - 1]}, {0.33, 0.33, 0.34});
    sags[t - 1] = curved.DistanceTo(state._TriangleCenters[t - 1]);
  });
  // One strongly curved triangle decides for the whole face.
  return *std::max_element(sags.begin(), sags.end());
}

// Of a face that is flat or hardly bent, as the normals of its triangles tell; else 0.
double MeasureNoiseOfFace(const FaceRecognition& state) {
  constexpr double kFlat = 0.95;
  VRKMathVector sum;
  for (const VRKMathVector& normal : state._TriangleNormals) sum += normal;
  // Unit normals that all agree add up to their count, and spread shortens the sum. Two equal
  // halves tilted by 18 degrees to either side of the mean still pass, with cosine 0.951; at 19
  // degrees, with 0.946, they do not.
  if (sum.Norm() < kFlat * static_cast<double>(state._TriangleNormals.size())) return 0;
  return MeasureNoiseOfFlat(state, state._Points, sum.Normalized());
}

}  // namespace

// For a diagonal of 100 the limit is 0.3: a roughness of 0.2 is returned, one of 0.4 gives 0.
// Needs _BoxDiagonal from ReadFace.
double MeasureNoiseOfFlat(const FaceRecognition& state, std::span<const VRKMathPoint> points,
                          const VRKMathVector& normal) {
  constexpr double kLargest = 0.003;  // of the diagonal; more is the shape of the face
  const double noise = GetRoughness(points, normal);
  return noise < kLargest * state._BoxDiagonal ? noise : 0;
}

bool ReadFace(FaceRecognition& state) {
  state._ConstraintDataReady = false;
  // A refusal leaves the mesh and arrays of an earlier face in place, so callers must heed the
  // result.
  if (!state._Surface || !IsNumberedWithoutGaps(*state._Surface)) {
    VRKHVMOutput::GetOut() << " Invalide data \n";
    return false;
  }
  // _Face owns the copy and _Mesh only points into it. The next call replaces the copy, so
  // pointers to the old mesh must not be kept.
  state._Mesh = &state._Face.emplace(*state._Surface).Get();
  state._BoxDiagonal = state._Mesh->GetBoundingBox().GetDiagonal();
  VRKPolyP2D_UtilKTW(state._Mesh).ComputeArea(state._Area);
  state._Size = GetFaceSize(state._BoxDiagonal, state._Area);
  state._Tolerances._Exact = ScaleLimit(state, VRKPolyCanonicTolerances()._Exact);
  state._Tolerances.SetToleranceSag(static_cast<float>(state._TolSag));
  state._Tolerances.SetToleranceAlign(static_cast<float>(state._TolAlign));
  // Must follow the new mesh and precede ReadTriangles, which reads normals and centres through
  // it.
  state._OperData.emplace(state._Mesh, false);
  state._Triangles = VRKRawCollint();
  for (const int t : state._Mesh->GetTriangleIterator()) state._Triangles.Append(t);
  state._Points.clear();
  for (const int v : state._Mesh->GetVertexIterator())
    state._Points.push_back(state._Mesh->GetVertexPosition(v));
  // A single triangle without a normal sends the whole face to ComputeNormals, which relies on the
  // array sizes set here.
  if (ReadTriangles(state))
    ReadVertexNormals(state);
  else
    ComputeNormals(state);
  return true;
}

// FilterPoints needs the holes from FindBorders, while sag and noise need the normals from
// ReadFace.
bool PrepareFace(FaceRecognition& state) {
  if (!ReadFace(state)) return false;
  MeasureTriangles(state);
  FindBorders(state);
  FilterPoints(state);
  state._MeshSag = MeasureSag(state);
  state._Noise = MeasureNoiseOfFace(state);
  // Only a starting value: SetTolerances may raise it later or replace it by a tolerance of the
  // caller.
  state._TolCheck = state._TolOnVerticesIsSet ? state._TolOnVertices : state._MeshSag;
  // Without a sag from the caller, the estimate replaces the value that ReadFace has put there.
  if (!state._SagIsSet) state._Tolerances.SetToleranceSag(static_cast<float>(EstimateSag(*state._Mesh)));
  return true;
}
