#include <algorithm>
#include <numeric>

#include "fillet_sections/fillet_band.h"
#include "kernels/sample.h"
#include "system/output.h"

namespace {

using Cut = BandIntersector::Cut;

// Cuts planes and keeps the accepted section whose radius is nearest to the reference.
class Trial {
 public:
  Trial(const FilletBand& band, BandIntersector& intersector, double reference)
      : m_Band(band), m_Intersector(intersector), m_Reference(reference) {}

  void Offer(const VRKMathPlane& plane, const VRKMathPoint& seed) {
    Cut cut = m_Intersector.ComputeSection(plane, seed);
    const double distance = std::abs(cut.section._Radius - m_Reference);
    const bool isRound = cut.isAccepted && cut.section._FitError <= m_Reference / 10;
    if (!isRound || distance >= m_Distance) return;
    m_Distance = distance;
    m_Best = std::move(cut);
  }
  // Through a triangle's centre: towards the border, and across that way.
  void OfferTowardsBorder(int triangle) {
    VRKMathPoint centre;
    VRKMathVector normal;
    m_Band.operData.GetTriangleCenter(triangle, centre);
    m_Band.operData.GetFacetNormal(triangle, normal);
    const VRKMathPoint target = m_Band.borderLines->GetClosest(centre).point;
    Offer({centre, target - centre, normal}, target);
    if (!IsGood()) Offer({centre, target - centre}, target);
  }
  // Through a point, across the sections of good vertices. These share few sections.
  void OfferAcross(const VRKMathPoint& p, std::span<const int> vertices) {
    std::vector<VRKMathVector> axes;
    for (const int v : vertices)
      if (m_Band.vertices[v].isGood) axes.push_back(m_Band.vertices[v].axis);
    std::ranges::sort(axes);
    axes.erase(std::unique(axes.begin(), axes.end()), axes.end());
    for (const VRKMathVector& axis : axes) Offer({p, axis}, p);
  }

  bool IsGood() const { return m_Best.isAccepted && IsNearRadius(m_Best.section._Radius, m_Reference); }
  std::optional<Cut> TakeGood() { return IsGood() ? std::optional(std::move(m_Best)) : std::nullopt; }

 private:
  const FilletBand& m_Band;
  BandIntersector& m_Intersector;
  double m_Reference, m_Distance = VRKMathInfinite;
  Cut m_Best;
};

// The vertices joined to one; of the tip of a fan some, spread evenly.
std::vector<int> FindNeighbours(const VRKIPolyMesh& mesh, int vertex) {
  constexpr std::size_t kMostTriangles = 30;
  std::vector<int> neighbours;
  for (const int t : TakeAtMost(kMostTriangles, mesh.GetFacetNeighborsOfVertex(vertex)))
    for (const int v : mesh.GetTriangle(t))
      if (v != vertex) neighbours.push_back(v);
  std::ranges::sort(neighbours);
  neighbours.erase(std::unique(neighbours.begin(), neighbours.end()), neighbours.end());
  return neighbours;
}

int FindNearestTriangle(const FilletBand& band, int vertex) {
  const VRKMathPoint p = band.mesh.GetVertexPosition(vertex);
  int nearest = 0;
  double smallest = VRKMathInfinite;
  for (const int t : band.mesh.GetFacetNeighborsOfVertex(vertex)) {
    VRKMathPoint centre;
    band.operData.GetTriangleCenter(t, centre);
    if (centre.SquareDistanceTo(p) >= smallest) continue;
    smallest = centre.SquareDistanceTo(p);
    nearest = t;
  }
  return nearest;
}

// From a border vertex towards the border; else across the sections of its neighbours, and when none is good,
// along each edge of the vertex.
std::optional<Cut> CutAtVertex(const FilletBand& band, BandIntersector& intersector, int vertex,
                               double reference) {
  if (const int t = FindNearestTriangle(band, vertex); band.vertices[vertex].isOnBorder && t != 0) {
    Trial trial(band, intersector, reference);
    trial.OfferTowardsBorder(t);
    if (trial.IsGood()) return trial.TakeGood();
  }
  const VRKMathPoint p = band.mesh.GetVertexPosition(vertex);
  const std::vector<int> neighbours = FindNeighbours(band.mesh, vertex);
  Trial across(band, intersector, reference), along(band, intersector, reference);
  across.OfferAcross(p, neighbours);
  if (across.IsGood()) return across.TakeGood();
  const VRKMathVector normal = band.mesh.GetNormal(vertex);
  if (normal == VRKMathVector{}) VRKHVMOutput::GetOut() << " _Normals_V[iv] non definie ! 3152\n";
  for (const int v : neighbours) {
    const VRKMathPoint q = band.mesh.GetVertexPosition(v);
    if (Cross((q - p).Normalized(), normal).SquareNorm() >= 1e-6) along.Offer({p, q - p, normal}, q);
  }
  return along.TakeGood();
}

// Every vertex that a good section passes takes its values and needs none of its own.
void Cover(FilletBand& band, int vertex, const Cut& cut) {
  band.Record(vertex, cut.section);
  band.vertices[vertex].isGood = true;
  for (const int v : cut.vertices) {
    const double before = band.vertices[v].radius;
    band.Record(v, cut.section);
    if (before > 0) band.vertices[v].radius = (before + cut.section._Radius) / 2;
    band.vertices[v].isGood = band.vertices[v].isCovered = true;
  }
}

// The corners of a triangle and the vertices joined to them.
std::vector<int> FindVerticesAround(const VRKIPolyMesh& mesh, int triangle) {
  std::vector<int> around;
  for (const int v : mesh.GetTriangle(triangle)) {
    const std::vector<int> neighbours = FindNeighbours(mesh, v);
    around.push_back(v);
    around.insert(around.end(), neighbours.begin(), neighbours.end());
  }
  return around;
}

// The vertices without a good section, in an order that jumps about the band: from one to the next by the
// golden section of their number.
std::vector<int> FindOthers(const FilletBand& band) {
  std::vector<int> others, spread;
  for (const int v : band.mesh.GetVertexIterator())
    if (!band.vertices[v].isGood) others.push_back(v);
  const std::size_t count = others.size();
  auto step = static_cast<std::size_t>(0.618 * static_cast<double>(count)) + 1;
  while (std::gcd(step, count) != 1) ++step;
  for (std::size_t i = 0, place = 0; i < count; ++i, place = (place + step) % count)
    spread.push_back(others[place]);
  return spread;
}

}  // namespace

