/*
 * Divides fillet patches that are much longer than wide, or much wider than long, at some of their
 * sections. DetectOneForm first runs on each fillet; those that are not closed then go through
 * Trim, which picks the sections, lays a path along mesh edges beside each and gathers the
 * triangles between the paths. All pieces are known before the first triangle changes its patch,
 * and they come largest first, on which the choice of their patches relies.
 */
#include "mesh/mesh_copy.h"
#include "mesh_tools/geodesic.h"
#include "mesh_tools/triangle_walk.h"
#include "segmentation_steps/steps.h"
#include "segmentation_steps/walls.h"
#include "segments/patch_topology.h"
#include "system/output.h"

namespace {

bool HasWidth(const SectionOnVertex& section) {
  return section._Points.size() >= 2;
}

// Sections of fewer than two points count neither in the sum nor in the divisor. Where there are
// no others the result is 0, and GetCuts then gives no cuts.
double GetMeanWidth(std::span<const SectionOnVertex> sections) {
  double sum = 0;
  int count = 0;
  for (const SectionOnVertex& section : sections) {
    if (!HasWidth(section)) continue;
    ++count;
    for (std::size_t i = 1; i < section._Points.size(); ++i)
      sum += section._Points[i - 1].DistanceTo(section._Points[i]);
  }
  return count > 0 ? sum / count : 0;
}

// Sections that divide the spine into eight parts or fewer. None when the fillet is not much longer than it
// is wide, nor much wider than long.
std::vector<SectionOnVertex> GetCuts(std::span<const SectionOnVertex> sections) {
  constexpr double kLong = 10, kPart = 0.125, kNothing = 1e-6;
  double length = 0;
  for (std::size_t k = 1; k < sections.size(); ++k)
    length += sections[k - 1]._Center.DistanceTo(sections[k]._Center);
  const double width = GetMeanWidth(sections);
  // With a length of 100, a width of 8 goes on, as 100 is not below 80; a width of 12 ends here,
  // as 100 is below 120.
  if (std::min(length, width) <= kNothing || std::max(length, width) < kLong * std::min(length, width))
    return {};
  std::vector<SectionOnVertex> cuts;
  double sinceCut = 0;
  // A cut goes at the last section before the part would grow too long, and the step beyond it
  // already counts for the next part. With a length of 80 a part is 10: sections 4 apart give sums
  // of 4, 8 and 12, so the cut is at 8, the sum restarts at 4, and the next cut is at 16.
  for (std::size_t k = 0; k + 1 < sections.size(); ++k) {
    if (!HasWidth(sections[k + 1])) continue;
    const double step = sections[k]._Center.DistanceTo(sections[k + 1]._Center);
    sinceCut += step;
    if (sinceCut < kPart * length) continue;
    if (HasWidth(sections[k])) cuts.push_back(sections[k]);
    sinceCut = step;
  }
  return cuts;
}

// Ways across a patch along its edges, and the pieces between them.
class PatchCutter {
 public:
  PatchCutter(SegmentationRun& run, const VRKPolyGeometric2DPatch& patch)
      : m_Run(run), m_Facets(patch.GetElements()) {
    m_Mesh = m_Copier.Run(run.mesh, m_Facets);
    UpdatePatchTopologyBqv(run, patch.GetId());
    m_Border = patch.GetContour().GetAllContourVertices();
  }

  // From border to border beside the section.
  void Cut(const SectionOnVertex& section) {
    // GetNearestOnBorder dereferences the smallest element, so the border must not be empty here.
    if (!m_Mesh || m_Border.Size() == 0) return;
    VRKPolyMeshGeodesicOperator geodesic(*m_Mesh);
    geodesic.SetStartExtremity(m_Copier.GetNewVertex(GetNearestOnBorder(section._Points.front())));
    geodesic.SetEndExtremity(m_Copier.GetNewVertex(GetNearestOnBorder(section._Points.back())));
    if (geodesic.Run() != 0) {
      VRKHVMOutput::GetOut() << " Attention Error dans GeodesicOper ++++++++++++++++++++++ \n";
      return;
    }
    VRKRawCollint path;
    geodesic.GetShortestPath(path);
    // The path comes in the vertex numbers of the copied mesh, but the walls are used for a walk
    // on the mesh of the run.
    for (int& vertex : path) vertex = m_Copier.GetOldVertex(vertex);
    m_Walls.Add(path);
  }

