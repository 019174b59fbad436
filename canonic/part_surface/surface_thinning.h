#pragma once

#include <array>
#include <vector>

#include "mesh/mesh.h"

// Takes corners out of a mesh that its surface does not need: each moves into one of its neighbours, and with
// it all triangles round it but those between both, where the surface stays within a limit of what it was
// (Klein, Liebich and Strasser 1996).
class SurfaceThinning {
 public:
  // Noise bends lines to and fro, as opposite rounds do: there these are not kept apart.
  explicit SurfaceThinning(const VRKIPolyMesh& mesh, bool isNoisy = false);

  // Some corners can go only after others. With several limits, growing ones, the surest go first.
  void Run(double limit);

  int GetNbRemoved() const { return m_NbRemoved; }
  // What there is now: triangles of the mesh under their numbers, then the new ones; 0, 0, 0 for those that
  // are gone.
  std::vector<std::array<int, 3>> GetTriangles() const;
  // Which of them lies where a triangle of the mesh was.
  int Locate(int triangle) const;

 private:
  // A triangle that there is or was. Those round a corner that went have the same successors.
  struct Piece {
    std::array<int, 3> corners{};
    int successors = 0, nbSuccessors = 0;
  };
  using Corners = std::array<VRKMathPoint, 3>;

  VRKMathPoint At(int vertex) const { return m_Mesh.GetVertexPosition(vertex); }
  Corners At(const std::array<int, 3>& t) const { return {At(t[0]), At(t[1]), At(t[2])}; }

  bool Remove(int corner);
  std::vector<int> GetWays(int corner);
  double RateWay(int corner, int target);
  VRKMathVector GetDirection(int corner, const Corners& old, const Corners& now) const;
  double GetDepth(const VRKMathPoint& p) const;
  bool StaysInPlace(int corner) const;
  bool IsSound(int corner, int target);
  void Move(int corner, int target);

  const VRKIPolyMesh& m_Mesh;
  const bool m_IsNoisy;
  double m_Limit = 0;
  int m_NbRemoved = 0, m_Pass = 0;
  std::vector<Piece> m_Pieces;
  std::vector<std::vector<int>> m_Around;  // by vertex: its triangles
  std::vector<double> m_Needed;            // by vertex: no limit below this one lets it go
  std::vector<int> m_ChangedIn;            // by vertex: the last pass that changed a triangle round it
  std::vector<char> m_IsBeside;            // by vertex, for IsSound
  // Of the corner that was looked at last: its neighbours, once for each triangle; how far it lies off the
  // nearest surface without it; and the triangles of the way that was looked at last.
  std::vector<int> m_Ring;
  double m_Depth = 0;
  std::vector<Corners> m_New;
};
