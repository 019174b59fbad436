/*
 * Adds to a contributor mesh the basins whose onward water way touches or crosses a polyline, seen
 * from above. The constructor files the segments of the polyline by the cells of a grid over the
 * terrain. Run then walks the ways of the basins through that grid, tests them against the
 * segments filed in the cells they pass, and joins the triangles of the basins that hit to the
 * contributor, by the merge operator or by a plain weld. The polyline and the path extender are
 * held by reference, so both must outlive the object.
 */
#include "VRKPolyWatershedContributorExtender.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "VRKPolyWatershedMeshMergerOpe.h"
#include "blocks/operator_run.h"
#include "flows_paths/path_pieces.h"
#include "flows_paths/segment_walker.h"
#include "flows_paths/triangles_by_pixel.h"
#include "mesh/mesh_copy.h"
#include "mesh_tools/facet_sets.h"
#include "polygon/exact_arithmetic.h"
#include "system/hash_table.h"

namespace {

VRKMathPoint2D InPlan(const VRKMathPoint& p) {
  return {p.x, p.y};
}

// Touching counts. On one line the two must have a stretch or a point in common.
bool DoSegmentsMeet(const VRKMathPoint2D& a, const VRKMathPoint2D& b, const VRKMathPoint2D& c,
                    const VRKMathPoint2D& d) {
  using Exact = VRKPolyExactArithmetic;
  const int sideC = Exact::Orient2D(a, b, c), sideD = Exact::Orient2D(a, b, d);
  const int sideA = Exact::Orient2D(c, d, a), sideB = Exact::Orient2D(c, d, b);
  // A product above 0 puts both ends of one segment strictly on the same side of the other. For
  // (0,0)-(4,0) and (2,-1)-(2,1) both products are negative, so they meet; with (2,1)-(2,3) as the
  // second, the first product is positive and they do not.
  if (sideC * sideD > 0 || sideA * sideB > 0) return false;
  if (sideC != 0 || sideD != 0 || sideA != 0 || sideB != 0) return true;
  // All four points are on one line here: the later of the two lower ends must not pass the
  // earlier of the two upper ends. On the x axis 0..2 and 2..5 meet, as 2 <= 2, but 0..1 and 2..5
  // do not. Segments of no length work too.
  return std::max(std::min(a, b), std::min(c, d)) <= std::min(std::max(a, b), std::max(c, d));
}

// Cuts a segment to the part that lies in a box (Liang and Barsky 1984); false when none does.
bool ClipToBox(const VRKMathBox2D& box, VRKMathPoint2D& a, VRKMathPoint2D& b) {
  // The old first point is kept because a is overwritten before the second cut is worked out from
  // it.
  const VRKMathPoint2D low = box.GetLowLimit(), high = box.GetHighLimit(), start = a;
  const VRKMathVector2D way = b - a;
  // Shares of the way from a to b that are still inside. With x from -5 to 15 and a box from 0 to
  // 10 the way is 20 long, which gives 5/20 = 0.25 and 15/20 = 0.75; y can only narrow this.
  double from = 0, to = 1;
  for (const auto& [p, d, least, most] :
       {std::array{a.x, way.x, low.x, high.x}, {a.y, way.y, low.y, high.y}}) {
    // A segment that does not move along an axis is inside that strip as a whole or not at all.
    // The negated test also turns away a coordinate that is not a number.
    if (d == 0 ? !(p >= least && p <= most) : !std::isfinite(d)) return false;
    if (d == 0) continue;
    // On a segment that runs backwards d is negative and the high limit is met first, so the two
    // shares are put in order.
    const auto [in, out] = std::minmax({(least - p) / d, (most - p) / d});
    from = std::max(from, in);
    to = std::min(to, out);
  }
  if (!(from <= to)) return false;
  const auto at = [&](double t) {
    const VRKMathPoint2D p = start + t * way;
    // Rounding could leave a cut point just outside the box, hence the clamp.
    return VRKMathPoint2D{std::clamp(p.x, low.x, high.x), std::clamp(p.y, low.y, high.y)};
  };
  a = at(from);
  b = at(to);
  return true;
}

// Triangles of several meshes with one vertex for each x and y; of those at one place the first one counts.
class Weld {
 public:
  void Add(const VRKIPolyMesh& mesh, int triangle) {
    std::array<int, 3> corners = mesh.GetTriangle(triangle);
    for (int& corner : corners) corner = GetVertex(mesh.GetVertexPosition(corner));
    std::array<int, 3> key = corners;
    // Sorted corners make one key for the same triangle whatever corner it starts from and
    // whichever way it turns; the triangle itself keeps the order in which it came.
    std::sort(key.begin(), key.end());
    if (m_Triangles.Insert(key, true)) m_Result->AddTriangle(corners[0], corners[1], corners[2]);
  }
  const VRKPolyPtr<VRKIPolyMesh>& GetResult() const { return m_Result; }

