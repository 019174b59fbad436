#pragma once

#include <array>
#include <functional>
#include <vector>

#include "../math/vector.h"
#include "../system/export.h"
#include "../system/status.h"

#pragma push_macro("WindingRule")  // X.h defines it
#undef WindingRule

// Triangulates what closed lines enclose, also lines that cross or overlap: outlines with holes, unions of
// meshes. The lines are given as bars in any order. A place has the winding w when they turn w times round
// it, counter-clockwise counting as positive; the rule says which windings belong to the result.
//
//   VRKPolyPolygonWNBuilder2D builder;
//   for (const VRKMathPoint2D& corner : outline) builder.AddVertex(corner);
//   for (int i = 0; i < count; ++i) builder.AddBar(i, (i + 1) % count);
//   if (builder.Run([](int winding) { return winding != 0; }) < 0) …
//   builder.GetTriangles()
//
// Every bar inside the region becomes an edge, or a chain of edges, and given points are never moved. What is
// thinner than 1e-11 of the whole vanishes. Two meshes of 400,000 triangles each take some 1.5 s.
class VRK_EXPORT VRKPolyPolygonWNBuilder2D {
 public:
  // Where bars cross away from any vertex: on the bar from → to, t = 0 … 1 of its length from its start.
  // Never on the one that is a thousand times shorter: along it t would change too much with the last digits.
  struct NewVertex {
    VRKMathPoint2D position;
    int from, to;
    double t;
  };
  using WindingRule = std::function<bool(int winding)>;

  // Vertices count from 0 in the order of the calls.
  int AddVertex(const VRKMathPoint2D& p);
  // A bar of weight 0 bounds nothing but becomes an edge.
  void AddBar(int v1, int v2, int weight = 1);
  // Three bars round a triangle, turned counter-clockwise; one without area is left out.
  void AddFace(int a, int b, int c);

  // Fails for a coordinate that is not finite, an unknown vertex, and bars that split each other without end.
  // May be called again with another rule, which costs little.
  HRESULT Run(const WindingRule& keep);
  // Covers the places with w ≠ 0 that the rule keeps, each once. Triangles turn with the sign of w; none is
  // without area. Of vertices at one place they name the first. New vertices follow the given ones.
  const std::vector<std::array<int, 3>>& GetTriangles() const { return m_Triangles; }
  const std::vector<NewVertex>& GetNewVertices() const { return m_NewVertices; }

 private:
  struct Bar {
    int from, to, weight;
  };
  struct Face {
    std::array<int, 3> corners;
    int winding;
  };
  HRESULT Triangulate();
  bool AreInputsValid() const;

  std::vector<VRKMathPoint2D> m_Points;
  std::vector<Bar> m_Bars;
  bool m_IsTriangulated = false;
  std::vector<Face> m_Faces;  // all that the bars enclose
  std::vector<std::array<int, 3>> m_Triangles;
  std::vector<NewVertex> m_NewVertices;
};

#pragma pop_macro("WindingRule")
