/*
 * Factorises a sparse symmetric matrix and solves with the factors for four right sides at a time.
 * The constructor picks an order of elimination that keeps the factor sparse, finds the
 * elimination tree, joins columns to blocks and has FindRows and Factorise fill these in. Data
 * climbs the tree: a block gathers its matrix entries and its children's updates in a dense front,
 * eliminates its own columns and leaves the rest to its parent. SolveLower takes the right sides
 * up the same way, using the inParent places that Factorise records, and SolveUpper comes back
 * down from the roots.
 */
#include "math/multifrontal.h"

#include <Eigen/Dense>
#include <Eigen/OrderingMethods>
#include <algorithm>
#include <array>
#include <ranges>
#include <utility>

#include "system/parallel.h"

namespace {

using Matrix = Eigen::SparseMatrix<double>;
using Permutation = Eigen::PermutationMatrix<Eigen::Dynamic, Eigen::Dynamic, int>;

// Reads only the lower half of m, but the result holds both halves. FindTree and Factorise rely on
// the sorted rows.
Matrix Permute(const Matrix& m, const Permutation& order) {
  Matrix permuted;
  permuted = m.selfadjointView<Eigen::Lower>().twistedBy(order);
  return permuted.transpose();  // which sorts the entries
}

// The elimination tree (Liu 1990).
struct Tree {
  std::vector<int> parent;     // of each column, always a later one; -1 at a root
  std::vector<int> nbEntries;  // of each column of the factor
};

// Row k of the factor has an entry in each column met when climbing the tree from the entries of
// row k in m. The climb stops at a column already marked with k, so none is counted twice. With
// entries (1, 0) and (2, 0) below the diagonal, the parents become 1, 2, -1 and the counts 3, 2,
// 1: column 1 gains row 2 by fill-in.
Tree FindTree(const Matrix& m) {
  const int n = static_cast<int>(m.cols());
  Tree tree{std::vector<int>(n, -1), std::vector<int>(n, 1)};
  std::vector<int> reachedFrom(n, -1);
  for (int k = 0; k < n; ++k) {
    reachedFrom[k] = k;
    for (Matrix::InnerIterator entry(m, k); entry && entry.row() < k; ++entry)
      for (int i = static_cast<int>(entry.row()); reachedFrom[i] != k; i = tree.parent[i]) {
        // No earlier row has reached this column, so k is its first row below the diagonal, which
        // makes k the parent.
        if (tree.parent[i] < 0) tree.parent[i] = k;
        ++tree.nbEntries[i];
        reachedFrom[i] = k;
      }
  }
  return tree;
}

// An order in which every column follows its subtree.
Permutation FindPostorder(const std::vector<int>& parent) {
  const int n = static_cast<int>(parent.size());
  std::vector<int> size(n, 1), freeEnd(n);
  Permutation places(n);
  // A parent comes after its children, so size[k] is complete when it is passed on.
  for (int k = 0; k < n; ++k)
    if (parent[k] >= 0) size[parent[k]] += size[k];
  int rootEnd = n;
  // Going backwards, a parent gets its place before its children do. Each subtree fills a run of
  // places with its root last: the parents 2, 3, 3, -1 give the places 1, 0, 2, 3.
  for (int k = n - 1; k >= 0; --k) {
    int& end = parent[k] < 0 ? rootEnd : freeEnd[parent[k]];
    places.indices()[k] = freeEnd[k] = end - 1;
    end -= size[k];
  }
  return places;
}

// A postorder does not change the fill-in, so the counts just move along with their columns.
Tree Renumber(const Tree& tree, const Permutation& order) {
  Tree result = tree;
  for (int k = 0; k < static_cast<int>(tree.parent.size()); ++k) {
    result.parent[order.indices()[k]] = tree.parent[k] < 0 ? -1 : order.indices()[tree.parent[k]];
    result.nbEntries[order.indices()[k]] = tree.nbEntries[k];
  }
  return result;
}

// A run of adjacent columns that is to share one dense block.
struct Columns {
  int first, end;
  std::int64_t nbRows;     // of the first column
  std::int64_t nbEntries;  // without the zeros that the block stores
};

// Joins a column to the subtrees before it where the rows agree, or nearly so: a few zeros cost less than
// many small blocks (Ashcraft and Grimes 1989).
std::vector<Columns> FindBlocks(const Tree& tree) {
  std::vector<Columns> blocks;
  for (int k = 0; k < static_cast<int>(tree.parent.size()); ++k) {
    Columns block{k, k + 1, tree.nbEntries[k], tree.nbEntries[k]};
    while (!blocks.empty()) {
      const Columns& former = blocks.back();
      const int parent = tree.parent[former.end - 1];
      // The former block can join only if it hangs from a column of this one; otherwise their rows
      // have no such relation.
      if (parent < 0 || parent >= block.end) break;
      const Columns joined{former.first, block.end, former.end - former.first + block.nbRows,
                           former.nbEntries + block.nbEntries};
      const std::int64_t width = joined.end - joined.first;
      // Size of the lower trapezoid. Two columns of 2 entries each, the second being the parent of
      // the first, join to 3 rows: 2 * 3 - 1 = 5 places for 4 entries, and one zero is within the
      // 25 percent.
      const std::int64_t nbStored = width * joined.nbRows - width * (width - 1) / 2;
      const double mostZeros = width <= 16 ? 0.25 : 0.05;
      if (static_cast<double>(nbStored - joined.nbEntries) > mostZeros * static_cast<double>(nbStored)) break;
      block = joined;
      blocks.pop_back();
    }
    blocks.push_back(block);
  }
  return blocks;
}

// Turns the lower half of the first columns into those of the Cholesky factor, and subtracts what they
// contribute to the others.
void Eliminate(Eigen::MatrixXd& front, Eigen::Index width, double smallestPivot) {
  // A panel is first factorised within its own rows. The rows below and the columns to the right
  // then follow in two matrix operations, which use the cache better than one column at a time.
  constexpr Eigen::Index panel = 32;
  for (Eigen::Index first = 0; first < width; first += panel) {
    const Eigen::Index end = std::min(first + panel, width);
    for (Eigen::Index k = first; k < end; ++k) {
      // The limit applies before the root is taken: with a smallest pivot of 0.0001, a pivot of 0
      // becomes 0.01 in the factor.
      const double pivot = std::sqrt(std::max(front(k, k), smallestPivot));
      front(k, k) = pivot;
      front.col(k).segment(k + 1, end - k - 1) /= pivot;
      for (Eigen::Index j = k + 1; j < end; ++j)
        front.col(j).segment(j, end - j) -= front(j, k) * front.col(k).segment(j, end - j);
    }
    const Eigen::Index below = front.rows() - end;
    if (below == 0) continue;
    const auto corner = front.block(first, first, end - first, end - first);
    auto beneath = front.block(end, first, below, end - first);
    corner.triangularView<Eigen::Lower>().transpose().solveInPlace<Eigen::OnTheRight>(beneath);
    // This reaches beyond the width too, where it forms the block's contribution to its ancestors.
    front.bottomRightCorner(below, below).selfadjointView<Eigen::Lower>().rankUpdate(beneath, -1.0);
  }
}

// Solves for N columns of a block and takes their part out of the rows below.
template <int N>
void SolveColumns(const Eigen::MatrixXd& factor, Eigen::Index first, Eigen::Matrix4Xd& sides) {
  std::array<Eigen::Vector4d, N> x;
  for (int c = 0; c < N; ++c) {
    x[c] = sides.col(first + c);
    for (int d = 0; d < c; ++d) x[c] -= factor(first + c, first + d) * x[d];
    x[c] /= factor(first + c, first + c);
    sides.col(first + c) = x[c];
  }
  // The factor is stored by columns, so the next column is one stride further, and a single pass
  // over the rows serves all N columns.
  const double* column = &factor(0, first);
  const Eigen::Index stride = factor.rows();
  for (Eigen::Index row = first + N; row < stride; ++row) {
    Eigen::Vector4d side = sides.col(row);
    for (int c = 0; c < N; ++c) side -= column[c * stride + row] * x[c];
    sides.col(row) = side;
  }
}

// The same with the transposed factor: the rows below are known.
template <int N>
void SolveTransposed(const Eigen::MatrixXd& factor, Eigen::Index first, Eigen::Matrix4Xd& sides) {
  std::array<Eigen::Vector4d, N> x;
  for (int c = 0; c < N; ++c) x[c] = sides.col(first + c);
  const double* column = &factor(0, first);
  const Eigen::Index stride = factor.rows();
  for (Eigen::Index row = first + N; row < stride; ++row) {
    const Eigen::Vector4d side = sides.col(row);
    for (int c = 0; c < N; ++c) x[c] -= column[c * stride + row] * side;
  }
  // Backwards, since in the transposed triangle an unknown depends on the later ones.
  for (int c = N - 1; c >= 0; --c) {
    for (int d = c + 1; d < N; ++d) x[c] -= factor(first + d, first + c) * x[d];
    x[c] /= factor(first + c, first + c);
    sides.col(first + c) = x[c];
  }
}

// One level after the other, the blocks of a level in parallel.
template <class Levels, class Body>
void ForEachBlock(const Levels& levels, const Body& body) {
  // A level must be complete before the next one starts, because a block uses what its children,
  // or in reverse order its ancestors, have left. Within a level a body may write only to data of
  // its own block and its children.
  for (const std::vector<int>& level : levels)
    VRKParallelFor(0, static_cast<int>(level.size()), [&](int i) { body(level[i]); });
}

}  // namespace

