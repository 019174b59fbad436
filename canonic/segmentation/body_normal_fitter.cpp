#include "VRKPolyBodyNormalFitter.h"

#include "VRKPolyCanonicDetectOper.h"
#include "mesh/mesh_copy.h"

namespace {

// The triangles as a face of its own. Without a normal the mesh makes them, whatever the old face had been
// given.
VRKPolyFace MakeFace(const VRKIPolyMesh& source, const VRKRawCollint& triangles,
                     const VRKMathVector* normal) {
  std::vector<VRKMathPoint> points;
  std::vector<std::array<int, 3>> corners;
  VRKMapOfIntToInt newVertices(triangles.Size());
  for (const int triangle : triangles) {
    std::array<int, 3>& copy = corners.emplace_back(source.GetTriangle(triangle));
    for (int& vertex : copy) {
      if (newVertices.Insert(vertex, static_cast<int>(points.size()) + 1))
        points.push_back(source.GetVertexPosition(vertex));
      vertex = newVertices.Locate(vertex);
    }
  }
  VRKPolyFace face;
  face.surface = VRKIPolyMesh::New(points, corners);
  for (int vertex = 1; normal && vertex <= face.surface->GetNbVertices(); ++vertex)
    face.surface->SetNormal(vertex, *normal);
  return face;
}

}  // namespace

VRKPolyBody VRKPolyBodyNormalFitter::Run(const VRKPolyBody& body) const {
  VRKPolyCanonicDetectOper detection;
  detection.SetToleranceAlignExact(static_cast<float>(m_FittingTolerance));
  detection.SetPlaneSurfDetection(1);

  VRKPolyBody fitted;
  fitted.sag = body.sag;
  for (const VRKPolyFace& face : body.faces) {
    // A copy has no gaps in its numbering, which the detection would refuse.
    const VRKPolyPtr<VRKIPolyMesh> surface =
        face.surface ? VRKPolyMeshCopyOper().Run(*face.surface) : VRKPolyPtr<VRKIPolyMesh>();
    if (!surface || surface->GetNbTriangles() == 0) continue;
    VRKPolyIntegerSetPartition patches;
    VRKPolySegmentLayer forms;
    VRKRawCollint remainder;
    if (detection.Run(*surface, surface->GetTriangleIterator(), patches, &forms, false) != S_OK)
      for (const int triangle : surface->GetTriangleIterator()) remainder.Append(triangle);
    for (const int patch : patches.GetSubSets()) {
      const VRKRawCollint triangles = patches.GetSubSetElements(patch);
      VRKMathPoint origin;
      VRKMathVector normal;
      if (static_cast<unsigned int>(triangles.Size()) > m_MinimumTriangles &&
          forms.GetGeometricForm(patch).GetPlaneParameters(origin, normal))
        fitted.faces.push_back(MakeFace(*surface, triangles, &normal));
      else
        remainder.Append(triangles);
    }
    if (remainder.Size() > 0) fitted.faces.push_back(MakeFace(*surface, remainder, nullptr));
  }
  return fitted;
}
