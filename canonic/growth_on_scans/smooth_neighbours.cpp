#include "growth_on_scans/smooth_neighbours.h"

#include "growth/form_checks.h"
#include "growth/height_function.h"
#include "growth/region_tools.h"
#include "growth/triangle_shape.h"
#include "kernels/form_judge.h"
#include "mesh_tools/triangle_walk.h"

namespace {

using HeightOver = std::function<double(const VRKMathPoint&)>;

class Neighbours {
 public:
  Neighbours(ExpansionRun& run, OrderedNumbers& patch, std::span<const int> seeds,
             const HeightOver& getHeight, double noise)
      : m_Run(run),
        m_Patch(patch),
        m_Seeds(seeds),
        m_GetHeight(getHeight),
        m_Noise(noise),
        m_LastAround(static_cast<std::size_t>(run._Mesh.GetMaxVertexIndex()) + 1) {}

  void GiveBack() {
    for (const int inside : GetBorderTriangles(m_Run, m_Patch))
      for (const int t : VRKTrianglesBeside(m_Run._Mesh, inside)) {
        if (!IsBeyond(t) || m_Seen.Contains(t) || TurnsAway(inside, t)) continue;
        const VRKRawCollint face = GetFaceBeyond(t);
        if (const auto surface = FitSurface(face)) Reclaim(face, *surface);
      }
    if (m_Given.IsEmpty()) return;
    const VRKRawCollint rest = Without(m_Patch.GetNumbers(), m_Given);
    m_Patch = {};
    for (const int seed : m_Seeds) m_Patch.Add(KeepPieceOfSeed(m_Run, rest, seed));
  }

 private:
  bool IsBeyond(int triangle) const {
    return triangle != 0 && !m_Patch.Contains(triangle) && !m_Run.IsDeactivated(triangle);
  }
  bool IsSeed(int triangle) const {
    return std::find(m_Seeds.begin(), m_Seeds.end(), triangle) != m_Seeds.end();
  }

  // Over a sharp edge no triangle is taken for one of the other side.
  bool TurnsAway(int inside, int outside) const {
    constexpr double kSmooth = 30;  // degrees
    return GetFaceView(m_Run, inside).normal.AngleTo(GetFaceView(m_Run, outside).normal) > kSmooth;
  }

  VRKRawCollint GetFaceBeyond(int start) {
    constexpr int kEnough = 400;
    constexpr double kSameFace = 10;  // degrees
    const VRKMathVector normal = GetFaceView(m_Run, start).normal;
    const auto isOfFace = [&](int t) {
      return IsBeyond(t) && GetFaceView(m_Run, t).normal.AngleTo(normal) < kSameFace;
    };
    const VRKRawCollint face = VRKWalkTriangles(m_Run._Mesh, {start}, isOfFace, kEnough);
    m_Seen.Add(face);
    return face;
  }

  // Of the nearest triangles, when the face bends more and more. A plane is surer beyond its points, so a
  // bend must show clearly.
  std::optional<HeightFunction> FitSurface(VRKRawCollint face) const {
    constexpr int kFewest = 12;
    constexpr double kSure = 30;  // squares of the noise, for the three factors of the bend
    const double largest = 1.5 * m_Noise;
    while (face.Size() >= kFewest) {
      const std::vector<VRKMathPoint> points = GetVertexPositions(m_Run, face);
      if (auto surface = FitHeightFunction(points)) {
        const double bent = GetVariance(*surface, points), flat = surface->frame.variances[2];
        const bool isBent = IsNearerThanByChance(bent, flat, points.size(), kSure);
        if (!isBent) surface->factors.setZero();
        if (std::sqrt(isBent ? bent : flat) < largest) return surface;
      }
      face = VRKRawCollint(std::vector<int>(face.begin(), face.begin() + face.Size() / 2));
    }
    return std::nullopt;
  }
  static double GetVariance(const HeightFunction& surface, std::span<const VRKMathPoint> points) {
    double squares = 0;
    for (const VRKMathPoint& p : points) squares += std::pow(surface.GetHeight(p), 2);
    return squares / static_cast<double>(points.size());
  }