bool IsNearRadius(double radius, double reference) {
  return radius > 0 && std::abs(radius - reference) < reference / 5;
}

int MarkGoodVertices(FilletBand& band, double reference) {
  int nbOthers = 0;
  for (const int v : band.mesh.GetVertexIterator()) {
    band.vertices[v].isGood = IsNearRadius(band.vertices[v].radius, reference);
    nbOthers += !band.vertices[v].isGood;
  }
  return nbOthers;
}

// Again while a pass leaves fewer vertices without a good section. A section covers many vertices, which need
// none then: several are cut at once while few of them cover one another.
std::vector<SectionOnVertex> ComputeSectionsOnVertices(FilletBand& band, double reference) {
  constexpr std::size_t kLargestBatch = 1024;
  std::vector<SectionOnVertex> sections;
  std::size_t batchSize = 1;
  int nbLeft = MarkGoodVertices(band, reference), nbBefore = 0;
  while (nbLeft > 0 && nbLeft != nbBefore) {
    std::vector<int> batch;
    const auto tryBatch = [&] {
      const auto cuts = CutInParallel(
          band.intersectors, static_cast<int>(batch.size()),
          [&](BandIntersector& own, int i) { return CutAtVertex(band, own, batch[i], reference); });
      std::size_t nbNeedless = 0;
      for (std::size_t i = 0; i < batch.size(); ++i) {
        if (!cuts[i]) continue;
        if (band.vertices[batch[i]].isCovered) {
          ++nbNeedless;
          continue;
        }
        sections.push_back(cuts[i]->section);
        Cover(band, batch[i], *cuts[i]);
      }
      batchSize = 4 * nbNeedless > batch.size() ? std::max<std::size_t>(batchSize / 2, 1)
                                                : std::min(2 * batchSize, kLargestBatch);
      batch.clear();
    };
    for (const int v : FindOthers(band)) {
      if (band.vertices[v].isGood || band.vertices[v].isCovered) continue;
      batch.push_back(v);
      if (batch.size() == batchSize) tryBatch();
    }
    tryBatch();
    nbBefore = nbLeft;
    nbLeft = MarkGoodVertices(band, reference);
  }
  return sections;
}

void ReachTriangles(FilletBand& band, double reference) {
  constexpr int kMostPasses = 100;
  std::vector<char> hasChanged(band.vertices.size(), 1);  // in the last pass
  for (int pass = 0; pass < kMostPasses; ++pass) {
    std::vector<int> left;
    for (const int t : band.mesh.GetTriangleIterator()) {
      if (std::ranges::all_of(band.mesh.GetTriangle(t), [&](int v) { return band.vertices[v].isGood; }))
        band.isTriangleReached[t] = 1;
      if (!band.isTriangleReached[t]) left.push_back(t);
    }
    const auto cuts =
        CutInParallel(band.intersectors, static_cast<int>(left.size()),
                      [&](BandIntersector& own, int i) -> std::optional<Cut> {
                        const std::vector<int> around = FindVerticesAround(band.mesh, left[i]);
                        // The same planes would fail again.
                        if (std::ranges::none_of(around, [&](int v) { return hasChanged[v] != 0; }))
                          return std::nullopt;
                        VRKMathPoint centre;
                        band.operData.GetTriangleCenter(left[i], centre);
                        Trial trial(band, own, reference);
                        trial.OfferAcross(centre, around);
                        if (!trial.IsGood()) trial.OfferTowardsBorder(left[i]);
                        return trial.TakeGood();
                      });
    std::fill(hasChanged.begin(), hasChanged.end(), 0);
    bool isReached = false;
    for (std::size_t i = 0; i < left.size(); ++i) {
      if (!cuts[i]) continue;
      isReached = true;
      band.isTriangleReached[left[i]] = 1;
      for (const int v : band.mesh.GetTriangle(left[i])) {
        if (band.vertices[v].radius != 0) continue;
        band.Record(v, cuts[i]->section);
        band.vertices[v].isGood = true;
        hasChanged[v] = 1;
      }
    }
    if (!isReached) return;
  }
}
