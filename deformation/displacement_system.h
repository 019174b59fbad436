#pragma once

#include <cstdint>

#include "math/sparse.h"

// Finds the displacements u of the free vertices that minimise |A u|² when those of the handles are given,
// with A = L + share · L². What depends on the mesh alone is factorised at construction and serves any number
// of displacements.
class DisplacementSystem {
 public:
  // A column per vertex: x, y, z and 0. Four numbers are worked on together.
  using Displacements = Eigen::Matrix4Xd;

  // The first `freeCount` rows and columns of the Laplacian L belong to free vertices.
  DisplacementSystem(const VRKMathSparseMxNMatrix& laplacian, double share, int freeCount);

  // Reads the columns of the handles and fills in the others; the energy is |A u|². False when the solution
  // does not settle.
  bool Solve(Displacements& displacements, double& energy) const;
  std::int64_t GetNbEntries() const { return m_NbEntries; }  // of one triangle of the factorised matrix

 private:
  DisplacementSystem(const VRKMathSparseMxNMatrix& laplacian, double share,
                     const VRKMathSparseMxNMatrix& normal);
  Displacements Multiply(const VRKMathSparseMxNMatrix& l, const Displacements& u) const;
  Displacements Condition(Displacements gradient) const;
  bool Minimise(Displacements& residual, Displacements& u, double smallestChange) const;

  VRKMathSparseMxNMatrix m_Laplacian, m_Transposed;
  double m_Share;
  std::int64_t m_NbEntries;
  VRKMathSparseSymMatrix m_Normal;
};
