/*
 * Cuts a mesh with planes at a vertex and hands out the section as points, segments or contours.
 * The constructor makes the VertexSections only for a mesh that is large enough; otherwise
 * _Sections stays null and no later call can cut. Run leaves its cut in _Sections, from which the
 * GetResult methods read, so it has to come before them. The V7K class takes its normals from
 * smooth triangles and can set a region of triangles before it passes the work to the base class.
 */
#include <algorithm>

#include "VRKPolyP2D_PlaneIntersector_V7K.h"
#include "fillet_sections/vertex_sections.h"

namespace {

constexpr int kNoMesh = 1000002, kSmallMesh = 9001000, kUnknownVertex = 9001005;
constexpr int kLargestSmallMesh = 6;  // vertices or triangles

}  // namespace

VRKPolyP2D_PlaneIntersector::VRKPolyP2D_PlaneIntersector(const VRKIPolyMesh* iMesh)
    : VRKPolyP2D_PlaneIntersector(iMesh, false) {}

// Both counts must exceed six, as the smaller one decides: an octahedron, with 8 triangles on 6
// vertices, is turned down with kSmallMesh.
VRKPolyP2D_PlaneIntersector::VRKPolyP2D_PlaneIntersector(const VRKIPolyMesh* iMesh, bool iSmoothNormals) {
  if (!iMesh)
    _Error = kNoMesh;
  else if (std::min(iMesh->GetNbTriangles(), iMesh->GetNbVertices()) <= kLargestSmallMesh)
    _Error = kSmallMesh;
  else
    _Sections =
        std::make_unique<VertexSections>(*iMesh, iSmoothNormals ? SectionMarch::Normals::OfSmoothTriangles
                                                                : SectionMarch::Normals::OfAllTriangles);
}

// Deleting through a unique_ptr needs the complete VertexSections, which is included here.
VRKPolyP2D_PlaneIntersector::~VRKPolyP2D_PlaneIntersector() = default;

HRESULT VRKPolyP2D_PlaneIntersector::Run(const VRKMathPlane& iPlane, int iVertex) {
  // Success does not reset _Error, so the returned value tells whether this cut was made.
  const bool isKnown = _Sections && _Sections->CanCutAt(iVertex);
  if (isKnown)
    _Sections->Cut(iPlane, iVertex);
  else
    _Error = _Sections ? kUnknownVertex : kNoMesh;
  return isKnown ? S_OK : E_FAIL;
}

HRESULT VRKPolyP2D_PlaneIntersector::RunOnVertex(int iVertex, SectionOnVertex& oSection) {
  oSection = {};
  // _Error keeps what the constructor put there: no mesh, or too small a one.
  if (!_Sections) return E_FAIL;
  if (!_Sections->CanCutAt(iVertex)) {
    _Error = kUnknownVertex;
    return E_FAIL;
  }
  oSection = _Sections->FindBest(iVertex);
  return S_OK;
}

HRESULT VRKPolyP2D_PlaneIntersector::ComputeAngle(const VRKMathPoint& iCenter, const VRKMathVector& iAxis,
                                                  double iRadius, double& oAngle,
                                                  std::vector<VRKMathPoint>& oPoints) const {
  return _Sections && _Sections->MeasureAngle(iCenter, iAxis, iRadius, oAngle, oPoints) ? S_OK : E_FAIL;
}

void VRKPolyP2D_PlaneIntersector::GetResultSegments(
    std::vector<std::array<VRKMathPoint, 2>>& oSegments) const {
  oSegments.clear();
  if (!_Sections) return;
  const SectionMarch& march = _Sections->march;
  for (const auto& [a, b] : _Sections->segments)
    oSegments.push_back({march.GetPosition(a), march.GetPosition(b)});
}

void VRKPolyP2D_PlaneIntersector::GetResultPoints(std::vector<VRKMathPoint>& oPoints) const {
  oPoints = _Sections ? _Sections->GetPoints() : std::vector<VRKMathPoint>();
}

HRESULT VRKPolyP2D_PlaneIntersector::GetResultContours(std::vector<VRKMathPoint>& oPoints,
                                                       VRKRawCollint& oContours) {
  oPoints.clear();
  oContours.RemoveAll();
  if (_Sections) return _Sections->GetContours(oPoints, oContours);
  _Error = kNoMesh;
  return E_FAIL;
}

void VRKPolyP2D_PlaneIntersector::SetTolerance(double iTolerance) {
  // Zero and negative values are ignored, and small ones are raised: 0.05 becomes 0.2, while 0.5
  // stays.
  if (_Sections && iTolerance > 0) _Sections->tolerance = std::max(iTolerance, 0.2);
}

VRKPolyP2D_PlaneIntersector_V7K::VRKPolyP2D_PlaneIntersector_V7K(const VRKIPolyMesh* iMesh)
    : VRKPolyP2D_PlaneIntersector(iMesh, true) {}

HRESULT VRKPolyP2D_PlaneIntersector_V7K::Run(const VRKMathPlane& iPlane, std::span<const int> iTriangles,
                                             int iVertex) {
  // The region must be set before the cut. An empty list lifts the one of an earlier call.
  List(iTriangles);
  return VRKPolyP2D_PlaneIntersector::Run(iPlane, iVertex);
}

HRESULT VRKPolyP2D_PlaneIntersector_V7K::RunOnVertex(int iVertex, SectionOnVertex& oSection,
                                                     std::span<const int> iTriangles) {
  List(iTriangles);
  if (_Sections && !iTriangles.empty()) _Sections->fewestPoints = 3;  // also for later vertices
  return VRKPolyP2D_PlaneIntersector::RunOnVertex(iVertex, oSection);
}

void VRKPolyP2D_PlaneIntersector_V7K::SetDynamicTolerance(double iRadius) {
  // A twentieth of the radius, without the lower bound of SetTolerance: radius 2 gives 0.1. Both
  // write the same value, so the later call counts.
  if (_Sections && iRadius > 0) _Sections->tolerance = iRadius / 20;
}

void VRKPolyP2D_PlaneIntersector_V7K::List(std::span<const int> triangles) {
  if (!_Sections) return;
  const VRKIPolyMesh& mesh = _Sections->march.GetMesh();
  // One flag for each triangle number, with an entry 0 so that numbers index it directly.
  // Refilling it clears the flags of the previous list.
  _IsListed.assign(static_cast<std::size_t>(mesh.GetMaxTriangleIndex()) + 1, 0);
  for (const int t : triangles)
    if (mesh.IsValidTriangle(t)) _IsListed[t] = 1;
  // The march gets the address of a member, which outlives this call. A list with nothing but
  // invalid numbers still sets a region, one without triangles.
  _Sections->march.SetRegion(triangles.empty() ? nullptr : &_IsListed);
}
