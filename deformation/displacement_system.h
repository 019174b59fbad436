#pragma once

#include "math/sparse.h"

// Finds the displacements u of the free vertices that minimise |A u|² when those of the handles are given.
// What depends on the mesh alone is factorised at construction and serves any number of displacements.
class DisplacementSystem {
 public:
  using Displacements = Eigen::Matrix<double, Eigen::Dynamic, 3>;  // a row per vertex

  // The first `freeCount` columns of A belong to free vertices. The normal matrix is MakeNormalMatrix of A or
  // of a matrix near it: the nearer, the fewer steps a solution takes.
  DisplacementSystem(const VRKMathSparseMxNMatrix& a, const VRKMathSparseMxNMatrix& normalMatrix,
                     int freeCount);
  static VRKMathSparseMxNMatrix MakeNormalMatrix(const VRKMathSparseMxNMatrix& a, int freeCount);

  // Reads the rows of the handles and fills in the others; the energy is |A u|². False when the solution does
  // not settle.
  bool Solve(Displacements& displacements, double& energy) const;

 private:
  bool Minimise(Eigen::VectorXd& residual, Eigen::Ref<Eigen::VectorXd> free, double smallestChange) const;

  VRKMathSparseMxNMatrix m_FreeColumns, m_HandleColumns;  // of A
  VRKMathSparseSymMatrix m_Normal;
};
