/*
 * Settles the side of a point when rounding leaves the quick test undecided. The determinant is
 * written out as six products, each split into its rounded value and the error of that, and one
 * running sum takes in all the parts before its sign is read.
 */
#include "polygon/exact_arithmetic.h"

#include <array>

namespace {

// A sum of doubles that do not overlap, smallest first: exact, and the last one other than 0 has its sign
// (Shewchuk 1997, Grow-Expansion).
class Expansion {
 public:
  void Add(double value) {
    for (int i = 0; i < m_Size; ++i) {
      // These steps recover what rounding drops: 1 added to 1e16 leaves 1 in the term and carries
      // 1e16 on.
      const double sum = value + m_Terms[i];
      const double fromTerm = sum - value;
      m_Terms[i] = (value - (sum - fromTerm)) + (m_Terms[i] - fromTerm);
      value = sum;
    }
    m_Terms[m_Size++] = value;
  }
  void AddProduct(double a, double b) {
    const double product = a * b;
    Add(std::fma(a, b, -product));
    Add(product);
  }
  int GetSign() const {
    for (int i = m_Size; i-- > 0;)
      if (m_Terms[i] != 0) return m_Terms[i] > 0 ? 1 : -1;
    return 0;
  }

 private:
  // Six products of two parts each fill this exactly; a seventh would write past the end.
  std::array<double, 12> m_Terms{};
  int m_Size = 0;
};

}  // namespace

int VRKPolyExactArithmetic::Orient2DExactly(const VRKMathPoint2D& a, const VRKMathPoint2D& b,
                                            const VRKMathPoint2D& c) {
  Expansion determinant;
  determinant.AddProduct(a.x, b.y);
  determinant.AddProduct(-a.y, b.x);
  determinant.AddProduct(b.x, c.y);
  determinant.AddProduct(-b.y, c.x);
  determinant.AddProduct(c.x, a.y);
  determinant.AddProduct(-c.y, a.x);
  return determinant.GetSign();
}