  // The vertices of a triangle and of the rings round it. Every face beyond asks for the same ones.
  struct Surroundings {
    struct Ring {
      std::size_t end = 0;  // of the vertices up to it
      double height = 0;    // over the patch's surface, their sum
    };
    std::vector<int> vertices;
    std::vector<Ring> rings;
  };
  Surroundings& GetSurroundings(int triangle) {
    if (m_PlaceOfSurroundings.Insert(triangle, static_cast<int>(m_Surroundings.size())))
      m_Surroundings.emplace_back();
    return m_Surroundings[static_cast<std::size_t>(m_PlaceOfSurroundings.Locate(triangle))];
  }
  void AddRing(Surroundings& around, int triangle) {
    std::vector<int>& vertices = around.vertices;
    const std::size_t end = vertices.size(),
                      before = around.rings.size() < 2 ? 0 : around.rings.end()[-2].end;
    for (const int v : vertices) m_LastAround[v] = triangle;
    const auto add = [&](int v) {
      constexpr std::size_t kEnough = 100;  // the tip of a fan has thousands of neighbours
      if (vertices.size() < kEnough && std::exchange(m_LastAround[v], triangle) != triangle)
        vertices.push_back(v);
    };
    if (end == 0)
      for (const int v : m_Run._Mesh.GetTriangle(triangle)) add(v);
    VRKRawCollint neighbours;
    for (std::size_t place = before; place < end; ++place) {
      m_Run._Mesh.GetVertexNeighborsOfVertex(vertices[place], neighbours);
      for (const int v : neighbours) add(v);
    }
    double height = end == 0 ? 0 : around.rings.back().height;
    for (std::size_t place = end; place < vertices.size(); ++place)
      height += m_GetHeight(m_Run._Mesh.GetVertexPosition(vertices[place]));
    around.rings.push_back({vertices.size(), height});
  }

  // One triangle tells little where the surfaces are close: as many vertices around it as it takes.
  bool LiesNearer(const HeightFunction& beyond, int triangle) {
    constexpr double kSure = 2;  // standard deviations
    constexpr std::size_t kMostRings = 2;
    Surroundings& around = GetSurroundings(triangle);
    double other = 0;
    for (std::size_t ring = 0, place = 0;; ++ring) {
      if (ring == around.rings.size()) AddRing(around, triangle);
      const auto [end, own] = around.rings[ring];
      for (; place < end; ++place)
        other += beyond.GetHeight(m_Run._Mesh.GetVertexPosition(around.vertices[place]));
      const double difference = (std::abs(own) - std::abs(other)) / static_cast<double>(end);
      if (ring == kMostRings || std::abs(difference) > kSure * m_Noise / std::sqrt(end))
        return difference > 0;
    }
  }

  // Over the border of the patch. A face that reaches a seed or most of the patch is the patch's own, which
  // the form does not meet well there.
  void Reclaim(const VRKRawCollint& face, const HeightFunction& beyond) {
    OrderedNumbers front(face);
    const int before = front.GetSize();
    for (int place = 1; place <= front.GetSize(); ++place)
      for (const int t : VRKTrianglesBeside(m_Run._Mesh, front.GetNumbers()[place]))
        if (m_Patch.Contains(t) && !front.Contains(t) && LiesNearer(beyond, t)) {
          if (IsSeed(t) || 2 * (front.GetSize() - before) > m_Patch.GetSize()) return;
          front.Add(t);
        }
    for (int place = before + 1; place <= front.GetSize(); ++place) m_Given.Add(front.GetNumbers()[place]);
  }

  ExpansionRun& m_Run;
  OrderedNumbers& m_Patch;
  const std::span<const int> m_Seeds;
  const HeightOver& m_GetHeight;
  const double m_Noise;
  OrderedNumbers m_Seen, m_Given;
  std::deque<Surroundings> m_Surroundings;
  VRKMapOfIntToInt m_PlaceOfSurroundings;  // by triangle
  std::vector<int> m_LastAround;           // by vertex: the last triangle in whose surroundings it was put
};

}  // namespace

void GiveBackToNeighbours(ExpansionRun& run, OrderedNumbers& patch, std::span<const int> seeds,
                          const HeightOver& getHeight, double noise) {
  Neighbours(run, patch, seeds, getHeight, noise).GiveBack();
}