MultifrontalFactors::MultifrontalFactors(const Matrix& m, double smallestPivot) {
  if (m.cols() == 0) return;
  Permutation order;
  Eigen::AMDOrdering<int>()(m.selfadjointView<Eigen::Lower>(), order);
  // The ordering lists the old index for each new place; the inverse gives the new place of each
  // unknown, as twistedBy needs it.
  order = Permutation(order.inverse());
  const Tree tree = FindTree(Permute(m, order));
  const Permutation postorder = FindPostorder(tree.parent);
  // The right-hand permutation acts first, so the postorder moves the columns that are already
  // ordered.
  order = postorder * order;
  m_Places.assign(order.indices().begin(), order.indices().end());

  for (const Columns& columns : FindBlocks(Renumber(tree, postorder)))
    m_Blocks.push_back({columns.first, columns.end - columns.first, {}, {}, {}, {}});
  const Matrix permuted = Permute(m, order);
  FindRows(permuted);
  Factorise(permuted, smallestPivot);
}

void MultifrontalFactors::FindRows(const Matrix& m) {
  const int nbBlocks = static_cast<int>(m_Blocks.size());
  std::vector<int> blockOf(m.cols()), seenBy(m.cols(), -1), levels(nbBlocks, 0);
  for (int b = 0; b < nbBlocks; ++b) std::fill_n(blockOf.begin() + m_Blocks[b].first, m_Blocks[b].width, b);
  // Children have smaller numbers than their parent, so their rows and levels are ready when the
  // parent reads them.
  for (int b = 0; b < nbBlocks; ++b) {
    Block& block = m_Blocks[b];
    const int end = block.first + block.width;
    const auto add = [&](int row) {
      if (row >= end && std::exchange(seenBy[row], b) != b) block.rows.push_back(row);
    };
    for (int column = block.first; column < end; ++column)
      for (Matrix::InnerIterator entry(m, column); entry; ++entry) add(static_cast<int>(entry.row()));
    for (const int child : block.children) {
      for (const int row : m_Blocks[child].rows) add(row);
      levels[b] = std::max(levels[b], levels[child] + 1);
    }
    std::sort(block.rows.begin(), block.rows.end());
    // The smallest row below a block lies in its parent, which this loop visits later. A block
    // without such rows is a root.
    if (!block.rows.empty()) m_Blocks[blockOf[block.rows[0]]].children.push_back(b);
    m_Levels.resize(std::max<std::size_t>(m_Levels.size(), levels[b] + 1));
    m_Levels[levels[b]].push_back(b);
  }
}

