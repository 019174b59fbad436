#include "patch_growing/fillet_propagation.h"

#include "VRKPolyCanonicRecognizePolyFace.h"
#include "fillet_sections/median.h"
#include "kernels/folded_angle.h"
#include "mesh/mesh_copy.h"

namespace {

using Recogniser = VRKPolyCanonicRecognizePolyFace;

constexpr int kLargestPiece = 200;  // triangles

// What the recogniser finds on a few triangles.
struct Piece {
  NumberSet triangles;  // those of the fillet
  double radius = 0;
  std::vector<SectionOnVertex> sections;
  VRKMathVector axis;      // of the fillet at the triangle asked for
  bool isOutside = false;  // the ball lies on the side to which the normals point
};

std::optional<Piece> RecognizePiece(ExpansionRun& run, const VRKRawCollint& triangles, int reference) {
  const NumberSet all(triangles);
  VRKPolyMeshCopyOper copier;
  const auto face = copier.Run(run._Mesh, triangles);
  if (!face || !all.Contains(reference)) return std::nullopt;
  Recogniser recogniser(*face);
  recogniser.SetFiltreAlignPts(true);
  Recogniser::Switches onlyFillets{};
  onlyFillets[Recogniser::Fillet] = true;
  recogniser.SetDetectOption(onlyFillets);
  recogniser.SetFilletVersion(false, true);
  recogniser.SetRefTriangle(all.GetPlace(reference));
  VRKPolyGeometricForm form;
  if (recogniser.Run() != 0) return std::nullopt;
  recogniser.GetType(form);
  if (!form.IsFillet()) return std::nullopt;

  Piece piece;
  VRKRawCollint rejected;
  recogniser.GetKOTriangles(rejected, piece.radius);
  const NumberSet isRejected(rejected);
  for (int i = 1; i <= triangles.Size(); ++i)
    if (!isRejected.Contains(i)) piece.triangles.Add(triangles[i]);
  bool isClosed = false;
  recogniser.GetParameters(piece.sections, isClosed);
  std::vector<double> radii;
  const VRKMathPoint centre = VRKFacetCentroid(run._Mesh.GetTrianglePositions(reference));
  const SectionOnVertex* nearest = nullptr;
  for (SectionOnVertex& section : piece.sections) {
    section._Vertex = copier.GetOldVertex(section._Vertex);
    radii.push_back(section._Radius);
    if (!nearest || section._Center.SquareDistanceTo(centre) < nearest->_Center.SquareDistanceTo(centre))
      nearest = &section;
  }
  if (!nearest) return std::nullopt;
  piece.radius = GetMedian(radii);
  piece.axis = nearest->_Axis;
  piece.isOutside = Dot(nearest->_Center - centre, GetShape(run, reference).normal) > 0;
  return piece;
}

// Takes out the flat zones that are coarser than the rest of the list.
VRKRawCollint FilterFilletStart(ExpansionRun& run, VRKRawCollint triangles) {
  for (int before = -1; before != triangles.Size();) {
    before = triangles.Size();
    const NumberSet list(triangles);
    NumberSet removed;
    for (const int t : GetBorderTriangles(run, list)) {
      if (removed.Contains(t)) continue;
      const FlatRegion& flat = GetFlatRegion(run, t);
      const auto getLargest = [&](const VRKRawCollint& some) {
        double largest = 0;
        for (const int u : some) largest = std::max(largest, GetShape(run, u).area);
        return largest;
      };
      const VRKRawCollint others = Without(triangles, NumberSet(flat.triangles));
      if (flat.nbBorders >= 2 || (others.Size() > 0 && getLargest(flat.triangles) > 2 * getLargest(others)))
        removed.Add(flat.triangles);
    }
    triangles = Without(triangles, removed);
  }
  return triangles;
}

// Triangles round one, by the first rule that finds more than a few; then without flat zones.
VRKRawCollint GrowPiece(ExpansionRun& run, int seed) {
  constexpr int kFew = 4;
  VRKRawCollint triangles = GrowBySimilarity(run, seed, LikeSeed::InSize, 15, kLargestPiece);
  if (triangles.Size() <= kFew) triangles = GrowBySimilarity(run, seed, LikeSeed::InArea, 15, kLargestPiece);
  if (triangles.Size() <= kFew) triangles = GrowRound(run, seed, kLargestPiece);
  return FilterFilletStart(run, triangles);
}

// Goes along the blend from piece to piece.
class FilletWalk {
 public:
  FilletWalk(ExpansionRun& run, Piece start) : m_Run(run), m_Start(std::move(start)) {
    m_Smallest = m_Largest = m_Start.radius;
    m_Sections = m_Start.sections;
    Take(m_Start);
  }

