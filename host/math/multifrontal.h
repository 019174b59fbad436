#pragma once

#include <Eigen/SparseCore>
#include <vector>

// Cholesky factors of a large sparse symmetric matrix, in dense blocks of columns that have their rows in
// common (Duff and Reid 1983; Liu 1992). Blocks on different branches of the elimination tree are worked on
// in parallel.
class MultifrontalFactors {
 public:
  // Pivots below the smallest one, which rounding leaves of a singular matrix, are raised to it.
  MultifrontalFactors(const Eigen::SparseMatrix<double>& m, double smallestPivot);

  int GetSize() const { return static_cast<int>(m_Places.size()); }
  // Four right sides in the time of one: a row for each of them, a column per unknown.
  Eigen::Matrix4Xd Solve(const Eigen::Matrix4Xd& b) const;

 private:
  struct Block {
    int first, width;           // its columns
    std::vector<int> rows;      // below these columns, increasing
    std::vector<int> inParent;  // places of these rows among all rows of the parent
    std::vector<int> children;
    Eigen::MatrixXd factor;  // a row for each of the columns, then for each row below them

    int GetNbRows() const { return width + static_cast<int>(rows.size()); }
  };

  void FindRows(const Eigen::SparseMatrix<double>& m);
  void Factorise(const Eigen::SparseMatrix<double>& m, double smallestPivot);

  void SolveLower(Eigen::Matrix4Xd& x) const;  // both in the order of elimination
  void SolveUpper(Eigen::Matrix4Xd& x) const;

  std::vector<int> m_Places;  // of the unknowns in the order of elimination
  std::vector<Block> m_Blocks;
  std::vector<std::vector<int>> m_Levels;  // blocks whose children all stand in earlier levels
};
