// The segmentation as a list of its steps, and those that insert the watershed lines into the mesh.
#include "watershed/segmentation.h"

#include <stdexcept>

#include "mesh/facet_geometry.h"
#include "mesh/file_obj.h"
#include "mesh/mesh_copy.h"
#include "watershed/basins.h"

using Segmentation = VRKPolyWatershedSegmentationOperatorImpl;

std::unique_ptr<VRKPolyWatershedSegmentationOperator> VRKPolyWatershedSegmentationOperator::CreateInstance(
    const VRKIPolyMesh& terrain, const VRKTolerance& tolerance) {
  return VRKPolyWatershedSegmentationOperatorPriv::CreateInstancePriv(terrain, tolerance);
}

std::unique_ptr<VRKPolyWatershedSegmentationOperatorPriv>
VRKPolyWatershedSegmentationOperatorPriv::CreateInstancePriv(const VRKIPolyMesh& terrain,
                                                             const VRKTolerance& tolerance) {
  return std::make_unique<Segmentation>(terrain, tolerance);
}

// The steps remove and add triangles in place, so they work on a copy and the caller's terrain
// keeps its own.
Segmentation::VRKPolyWatershedSegmentationOperatorImpl(const VRKIPolyMesh& terrain,
                                                       const VRKTolerance& tolerance)
    : m_Mesh(VRKPolyMeshCopier::Copy(terrain)),
      m_Tolerance(tolerance),
      m_Run("VRKPolyWatershedSegmentationOperatorImpl") {}

// An interrupted first half also returns S_OK, so Unflatten is reached then too and has to cope
// with data that was emptied.
HRESULT Segmentation::Run(Data& data) {
  m_Run.Announce();
  return RunWithoutUnflatten(data) < 0 ? E_FAIL : Unflatten(data);
}

HRESULT Segmentation::RunWithoutUnflatten(Data& data) {
  // This test comes before data is cleared, so a refused second call leaves the caller's earlier
  // result as it was. The flag is set before any step can fail: after a failure the mesh may be
  // half cut, and another attempt needs a new object.
  if (m_HasStarted) return m_Run.Fail(42, "RunWithoutUnflatten", " : the terrain has already been segmented");
  m_HasStarted = true;
  DumpTerrain();
  data = {};
  // Serves each way out of the function, also a failed step. Operators that a short run has not
  // made yet are null and are passed over.
  const AtEndOfRun cleanUp([&] {
    // These serve longer than the run, perhaps longer than its observer lives.
    const auto takeObserverFrom = [](const auto&... operators) {
      ((operators ? operators->SetObserver(nullptr) : void()), ...);
    };
    takeObserverFrom(m_Tilter, m_RingOpe, m_SlopeOpe, m_IndexOpe, m_FlowOpe, m_ComplexConvex);
    if (!m_Run.IsComputed()) data = {};  // nothing half done
  });
  return RunSteps(data);
}

HRESULT Segmentation::RunSteps(Data& data) {
  struct Step {
    HRESULT (Segmentation::*run)(Data&);
    int errorCode;
    const char* message;
  };
  // The order matters. Points must be complete before MakePolygons numbers them, since chords and
  // segments refer to those numbers; Triangulate gives the numbers their vertices, which
  // CollectForbiddenEdges needs; and its edges bound the basins. Three steps share code 27, so
  // their messages tell them apart; an empty message is not printed.
  static constexpr Step kSteps[] = {
      {&Segmentation::InitSeeds, 42, ""},
      {&Segmentation::TracingWatershed, kRun, ""},
      {&Segmentation::MergeFlows, 43, ""},
      {&Segmentation::InsertPoints, 27, " : error in AddPointOnEdge"},
      {&Segmentation::MakePolygons, 30, " : error in MakePolygon"},
      {&Segmentation::InsertEdges, 27, " : error in AddEdgeInTriangle"},
      {&Segmentation::Triangulate, 29, " : error in Triangulate"},
      {&Segmentation::SubdivideEdges, 27, " : error in AddSegmentOnEdge"},
      {&Segmentation::CollectForbiddenEdges, 31, " : error in GetForbiddenEdges "},
      {&Segmentation::ComputeBasins, 44, " : error in SegmentMesh"},
      {&Segmentation::EmbeedFlows, 45, " : error in embeed flow"},
  };
  for (const Step& step : kSteps) {
    if ((this->*step.run)(data) < 0) {
      if (*step.message) m_Run.Print("RunWithoutUnflatten", step.message);
      m_Run.ReportError(step.errorCode);
      return E_FAIL;
    }
    // S_OK is therefore no proof of a result: a stop here skips Finish, and the clean-up empties
    // data unless m_Run counts as computed. The null test covers an InitSeeds that returned S_OK
    // before it had made the flow operator.
    if (!m_FlowOpe || !m_FlowOpe->IsComputed() || m_Run.IsInterrupted()) return S_OK;
  }
  return m_Run.Finish();
}