void MultifrontalFactors::Factorise(const Matrix& m, double smallestPivot) {
  std::vector<Eigen::MatrixXd> updates(m_Blocks.size());  // what a block subtracts from its ancestors
  ForEachBlock(m_Levels, [&](int b) {
    Block& block = m_Blocks[b];
    const int end = block.first + block.width;
    const auto getPlace = [&](int row, int& hint) {  // rows are asked for in increasing order
      // In a block of the columns 4 and 5 with the rows 7 and 9 below, row 5 has place 1 and row 9
      // has place 2 + 1 = 3.
      if (row < end) return row - block.first;
      while (block.rows[hint] != row) ++hint;
      return block.width + hint;
    };
    Eigen::MatrixXd front = Eigen::MatrixXd::Zero(block.GetNbRows(), block.GetNbRows());
    for (int column = block.first; column < end; ++column) {
      int hint = 0;
      for (Matrix::InnerIterator entry(m, column); entry; ++entry)
        if (entry.row() >= column)
          front(getPlace(static_cast<int>(entry.row()), hint), column - block.first) = entry.value();
    }
    for (const int c : block.children) {
      Block& child = m_Blocks[c];
      int hint = 0;
      for (const int row : child.rows) child.inParent.push_back(getPlace(row, hint));
      // Moved out, so that the memory of the child's update is released once it is added.
      const Eigen::MatrixXd update = std::move(updates[c]);
      // Places in the parent increase with the child's rows, so the lower half lands in the lower
      // half.
      for (Eigen::Index j = 0; j < update.cols(); ++j)
        for (Eigen::Index i = j; i < update.rows(); ++i)
          front(child.inParent[i], child.inParent[j]) += update(i, j);
    }
    Eliminate(front, block.width, smallestPivot);
    block.factor = front.leftCols(block.width);
    // The products are already subtracted in here, hence the parent adds the update.
    updates[b] = front.bottomRightCorner(block.rows.size(), block.rows.size());
  });
}