 private:
  int GetVertex(const VRKMathPoint& p) {
    const std::array<double, 2> key{p.x, p.y};
    // Coordinates must be equal to the last bit, there is no tolerance. A result of 0 is read as
    // not found, so this needs vertex numbers above 0.
    if (const int vertex = m_Vertices.Locate(key)) return vertex;
    const int vertex = m_Result->AddVertex(p);
    m_Vertices.Insert(key, vertex);
    return vertex;
  }

  const VRKPolyPtr<VRKIPolyMesh> m_Result = VRKIPolyMesh::New();
  VRKHTable_K_D<std::array<double, 2>, int> m_Vertices;
  VRKHTable_K_D<std::array<int, 3>, bool> m_Triangles;
};

class VRKPolyWatershedContributorExtenderImpl final : public VRKPolyWatershedContributorExtender {
 public:
  VRKPolyWatershedContributorExtenderImpl(const VRKPolyWatershedContributionsOperator* contributions,
                                          const std::vector<VRKMathPoint>& polyline,
                                          const VRKPolyWatershedPathExtender& pathExtender)
      : m_Polyline(polyline), m_PathExtender(pathExtender) {
    const auto* priv = dynamic_cast<const VRKPolyWatershedContributionsOperatorPriv*>(contributions);
    // Without an operator of this kind, or with none at all, there is no grid and no way counts as
    // crossing.
    if (!priv) return;
    // The grid grows with the root of the number of points: 50 points give 10, 10000 give 100.
    const int nbPixels = std::max(10, static_cast<int>(std::sqrt(static_cast<double>(polyline.size()))));
    const VRKMathBox2D box(GetBoxOfFacets(priv->GetMesh()));
    m_Partition.emplace(box, nbPixels);
    m_CellSegments.resize(static_cast<std::size_t>(m_Partition->GetNbColumns()) * m_Partition->GetNbRows());
    // The signed size lets an empty polyline or a single point pass with no segment.
    for (int i = 0; i + 1 < static_cast<int>(polyline.size()); ++i) {
      VRKMathPoint2D from = InPlan(polyline[i]), to = InPlan(polyline[i + 1]);
      // The cut ends serve only to find the cells. What is filed is the number of the segment, and
      // the meeting test later takes its full length.
      if (ClipToBox(box, from, to))
        ForEachCell(from, to, [&](int cell) {
          m_CellSegments[cell].push_back(i);
          return false;
        });
    }
  }

  HRESULT Run(const VRKIPolyMesh& contributor, double, VRKPolyPtr<VRKIPolyMesh>& result, bool merge,
              bool* extended) const override {
    if (extended) *extended = false;
    const auto* segmentation = m_PathExtender.GetSegmentation();
    const VRKPolyPtr<VRKIPolyMesh> mesh = segmentation ? segmentation->GetMesh() : VRKPolyPtr<VRKIPolyMesh>{};
    if (!mesh || !m_PathExtender.GetSegmentationData()) return E_FAIL;
    const std::vector<int> triangles = FindTrianglesToAdd();
    // Tells that a basin was found, even if the contributor already holds all its triangles.
    if (extended) *extended = !triangles.empty();
    if (merge)
      ExtendContributorManifold(contributor, *mesh, triangles, result);
    else
      result = WeldContributorManifold(contributor, *mesh, triangles);
    return S_OK;
  }

 private:
  // Calls visit(cell) for the cells that a segment crosses, until one call is true.
  template <class Visit>
  bool ForEachCell(const VRKMathPoint2D& p, const VRKMathPoint2D& q, Visit&& visit) const {
    VRKPolyPartitionSegmentWalker walker(*m_Partition);
    // A negative column ends the walk. Cells are numbered row by row: row 2, column 3 of 10
    // columns is 23. Filing and lookup both go through here, so their numbers agree.
    for (walker.Start(p, q); walker.GetColumn() >= 0; walker.Next())
      if (visit(walker.GetRow() * m_Partition->GetNbColumns() + walker.GetColumn())) return true;
    return false;
  }

  // Of the basins whose way crosses the line, by increasing bottom.
  std::vector<int> FindTrianglesToAdd() const {
    const auto* ways = dynamic_cast<const MergedWays*>(&m_PathExtender);
    std::vector<int> bottoms = ways ? FindCrossingWays(*ways) : FindCrossingWays(), triangles;
    // The order of the triangles, and with it the vertex numbers of a weld, then does not depend
    // on which search found the bottoms.
    std::sort(bottoms.begin(), bottoms.end());
    const auto& cells = m_PathExtender.GetSegmentationData()->m_Cells;
    for (const int bottom : bottoms)
      if (const auto cell = cells.find(bottom); cell != cells.end())
        triangles.insert(triangles.end(), cell->second.m_Triangles.begin(), cell->second.m_Triangles.end());
    return triangles;
  }

