/*
 * Runs a shape through the whole segmentation once and sorts the outcome by the kind of form, for
 * tests to query. The constructor does all the work: it builds the mesh, runs the operator, then
 * adds up each patch under its form's type; the getters only read what it stored. Separate from
 * that, a helper lists one shape in several positions.
 */
#pragma once

#include <gtest/gtest.h>

#include <map>

#include "VRKPolyCanonicDetectOper.h"
#include "support/form_families.h"
#include "support/shapes.h"

// Faces of one kind: how many there are, their whole area and their radii.
struct Faces {
  int count = 0;
  double area = 0;
  std::vector<double> radii;
};

// A shape after a whole run with merge stages.
class Segmented {
 public:
  explicit Segmented(const support::Shape& shape) : m_Mesh(support::MakeMesh(shape)) {
    VRKPolyCanonicDetectOper segmentation;
    support::SwitchOnFamilies(segmentation);
    // A constructor cannot hold ASSERT_EQ, which returns, so a failed run is recorded and the
    // lines below go on with whatever patches it left.
    EXPECT_EQ(segmentation.Run(*m_Mesh, m_Mesh->GetTriangleIterator(), m_Patches, &m_Forms, true), S_OK);
    for (const int id : m_Patches.GetSubSets()) AddFace(id);
    segmentation.GetSmallAngleTriangles(m_Needles);
    segmentation.Get_ZonesToDebug(recognisedKinds);
  }

  VRKRawCollint recognisedKinds;

  int GetNbTriangles() const {  // in all patches, with those too thin for one
    int count = m_Needles.Size();
    for (const int id : m_Patches.GetSubSets()) count += m_Patches.GetNbElements(id);
    return count;
  }
  // Of each triangle: the first one of its patch, and the patch's kind; 0 for those in none.
  std::vector<std::array<int, 2>> GetPatches() const {
    std::vector<std::array<int, 2>> patches(static_cast<std::size_t>(m_Mesh->GetNbTriangles()));
    for (const int id : m_Patches.GetSubSets()) {
      const VRKRawCollint facets = m_Patches.GetSubSetElements(id);
      // The lowest triangle number stands for the patch, so results can be compared without
      // relying on patch ids. It needs a patch with at least one triangle.
      const int first = *std::min_element(facets.begin(), facets.end());
      // Triangles count from 1, the vector from 0.
      for (const int t : facets) patches[t - 1] = {first, m_Forms.GetGeometricForm(id).GetType()};
    }
    return patches;
  }
  Faces Get(int type) const {
    const auto found = m_Faces.find(type);
    // A kind without patches gives zero counts and adds no entry to the map.
    return found != m_Faces.end() ? found->second : Faces();
  }

 private:
  void AddFace(int id) {
    const VRKPolyGeometricForm form = m_Forms.GetGeometricForm(id);
    Faces& faces = m_Faces[form.GetType()];
    ++faces.count;
    for (const int t : m_Patches.GetSubSetElements(id)) {
      const auto [a, b, c] = m_Mesh->GetTrianglePositions(t);
      faces.area += Cross(b - a, c - a).Norm() / 2;
    }
    VRKMathPoint p;
    VRKMathVector axis;
    double r = 0, s = 0;
    if (form.GetCylinderParameters(p, axis, r) || form.GetSphereParameters(p, r)) faces.radii.push_back(r);
    // A torus adds two radii and a plane none, so radii need not have as many entries as count.
    if (form.GetTorusParameters(p, axis, r, s)) faces.radii.insert(faces.radii.end(), {r, s});
  }

  VRKPolyPtr<VRKIPolyMesh> m_Mesh;
  VRKPolyIntegerSetPartition m_Patches;
  VRKPolySegmentLayer m_Forms;
  VRKRawCollint m_Needles;
  std::map<int, Faces> m_Faces;
};

// Turned and moved.
inline std::vector<support::Shape> GetPlacements(const support::Shape& shape) {
  return {shape, support::Turned(shape, {1, 0, 0}, support::kFullTurn / 4),
          support::Turned(shape, {0, 1, 0}, support::kFullTurn / 4),
          support::Moved(support::Turned(shape, {1, 2, 3}, 0.7), {5000, -2000, 500}),
          support::Moved(support::Turned(shape, {-3, 1, 1}, 2.1), {-300, -400, -5000})};
}