Eigen::Matrix4Xd MultifrontalFactors::Solve(const Eigen::Matrix4Xd& b) const {
  Eigen::Matrix4Xd x(4, b.cols());
  for (Eigen::Index i = 0; i < b.cols(); ++i) x.col(m_Places[i]) = b.col(i);
  SolveLower(x);
  SolveUpper(x);
  Eigen::Matrix4Xd result(4, b.cols());
  for (Eigen::Index i = 0; i < b.cols(); ++i) result.col(i) = x.col(m_Places[i]);
  return result;
}

void MultifrontalFactors::SolveLower(Eigen::Matrix4Xd& x) const {
  std::vector<Eigen::Matrix4Xd> updates(m_Blocks.size());  // what a block adds to its ancestors
  ForEachBlock(m_Levels, [&](int b) {
    const Block& block = m_Blocks[b];
    Eigen::Matrix4Xd sides = Eigen::Matrix4Xd::Zero(4, block.GetNbRows());
    sides.leftCols(block.width) = x.middleCols(block.first, block.width);
    for (const int child : block.children) {
      const Eigen::Matrix4Xd part = std::move(updates[child]);
      // Parts are negative contributions from SolveColumns and go to the same places as in
      // Factorise.
      for (Eigen::Index i = 0; i < part.cols(); ++i) sides.col(m_Blocks[child].inParent[i]) += part.col(i);
    }
    int column = 0;
    for (; column + 4 <= block.width; column += 4) SolveColumns<4>(block.factor, column, sides);
    for (; column < block.width; ++column) SolveColumns<1>(block.factor, column, sides);
    x.middleCols(block.first, block.width) = sides.leftCols(block.width);
    updates[b] = sides.rightCols(block.rows.size());
  });
}

void MultifrontalFactors::SolveUpper(Eigen::Matrix4Xd& x) const {
  ForEachBlock(std::views::reverse(m_Levels), [&](int b) {
    const Block& block = m_Blocks[b];
    Eigen::Matrix4Xd sides(4, block.GetNbRows());
    sides.leftCols(block.width) = x.middleCols(block.first, block.width);
    // These rows belong to ancestors, whose unknowns the levels before have solved.
    for (std::size_t i = 0; i < block.rows.size(); ++i) sides.col(block.width + i) = x.col(block.rows[i]);
    // The groups of SolveLower in reverse: of 6 columns, 5 and 4 are solved singly, then 0 to 3
    // together.
    int column = block.width;
    for (; column % 4 != 0; --column) SolveTransposed<1>(block.factor, column - 1, sides);
    for (; column > 0; column -= 4) SolveTransposed<4>(block.factor, column - 4, sides);
    x.middleCols(block.first, block.width) = sides.leftCols(block.width);
  });
}
