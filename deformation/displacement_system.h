#pragma once

#include <cstdint>

#include "math/sparse.h"

// Finds the displacements u of the free vertices that minimise |A u|² when those of the handles are given,
// with A = L + share · L². What depends on the mesh alone is factorised at construction and serves any number
// of displacements.
class DisplacementSystem {
 public:
  using Displacements = Eigen::Matrix<double, Eigen::Dynamic, 3>;  // a row per vertex

  // The first `freeCount` rows and columns of the Laplacian L belong to free vertices.
  DisplacementSystem(const VRKMathSparseMxNMatrix& laplacian, double share, int freeCount);

  // Reads the rows of the handles and fills in the others; the energy is |A u|². False when the solution does
  // not settle.
  bool Solve(Displacements& displacements, double& energy) const;
  std::int64_t GetNbEntries() const { return m_NbEntries; }  // of one triangle of the factorised matrix

 private:
  DisplacementSystem(const VRKMathSparseMxNMatrix& laplacian, double share,
                     const VRKMathSparseMxNMatrix& normal);
  Eigen::VectorXd Multiply(const Eigen::VectorXd& u) const;            // A u
  Eigen::VectorXd MultiplyTransposed(const Eigen::VectorXd& r) const;  // Aᵀ r
  bool Minimise(Eigen::VectorXd& residual, Eigen::Ref<Eigen::VectorXd> u, double smallestChange) const;

  VRKMathSparseMxNMatrix m_Laplacian;
  double m_Share;
  std::int64_t m_NbEntries;
  VRKMathSparseSymMatrix m_Normal;
};