// On request, for debugging.
void Segmentation::DumpTerrain() const {
  if (!VRKGetEnv("WATERSHED_DUMP_TERRAIN")) return;
  const VRKUnicodeString path = VRKTempFile("inputmesh.obj");
  VRKPolyFileOBJ file;
  // A dump that cannot be written is given up without a message, and the run goes on.
  if (path.empty() || file.Write(path) != 0) return;
  m_Run.Print("RunWithoutUnflatten", " : write input mesh -> " + path);
  file.Put(*m_Mesh);
}

template <class Body>
HRESULT Segmentation::ForEachElement(const char* step, Body&& body) {
  const VRKPolyWatershedTimer timer(std::string("VRKPolyWatershedSegmentationOperatorImpl::") + step);
  m_Run.Begin(step);
  double count = 0;
  // The observer is asked once per line, not per element, and progress counts whole lines: four
  // lines report 0, 0.25, 0.5 and 0.75. An interruption leaves with S_OK and is noticed by
  // RunSteps.
  for (const Flow_t& flow : m_Flows) {
    for (const PathElem& element : flow.m_Path)
      if (body(element) < 0) return E_FAIL;
    if (m_Run.IsInterrupted()) return S_OK;
    m_Run.Progress(count++ / static_cast<double>(m_Flows.size()));
  }
  timer.Stop();
  return S_OK;
}

HRESULT Segmentation::InsertPoints(Data&) {
  m_ComplexConvex = std::make_unique<VRKPolyConvexComplexSubdivision>(*m_Mesh, m_Run);
  // Elements that follow one another may name the same point twice; MakePolygon drops the
  // repetition. Ends on a vertex need no new point and are ignored by AddPointOnEdge.
  return ForEachElement("PointInsertion", [&](const PathElem& element) {
    const HRESULT status = m_ComplexConvex->AddPointOnEdge(element.m_Start);
    return status < 0 ? status : m_ComplexConvex->AddPointOnEdge(element.m_End);
  });
}

// A step of no length would be a cut from a vertex to itself.
HRESULT Segmentation::InsertEdges(Data&) {
  return ForEachElement("EdgeInsertion", [&](const PathElem& element) {
    if (element.m_Type != PathElem::AcrossTriangle || element.m_Start.m_Point == element.m_End.m_Point)
      return S_OK;
    return m_ComplexConvex->AddEdgeInTriangle(element.m_Triangle, element.m_Start, element.m_End);
  });
}

