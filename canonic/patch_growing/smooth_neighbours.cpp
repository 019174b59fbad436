/*
 * Takes triangles out of a patch where a flat face next to it explains them better than the
 * patch's own form. From each smooth stretch of the border a face is gathered outside the patch, a
 * plane is fitted to it, and the plane then claims triangles inwards as long as it lies nearer
 * than the form. Claims are collected and removed together at the end, so the patch stays the same
 * while faces are compared.
 */
#include "patch_growing/smooth_neighbours.h"

#include "math/inertial_frame.h"

namespace {

using HeightOver = std::function<double(const VRKMathPoint&)>;

struct Plane {
  VRKMathPoint origin;
  VRKMathVector normal;
  double GetHeight(const VRKMathPoint& q) const { return Dot(q - origin, normal); }
};

class Neighbours {
 public:
  Neighbours(ExpansionRun& run, NumberSet& patch, const HeightOver& getHeight, double noise)
      : m_Run(run), m_Patch(patch), m_GetHeight(getHeight), m_Noise(noise) {}

  void GiveBack() {
    for (const int inside : GetBorderTriangles(m_Run, m_Patch))
      for (const int t : m_Run._Mesh.GetTriangleNeighbors(inside)) {
        // A face is marked as seen when it is gathered, so its other triangles along the border do
        // not start it again.
        if (!IsBeyond(t) || m_Seen.Contains(t) || TurnsAway(inside, t)) continue;
        const VRKRawCollint face = GetFaceBeyond(t);
        if (const auto plane = FitPlane(face)) Reclaim(face, *plane);
      }
    if (m_Given.IsEmpty()) return;
    // Removing triangles can cut the patch apart; the piece with the seed is kept. GetSeed reads
    // the first number of the patch, so the patch must begin with its seed.
    m_Patch = NumberSet(KeepPieceOfSeed(m_Run, Without(m_Patch.GetNumbers(), m_Given), GetSeed()));
  }

 private:
  bool IsBeyond(int triangle) const {
    return triangle != 0 && !m_Patch.Contains(triangle) && !m_Run.IsDeactivated(triangle);
  }
  int GetSeed() const { return m_Patch.GetNumbers()[1]; }

  // Over a sharp edge no triangle is taken for one of the other side.
  bool TurnsAway(int inside, int outside) const {
    constexpr double kSmooth = 30;  // degrees
    return GetFaceView(m_Run, inside).normal.AngleTo(GetFaceView(m_Run, outside).normal) > kSmooth;
  }

  // Compares normals with the starting triangle and not with the previous one, so a curved face
  // cannot creep on in small turns. The result runs from near to far, which FitPlane relies on
  // when it shortens the list.
  VRKRawCollint GetFaceBeyond(int start) {
    constexpr int kEnough = 400;
    constexpr double kSameFace = 10;  // degrees
    const VRKMathVector normal = GetFaceView(m_Run, start).normal;
    NumberSet face;
    face.Add(start);
    for (int place = 1; place <= face.GetSize() && face.GetSize() < kEnough; ++place)
      for (const int t : m_Run._Mesh.GetTriangleNeighbors(face.GetNumbers()[place]))
        if (IsBeyond(t) && GetFaceView(m_Run, t).normal.AngleTo(normal) < kSameFace) face.Add(t);
    m_Seen.Add(face.GetNumbers());
    return face.GetNumbers();
  }

  // Of the nearest triangles, when the face bends.
  std::optional<Plane> FitPlane(VRKRawCollint face) const {
    constexpr int kFewest = 12;
    // Halving keeps the front of the list, the part nearest the start: 400, 200, 100, 50, 25 and
    // 12 triangles are tried, and 6 are too few.
    while (face.Size() >= kFewest) {
      const std::vector<VRKMathPoint> points = GetVertexPositions(m_Run, face);
      const auto frame = InertialFrame_P(points);
      if (std::sqrt(frame->variances[2]) < 1.5 * m_Noise) return Plane{frame->centroid, frame->axes[2]};
      face = VRKRawCollint(std::vector<int>(face.begin(), face.begin() + face.Size() / 2));
    }
    return std::nullopt;
  }

  // One triangle tells little where the surfaces are close: as many vertices around it as it takes.
  bool LiesNearer(const Plane& plane, int triangle) const {
    // With a noise of 0.01, the 3 corners decide if the mean distances differ by more than 0.02 /
    // 1.73 = 0.012; with 12 vertices 0.006 is enough. Otherwise another ring is added, and after
    // the second ring the sign decides alone.
    constexpr double kSure = 2;  // standard deviations
    constexpr int kMostRings = 2;
    NumberSet around;
    for (const int v : m_Run._Mesh.GetTriangle(triangle)) around.Add(v);
    double own = 0, other = 0;
    VRKRawCollint neighbours;
    for (int ring = 0, measured = 0;; ++ring) {
      const int end = around.GetSize();
      // Places up to measured are already in both sums, so each vertex counts once.
      for (int place = measured + 1; place <= end; ++place) {
        const VRKMathPoint p = m_Run._Mesh.GetVertexPosition(around.GetNumbers()[place]);
        own += m_GetHeight(p);
        other += plane.GetHeight(p);
      }
      const double difference = (std::abs(own) - std::abs(other)) / end;
      // A tie leaves the triangle in the patch.
      if (ring == kMostRings || std::abs(difference) > kSure * m_Noise / std::sqrt(end))
        return difference > 0;
      for (int place = measured + 1; place <= end; ++place) {
        m_Run._Mesh.GetVertexNeighborsOfVertex(around.GetNumbers()[place], neighbours);
        for (const int v : neighbours) around.Add(v);
      }
      measured = end;
    }
  }

  // Over the border of the patch. A face that reaches the seed or most of the patch is the patch's own, which
  // the form does not meet well there.
  void Reclaim(const VRKRawCollint& face, const Plane& plane) {
    NumberSet front(face);
    const int before = front.GetSize();
    for (int place = 1; place <= front.GetSize(); ++place)
      for (const int t : m_Run._Mesh.GetTriangleNeighbors(front.GetNumbers()[place]))
        if (t != 0 && m_Patch.Contains(t) && !front.Contains(t) && LiesNearer(plane, t)) {
          // Gives up the whole claim, not just this triangle, as m_Given is filled only after the
          // loop. In a patch of 100 that happens when 51 are claimed and one more would follow.
          if (t == GetSeed() || 2 * (front.GetSize() - before) > m_Patch.GetSize()) return;
          front.Add(t);
        }
    for (int place = before + 1; place <= front.GetSize(); ++place) m_Given.Add(front.GetNumbers()[place]);
  }

  ExpansionRun& m_Run;
  NumberSet& m_Patch;
  const HeightOver& m_GetHeight;
  const double m_Noise;
  NumberSet m_Seen, m_Given;
};

}  // namespace

void GiveBackToNeighbours(ExpansionRun& run, NumberSet& patch, const HeightOver& getHeight, double noise) {
  Neighbours(run, patch, getHeight, noise).GiveBack();
}