  // The largest piece first.
  std::vector<VRKRawCollint> GetPieces() const {
    std::vector<VRKRawCollint> pieces;
    VRKMapOfIntToInt isMet(m_Facets.Size());
    for (const int facet : m_Facets) {
      if (isMet.Find(facet)) continue;
      pieces.push_back(m_Walls.Walk(m_Run, facet));
      for (const int met : pieces.back()) isMet.Insert(met, 1);
    }
    std::stable_sort(pieces.begin(), pieces.end(),
                     [&](const auto& a, const auto& b) { return GetArea(a) > GetArea(b); });
    return pieces;
  }
  double GetArea(const VRKRawCollint& facets) const {
    double area = 0;
    for (const int facet : facets) area += m_Run._FacetAreas[facet];
    return area;
  }

 private:
  int GetNearestOnBorder(const VRKMathPoint& point) const {
    return *std::min_element(m_Border.begin(), m_Border.end(), [&](int a, int b) {
      return point.SquareDistanceTo(m_Run.mesh.GetVertexPosition(a)) <
             point.SquareDistanceTo(m_Run.mesh.GetVertexPosition(b));
    });
  }
  SegmentationRun& m_Run;
  const VRKRawCollint m_Facets;
  VRKPolyMeshCopyOper m_Copier;
  VRKPolyPtr<VRKIPolyMesh> m_Mesh;  // of the patch alone: ways across do not leave it
  VRKRawCollint m_Border;
  Walls m_Walls;
};

// The triangles of a crumb still belong to the fillet's own patch, which is among the parts.
// Without the test that the neighbour is outside the crumb, they would pass for the largest piece.
// A crumb that touches no part goes to the first one.
int GetPartBeside(const SegmentationRun& run, const VRKRawCollint& crumb, const VRKRawCollint& parts) {
  for (const int facet : crumb)
    for (const int next : VRKTrianglesBeside(run.mesh, facet))
      if (const int part = run.segments.GetElementPatch(next);
          part != 0 && parts.Locate(part) != 0 && crumb.Locate(next) == 0)
        return part;
  return parts[1];
}

// The largest piece keeps the sections. Crumbs between a way and the border join the piece beside them.
void Trim(SegmentationRun& run, const VRKPolyFilletPatch& fillet) {
  constexpr double kCrumb = 0.01;  // of the fillet
  PatchCutter cutter(run, fillet);
  for (const SectionOnVertex& cut : GetCuts(fillet._Sections)) cutter.Cut(cut);
  // Measured before the loop, which takes triangles away from the fillet: of an area of 500,
  // pieces below 5 are crumbs.
  const double smallest = kCrumb * EstimateAreaOfPatch(run, fillet);
  VRKRawCollint parts;
  // As areas only fall from piece to piece, the crumbs come last, when all larger pieces have
  // their patches and the list of parts is not empty.
  for (const VRKRawCollint& piece : cutter.GetPieces()) {
    int part = 0;
    if (parts.Size() == 0) {
      part = fillet.GetId();
    } else if (cutter.GetArea(piece) >= smallest) {
      VRKPolyFilletPatch& added = run.segments.AddFilletPatch();
      added._Radius = fillet._Radius;
      part = added.GetId();
    } else {
      part = GetPartBeside(run, piece, parts);
    }
    for (const int facet : piece) MoveFacetToPatch(run, facet, part);
    parts.Append(part);
  }
}

}  // namespace

void TrimFilletStep(SegmentationRun& run) {
  for (const int id : run.segments.GetPartition().GetSubSets())
    if (run.segments.GetPatchAs<VRKPolyFilletPatch>(id)) DetectOneForm(run, id, kFillets, true);
  for (const int id : run.segments.GetPartition().GetSubSets()) {
    const auto* fillet = run.segments.GetPatchAs<VRKPolyFilletPatch>(id);
    if (fillet && !fillet->_Closed) Trim(run, *fillet);
  }
}