  std::vector<int> FindCrossingWays() const {
    std::vector<int> found;
    for (const int bottom : m_PathExtender.GetExtendedBottoms()) {
      std::vector<VRKPolyWatershedPathExtender::FlaggedPathFromSaddle_t> pieces;
      if (m_PathExtender.ExtendPath(bottom, pieces) < 0) {
        m_Run.Print("GenerateCrossingPaths", " : error in PathExtender");
        break;
      }
      const auto isCrossing = [&](const auto& piece) {
        // Only points within one piece are joined; the gap between two pieces is not tested.
        for (std::size_t i = 1; i < piece.m_Points.size(); ++i)
          if (CrossesPolyline(piece.m_Points[i - 1], piece.m_Points[i])) return true;
        return false;
      };
      if (std::any_of(pieces.begin(), pieces.end(), isCrossing)) found.push_back(bottom);
    }
    return found;
  }

  // Leg by leg: most of a way is that of the next bottom.
  std::vector<int> FindCrossingWays(const MergedWays& ways) const {
    const std::vector<int>& bottoms = ways.GetBottomsFromTheEnd();
    struct Crossing {
      int next;
      bool climb, onward;
    };
    std::vector<Crossing> legs(bottoms.size());
    const auto isCrossing = [&](const PathElem& step) { return CrossesPolyline(step.m_Start, step.m_End); };
    // Each call writes only its own entry of legs, so no lock is needed.
    VRKParallelFor(0, static_cast<int>(bottoms.size()), [&](int i) {
      const auto [next, climb, onward] = ways.GetLeg(bottoms[i]);
      legs[i] = {next, std::any_of(climb.begin(), climb.end(), isCrossing),
                 std::any_of(onward.begin(), onward.end(), isCrossing)};
    });
    std::vector<int> found;
    VRKHTable_K_D<int, bool> isCrossedLater(static_cast<int>(bottoms.size()));  // behind the first saddle
    // A next bottom must come before those that lead to it, or its answer is missing and reads as
    // no. If 7 leads to 4, 4 to 2, and the onward leg of 4 crosses, the order 2, 4, 7 gives no,
    // yes, yes.
    for (std::size_t i = 0; i < bottoms.size(); ++i) {
      const bool isLater = legs[i].onward || isCrossedLater.Locate(legs[i].next);
      isCrossedLater.Insert(bottoms[i], isLater);
      // A crossing on the climb counts for this bottom alone: it is not stored, so bottoms that
      // lead here do not inherit it.
      if (isLater || legs[i].climb) found.push_back(bottoms[i]);
    }
    return found;
  }

  bool CrossesPolyline(const PathPoint& from, const PathPoint& to) const {
    if (!m_Partition) return false;
    const VRKMathPoint2D a = InPlan(from.m_Point), b = InPlan(to.m_Point);
    // A segment filed in several cells may be tested more than once; the first hit ends the walk.
    return ForEachCell(a, b, [&](int cell) {
      return std::any_of(m_CellSegments[cell].begin(), m_CellSegments[cell].end(), [&](int segment) {
        return DoSegmentsMeet(a, b, InPlan(m_Polyline[segment]), InPlan(m_Polyline[segment + 1]));
      });
    });
  }

  void ExtendContributorManifold(const VRKIPolyMesh& contributor, const VRKIPolyMesh& mesh,
                                 const std::vector<int>& triangles, VRKPolyPtr<VRKIPolyMesh>& result) const {
    const VRKPolyPtr<VRKIPolyMesh> basins = VRKPolyMeshCopyOper().Run(mesh, triangles);
    if (!basins) return;
    if (VRKPolyWatershedMeshMergerOpe::CreateInstance({&contributor, basins.get()})->Run(result) < 0)
      m_Run.Print("ExtendContributorManifold", " : error in Merge Ope");
  }

  static VRKPolyPtr<VRKIPolyMesh> WeldContributorManifold(const VRKIPolyMesh& contributor,
                                                          const VRKIPolyMesh& mesh,
                                                          const std::vector<int>& triangles) {
    Weld weld;
    // The contributor goes first, so where a basin covers the same ground its heights and
    // triangles stay.
    for (const int t : contributor.GetTriangleIterator()) weld.Add(contributor, t);
    for (const int t : triangles) weld.Add(mesh, t);
    return weld.GetResult();
  }

  const std::vector<VRKMathPoint>& m_Polyline;
  const VRKPolyWatershedPathExtender& m_PathExtender;
  std::optional<VRKPolySpatialPartition2D> m_Partition;  // of the terrain seen from above
  std::vector<std::vector<int>> m_CellSegments;          // of the polyline, by cell: their first points
  const OperatorRun m_Run{"VRKPolyWatershedContributorExtenderImpl"};
};

}  // namespace

std::unique_ptr<VRKPolyWatershedContributorExtender> VRKPolyWatershedContributorExtender::CreateInstance(
    const VRKPolyWatershedContributionsOperator* contributions, const std::vector<VRKMathPoint>& polyline,
    const VRKPolyWatershedPathExtender& pathExtender) {
  return std::make_unique<VRKPolyWatershedContributorExtenderImpl>(contributions, polyline, pathExtender);
}
