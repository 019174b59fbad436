#pragma once

#include <optional>
#include <span>
#include <vector>

#include "../mesh/mesh.h"

// What is asked of sets of triangles on a mesh.

// In the order in which the triangles name them, each once.
VRK_EXPORT VRKRawCollint GetVerticesOfFacets(const VRKIPolyMesh& mesh, const VRKRawCollint& facets);
VRK_EXPORT std::vector<VRKMathPoint> GetPositions(const VRKIPolyMesh& mesh, const VRKRawCollint& vertices);
VRK_EXPORT VRKMathBox GetBoxOfFacets(const VRKIPolyMesh& mesh, std::span<const int> facets);
// Of all: without the vertices that no triangle uses, which may lie anywhere.
VRK_EXPORT VRKMathBox GetBoxOfFacets(const VRKIPolyMesh& mesh);

VRK_EXPORT VRKMathBox GetBoxOfPoints(std::span<const VRKMathPoint> points);
VRK_EXPORT VRKMathPoint GetMeanPoint(std::span<const VRKMathPoint> points);  // the origin without points
// The plane nearest to the triangles' vertices, its normal on the side of the given one. None for vertices on
// one line.
VRK_EXPORT std::optional<VRKMathPlane> GetMeanPlane(const VRKIPolyMesh& mesh, const VRKRawCollint& facets,
                                                    const VRKMathVector& side);

// The triangle that runs along the edge from b to a, so lies on the right of the way from a to b; 0 = none.
VRK_EXPORT int getEdgeRightTriangle(const VRKIPolyMesh& mesh, int a, int b);