// A triangle that the tilter has split leads to what has become of its parts.
HRESULT Segmentation::Triangulate(Data& data) {
  std::map<int, std::vector<int>>& subTriangles = data.m_SubTriangles;
  const HRESULT status = m_ComplexConvex->Triangulate(subTriangles);
  const auto& splits = m_Tilter->GetSplitTriangles();
  // If 7 was split into 8 and 9, and 9 later into 10 and 11, the walk backwards first gathers 10
  // and 11 under 9, then moves them together with 8 under 7. Taking the entry of a part out of the
  // map leaves no key for a triangle that came from a split.
  for (auto split = splits.rbegin(); split != splits.rend(); ++split) {  // parts were split later
    std::vector<int> replacements;
    for (const int part : split->m_NewTriangles)
      if (auto parts = subTriangles.extract(part))
        replacements.insert(replacements.end(), parts.mapped().begin(), parts.mapped().end());
      else if (m_Mesh->IsValidTriangle(part))
        replacements.push_back(part);
    subTriangles[split->m_Triangle] = std::move(replacements);
  }
  // An extra triangle gets a copy of its partner's list, and the partner keeps its own. Backwards
  // again: with the pairs (5, 6) and later (6, 7), triangle 6 has its list before 5 asks for it.
  const auto& extras = m_Tilter->GetExtraTriangles();
  for (auto extra = extras.rbegin(); extra != extras.rend(); ++extra)
    if (const auto parts = subTriangles.find(extra->second); parts != subTriangles.end())
      subTriangles[extra->first] = parts->second;
    else if (m_Mesh->IsValidTriangle(extra->second))
      subTriangles[extra->first] = {extra->second};
  return status;
}

HRESULT Segmentation::SubdivideEdges(Data&) {
  return ForEachElement("EdgeSubdvision", [&](const PathElem& element) {
    if (element.m_Type != PathElem::AlongEdge) return S_OK;
    std::pair<int, int> edge = m_FlowOpe->GetEdgeOfElem(element);
    if (edge.first == -1) return m_Run.Fail(kInsideOneEdge, "RunWithoutUnflatten", " : invalid config");
    // The edge must point uphill, as the watershed lines do: a segment that runs against its edge
    // would yield no forbidden edges, and the basins on both sides would run together there.
    if (!m_RingOpe->IsLower(edge.first, edge.second)) std::swap(edge.first, edge.second);
    return m_ComplexConvex->AddSegmentOnEdge(element.m_Start, element.m_End, edge);
  });
}

HRESULT Segmentation::ComputeBasins(Data& data) {
  return VRKPolyWatershedBoundaryOpe(*m_Mesh, m_ForbiddenEdges, m_Run)
      .Run(m_Minima, data, m_NbRemainingTriangles,
           [&](const std::vector<int>& triangles) { return FindBottom(triangles); });
}

// The ground above a river that runs over a pass hangs on its basin by a vertex only.
int Segmentation::FindBottom(const std::vector<int>& triangles) const {
  // The fans contain triangles without area, whose middle lies on a side; the largest one gives a
  // starting point well inside the part.
  const int largest = FindLargestTriangle(*m_Mesh, triangles);
  const VRKMathPoint middle = VRKFacetCentroid(m_Mesh->GetTrianglePositions(largest));
  // m_Parting knows the terrain before it was cut, so the triangle's number is first led back to
  // the one it is a part of. Vertex 0 means that no vertex was reached, and 0 is passed on as "no
  // bottom".
  const int vertex = m_Parting->FollowFrom(middle, m_ComplexConvex->GetOldTriangle(largest)).m_Vertex;
  return vertex != 0 ? m_Parting->FindPit(vertex) : 0;
}

std::unordered_map<int, std::vector<Slope>> Segmentation::GetSlopesAtVertices() const {
  // The flow operator is null until InitSeeds has made it, so a call before a run ends here.
  if (!m_FlowOpe) throw std::runtime_error("flowimpl == null");
  std::unordered_map<int, std::vector<Slope>> slopes;
  // Goes through the tilted terrain, not m_Mesh, which also holds vertices that the flow operator
  // does not know. A vertex without a descending slope gets no entry.
  for (const int v : m_TiltedTerrain->GetVertexIterator())
    if (std::vector<Slope> atVertex =
            m_FlowOpe->GetSlopesAtVertices().GetAll(v, VRKPolyDropPathOnTerrainOperator::kDescending);
        !atVertex.empty())
      slopes.emplace(v, std::move(atVertex));
  return slopes;
}

VRKPolyRidgeValleyOperator* Segmentation::GetRidgeValleyOpe() const {
  if (!m_FlowOpe) throw std::runtime_error("flowimpl == null");
  return m_FlowOpe->GetRidgeValleyOpe();
}