  void Run() {
    constexpr int kMostPieces = 100;
    NumberSet tried;
    int nbPieces = 0;
    for (bool hasGrown = true; hasGrown && nbPieces < kMostPieces;) {
      hasGrown = false;
      const VRKRawCollint region = m_Run._Region.GetNumbers();
      const double area = AddUp(m_Run, region).area;
      for (const int from : GetBorderTriangles(m_Run, m_Run._Region))
        for (const int t : m_Run._Mesh.GetTriangleNeighbors(from)) {
          if (t == 0 || nbPieces >= kMostPieces || m_Run._Region.Contains(t) || m_Run.IsDeactivated(t) ||
              tried.Contains(t))
            continue;
          tried.Add(t);
          if (!HasSimilarSize(GetShape(m_Run, t).size, GetShape(m_Run, from).size) ||
              OpensWidely(m_Run, m_Run._Region, t, area))
            continue;
          const VRKRawCollint triangles = GrowPiece(m_Run, t);
          const auto piece = RecognizePiece(m_Run, triangles, t);
          if (!piece || !Agrees(*piece, t)) {
            // Its neighbours would say the same.
            for (const int u : m_Run._Mesh.GetTriangle(t))
              for (const int near : m_Run._Mesh.GetFacetNeighborsOfVertex(u)) tried.Add(near);
            continue;
          }
          Take(*piece);
          m_Sections.insert(m_Sections.end(), piece->sections.begin(), piece->sections.end());
          ++nbPieces;
          hasGrown = true;
        }
    }
  }

  FilletRegion GetResult() {
    constexpr int kMostRounds = 20;
    for (int round = 0, size = -1; round < kMostRounds && size != m_Run._Region.GetSize(); ++round) {
      size = m_Run._Region.GetSize();
      CloseFilletRegion(m_Run, true);
    }
    FillSmallHoles(m_Run);
    std::vector<double> radii;
    for (const SectionOnVertex& section : m_Sections) radii.push_back(section._Radius);
    return {KeepPieceOfSeed(m_Run, m_Run._Region.GetNumbers(), m_Run._SeedTriangle), GetMedian(radii),
            m_Sections};
  }

 private:
  void Take(const Piece& piece) {
    m_Run._Region.Add(piece.triangles.GetNumbers());
    for (const int t : piece.triangles) m_AxisOf.Update(t, piece.axis);
  }

  // About the radius so far, the same side, and a direction that goes on from the neighbours\'.
  bool Agrees(const Piece& piece, int triangle) {
    constexpr double kLargestTurn = 60;  // degrees
    const double margin = m_Start.radius / 10;
    if (piece.radius < m_Smallest - margin || piece.radius > m_Largest + margin) return false;
    if (piece.isOutside != m_Start.isOutside || !piece.triangles.Contains(triangle)) return false;
    for (const int t : m_Run._Mesh.GetTriangleNeighbors(triangle))
      if (const VRKMathVector* axis = m_AxisOf.Find(t); axis && FoldedAngle(*axis, piece.axis) > kLargestTurn)
        return false;
    return true;
  }

  ExpansionRun& m_Run;
  const Piece m_Start;
  double m_Smallest, m_Largest;
  std::vector<SectionOnVertex> m_Sections;
  VRKHTable_K_D<int, VRKMathVector> m_AxisOf;  // by triangle
};

}  // namespace

std::optional<FilletRegion> PropagateFillet(ExpansionRun& run) {
  run._Region = {};
  const int seed = run._SeedTriangle;
  for (const VRKRawCollint& triangles : {GrowPiece(run, seed), GrowRound(run, seed, kLargestPiece)}) {
    const auto start = RecognizePiece(run, triangles, seed);
    if (!start || !start->triangles.Contains(seed)) continue;
    FilletWalk walk(run, *start);
    walk.Run();
    return walk.GetResult();
  }
  return std::nullopt;
}
