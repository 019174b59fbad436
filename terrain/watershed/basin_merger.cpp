/*
 * Merges shallow basins into the neighbours they spill into, either by depth or down to a number
 * of basins, or joins two given ones. For a whole run, SpillOrder yields the next frontier of each
 * basin and the journal records who holds whom, while cells and frontiers stay as they were;
 * RegroupCells and Refresh then rebuild the record once. Every lookup of a frontier goes through
 * the holders in the journal, so a merge must be recorded before the next one is chosen.
 * MergeTwoBasins changes the record at once instead.
 */
#include <algorithm>
#include <cmath>
#include <functional>
#include <set>
#include <tuple>

#include "VRKPolyBasinMergerOperator.h"
#include "blocks/given_limits.h"
#include "blocks/operator_run.h"
#include "mesh/facet_geometry.h"
#include "system/parallel.h"
#include "watershed/merge_journal.h"

namespace {

using Data = VRKPolyWatershedSegmentationData_t;

// A side that is no basin has a number of 0 or less, as at the edge of the terrain. Water cannot
// pass there into another basin.
bool IsInner(const Data::Frontier_t& frontier) {
  return frontier.m_BasinCells[0] > 0 && frontier.m_BasinCells[1] > 0;
}

// How steeply water can run from a corner into a triangle, as its fall by the length on the plan.
double GetSteepestFall(const VRKMathPoint& p, const VRKMathPoint& a, const VRKMathPoint& b) {
  const auto alongSide = [&](const VRKMathPoint& q) {
    const double fall = p.z - q.z;
    // Level sides give 0 without a division, which also covers two points in one place.
    return fall == 0 ? 0 : fall / std::hypot(q.x - p.x, q.y - p.y);
  };
  const VRKMathVector u = a - p, v = b - p;
  const double area = u.x * v.y - u.y * v.x;
  // The direction of steepest descent on the plane of the triangle, as long as its slope. It is
  // next split into shares along the two sides from p.
  const VRKMathVector2D down{(v.z * u.y - u.z * v.y) / area, (u.z * v.x - v.z * u.x) / area};
  const double towardsB = (u.x * down.y - u.y * down.x) / area,
               towardsA = (down.x * v.y - down.y * v.x) / area;
  // With both shares positive the descent runs through the triangle itself. From (0,0,1) to
  // (1,0,0) and (0,1,0) it falls by about 1.41, though by only 1 along either side. Otherwise it
  // would leave the triangle, and the steeper side is the best way.
  if (towardsB > 0 && towardsA > 0) return std::hypot(down.x, down.y);
  return std::max(alongSide(a), alongSide(b));
}

// Of the ways from a saddle into a basin, at the heights where the segmentation let the water run.
double GetSteepestFall(const VRKIPolyMesh& mesh, const Data& data, int saddle, int basin) {
  const std::vector<double>& heights =
      data.m_TiltedHeights.empty() ? data.m_TerrainHeights : data.m_TiltedHeights;
  const auto getPoint = [&](int vertex) {
    const VRKMathPoint p = mesh.GetVertexPosition(vertex);
    return VRKMathPoint{p.x, p.y, Data::GetHeight(heights, vertex)};
  };
  // Stays so if no triangle of the basin touches the saddle, which puts that side behind all
  // others.
  double steepest = -VRKMathInfinite;
  for (const int t : mesh.GetFacetNeighborsOfVertex(saddle)) {
    if (t >= std::ssize(data.m_TriangleBasins) || data.m_TriangleBasins[t] != basin) continue;
    const std::array<int, 3> corners = mesh.GetTriangle(t);
    const int corner = VRKFacetCorner(corners, saddle);
    steepest = std::max(steepest, GetSteepestFall(getPoint(saddle), getPoint(corners[(corner + 1) % 3]),
                                                  getPoint(corners[(corner + 2) % 3])));
  }
  return steepest;
}

// The frontiers of each basin as a heap, the one over which water passes first on top: over that with the
// lowest saddle, and where several meet there, over that beyond which it falls most steeply. A heap holds the
// ranks of the frontiers among all. Frontiers between basins that have become one are dropped when they come
// up.
class SpillOrder {
 public:
  // Keeps references and positions in the list of frontiers. These must neither move nor change
  // while it is in use, so cells are regrouped only after the last question.
  SpillOrder(const VRKIPolyMesh& mesh, const Data& data, VRKPolyBasinMergerJournalOpeImpl& journal)
      : m_Data(data), m_Journal(journal) {
    const std::vector<Falls> falls = CompareFalls(mesh, data);
    // The saddle decides first, by height, tilted height and place. The rest only separates
    // frontiers that share a saddle.
    const auto key = [&](int i) {
      const Data::Frontier_t& f = data.m_Frontiers[i];
      const std::pair ends = std::minmax(f.m_Start, f.m_End);  // whichever way the triangles run
      return std::tuple(data.GetSpillOrder(f.m_Saddle, mesh, &data.m_TerrainHeights), falls[i], f.m_Basins,
                        ends);
    };
    for (int i = 0; i < static_cast<int>(data.m_Frontiers.size()); ++i)
      if (IsInner(data.m_Frontiers[i])) m_Order.push_back(i);
    std::stable_sort(m_Order.begin(), m_Order.end(), [&](int a, int b) { return key(a) < key(b); });
    // A rising list is already a heap with the smallest on top. Each rank goes to both basins,
    // since water may pass either way.
    for (int rank = 0; rank < static_cast<int>(m_Order.size()); ++rank)  // in order: already heaps
      for (const int basin : data.m_Frontiers[m_Order[rank]].m_BasinCells) m_Heaps[basin].push_back(rank);
  }

  // Null when no frontier leads to another basin any more. Frontiers inside a merged basin are
  // dropped only here, when they reach the top, which spares a search through the heap at each
  // merge.
  const Data::Frontier_t* GetLowestFrontier(int basin) {
    std::vector<int>& heap = m_Heaps[basin];
    while (!heap.empty()) {
      const Data::Frontier_t& frontier = m_Data.m_Frontiers[m_Order[heap.front()]];
      if (m_Journal.FindHolder(frontier.m_BasinCells[0]) != m_Journal.FindHolder(frontier.m_BasinCells[1]))
        return &frontier;
      std::pop_heap(heap.begin(), heap.end(), std::greater<>());
      heap.pop_back();
    }
    return nullptr;
  }

  // The smaller heap goes into the larger.
  void Merge(int from, int into) {
    std::vector<int>&source = m_Heaps[from], &target = m_Heaps[into];
    // A rank moves only into a heap at least as large as its own, so it moves few times even in a
    // long chain of merges. The frontier between the two basins then stands twice in the target;
    // both copies have one holder and are dropped later.
    if (source.size() > target.size()) source.swap(target);
    for (const int rank : source) {
      target.push_back(rank);
      std::push_heap(target.begin(), target.end(), std::greater<>());
    }
    m_Heaps.erase(from);
  }

 private:
  // Into the two basins of a frontier, negative, the steeper one first. Seen from either basin, the frontier
  // to the neighbour into which water falls more steeply so comes first.
  using Falls = std::array<float, 2>;  // rounding does not choose between equal ones

  // By frontier; 0 for those that are alone at their saddle.
  static std::vector<Falls> CompareFalls(const VRKIPolyMesh& mesh, const Data& data) {
    std::map<int, int> nbFrontiers;  // by saddle
    for (const Data::Frontier_t& frontier : data.m_Frontiers)
      if (IsInner(frontier)) ++nbFrontiers[frontier.m_Saddle];
    std::vector<Falls> falls(data.m_Frontiers.size());
    VRKParallelFor(0, static_cast<int>(falls.size()), [&](int i) {
      const Data::Frontier_t& frontier = data.m_Frontiers[i];
      // A saddle with a single frontier needs no tie broken, so the triangles around it are not
      // examined.
      if (!IsInner(frontier) || nbFrontiers.at(frontier.m_Saddle) < 2) return;
      for (int side = 0; side < 2; ++side)
        falls[i][side] =
            static_cast<float>(-GetSteepestFall(mesh, data, frontier.m_Saddle, frontier.m_BasinCells[side]));
      // Falls of 0.1 and 0.3 become −0.3 and −0.1 whichever basin is named first, and so come
      // before −0.2 and −0.2.
      std::ranges::sort(falls[i]);
    });
    return falls;
  }

  const Data& m_Data;
  VRKPolyBasinMergerJournalOpeImpl& m_Journal;
  std::vector<int> m_Order;  // of all frontiers
  std::map<int, std::vector<int>> m_Heaps;
};

// Puts the cells together that have one holder, and leaves out the frontiers that thereby lie inside.
void RegroupCells(Data& data, VRKPolyBasinMergerJournalOpeImpl& journal) {
  const auto findHolder = [&](int basin) { return journal.FindHolder(basin); };
  for (auto cell = data.m_Cells.begin(); cell != data.m_Cells.end();) {
    // The positions become wrong as soon as frontiers are erased, so all lists are emptied and
    // filled anew below.
    cell->second.m_Frontiers.clear();
    const int holder = findHolder(cell->first);
    if (holder == cell->first) {
      ++cell;
      continue;
    }
    // A holder is its own holder, so its cell is still there whenever another one hands over its
    // triangles. Swapping first means that the shorter list is copied.
    std::vector<int>&from = cell->second.m_Triangles, &into = data.m_Cells.at(holder).m_Triangles;
    if (from.size() > into.size()) from.swap(into);
    into.insert(into.end(), from.begin(), from.end());
    cell = data.m_Cells.erase(cell);
  }
  std::erase_if(data.m_Frontiers, [&](Data::Frontier_t& frontier) {
    if (!IsInner(frontier)) return false;
    for (int& basin : frontier.m_BasinCells) basin = findHolder(basin);
    return frontier.m_BasinCells[0] == frontier.m_BasinCells[1];
  });
  for (int i = 0; i < static_cast<int>(data.m_Frontiers.size()); ++i)
    for (const int basin : data.m_Frontiers[i].m_BasinCells)
      if (const auto cell = data.m_Cells.find(basin); cell != data.m_Cells.end())
        cell->second.m_Frontiers.push_back(i);
  for (auto& [id, cell] : data.m_Cells) {
    std::sort(cell.m_Triangles.begin(), cell.m_Triangles.end());
    data.SortFrontiers(cell);
  }
}

// Takes a frontier out of a record. The last one moves into its place.
void RemoveFrontier(Data& data, int frontier) {
  // Filling the gap with the last frontier means that only one position changes, and only the
  // cells beside that frontier must learn of it.
  const int last = static_cast<int>(data.m_Frontiers.size()) - 1;
  if (frontier != last) {
    for (const int basin : data.m_Frontiers[last].m_BasinCells)
      if (const auto cell = data.m_Cells.find(basin); cell != data.m_Cells.end())
        std::replace(cell->second.m_Frontiers.begin(), cell->second.m_Frontiers.end(), last, frontier);
    data.m_Frontiers[frontier] = std::move(data.m_Frontiers[last]);
  }
  data.m_Frontiers.pop_back();
}

// Touches nothing but the two cells and their frontiers.
void JoinCell(Data& data, int from, int into) {
  const Data::Cell_t source = std::move(data.m_Cells.extract(from).mapped());
  Data::Cell_t& target = data.m_Cells.at(into);
  // Must come before the lists are merged only in the sense that it needs the triangles of the
  // source alone; those of the target already carry its number.
  for (const int t : source.m_Triangles) data.m_TriangleBasins[t] = into;
  const auto middle = static_cast<std::ptrdiff_t>(target.m_Triangles.size());
  target.m_Triangles.insert(target.m_Triangles.end(), source.m_Triangles.begin(), source.m_Triangles.end());
  // Works only if both lists are in rising order, as RegroupCells leaves them.
  std::inplace_merge(target.m_Triangles.begin(), target.m_Triangles.begin() + middle,
                     target.m_Triangles.end());

  std::vector<int> inside;  // frontiers between the two
  for (const int i : source.m_Frontiers) {
    std::array<int, 2>& cells = data.m_Frontiers[i].m_BasinCells;
    std::replace(cells.begin(), cells.end(), from, into);
    (cells[0] == cells[1] ? inside : target.m_Frontiers).push_back(i);
  }
  // From the highest position down, so that the frontier moved into a gap is not one still to be
  // removed. With 2 and 6 of 0 to 6, taking out 2 first would move 6 to 2, and position 6 would no
  // longer exist.
  std::sort(inside.begin(), inside.end(), std::greater<>());
  std::erase_if(target.m_Frontiers, [&](int i) {
    return data.m_Frontiers[i].m_BasinCells[0] == data.m_Frontiers[i].m_BasinCells[1];
  });
  for (const int i : inside) RemoveFrontier(data, i);
  data.SortFrontiers(target);
}

class VRKPolyBasinMergerOperatorImpl final : public VRKPolyBasinMergerOperatorPriv {
 public:
  VRKPolyBasinMergerOperatorImpl(const VRKIPolyMesh& mesh, const Data& data)
      : m_Mesh(mesh), m_Data(data), m_Run("VRKPolyBasinMergerOperatorImpl") {}

  void SetObserver(VRKIPolyOperatorObserver* observer) override { m_Run.SetObserver(observer); }
  HRESULT AnnounceSubOperators() override {
    m_Run.Announce();
    return S_OK;
  }
  // Still owned by the operator, and emptied at the start of the next MergeBasins.
  VRKPolyBasinMergerJournalOpe* GetJournal() const override { return m_Journal.get(); }

  HRESULT MergeBasins(Data& result, double maxDepth) override {
    if (m_Data.m_Cells.empty()) return S_OK;
    return MergeWhile(result, 1, maxDepth);
  }
  HRESULT MergeBasins(Data& result, int nbBasins) override {
    if (m_Data.m_Cells.empty() || nbBasins < 1) return S_OK;
    // The number is a lower limit: basins without a frontier to another one have infinite depth
    // and are not merged. Two separate terrains keep two basins even if one was asked for.
    return MergeWhile(result, static_cast<std::size_t>(nbBasins), VRKMathInfinite);
  }
  HRESULT ComputeDepth(const Data& data, const Data::Cell_t& cell, double& depth,
                       bool innerOnly) const override;
  HRESULT MergeTwoBasins(Data& data, int from, int into, const Data::Frontier_t* frontier) override;

 private:
  HRESULT MergeWhile(Data& result, std::size_t nbBasins, double maxDepth);
  HRESULT CheckRecord() const;
  double GetDepth(int bottom, const Data::Frontier_t& lowest) const {
    return m_Data.GetDepth(bottom, lowest.m_Saddle, m_Mesh, &m_Data.m_TerrainHeights);
  }
  bool IsOnMesh(const Data::Cell_t& cell) const;
  void Record(int from, int into, const Data::Frontier_t* frontier);
  void Refresh(Data& data) const;

  const VRKIPolyMesh& m_Mesh;
  const Data& m_Data;
  OperatorRun m_Run;
  const std::unique_ptr<VRKPolyBasinMergerJournalOpeImpl> m_Journal =
      std::make_unique<VRKPolyBasinMergerJournalOpeImpl>();
};

using Merger = VRKPolyBasinMergerOperatorImpl;

// The lowest saddle counts. Without a frontier to look at, the depth is infinite. A saddle of −1
// has not been chosen and makes the call fail.
HRESULT Merger::ComputeDepth(const Data& data, const Data::Cell_t& cell, double& depth,
                             bool innerOnly) const {
  depth = VRKMathInfinite;
  for (const int i : cell.m_Frontiers) {
    const Data::Frontier_t& frontier = data.m_Frontiers[i];
    if (innerOnly && !IsInner(frontier)) continue;
    if (frontier.m_Saddle == -1) {
      m_Run.ReportError(10);
      return E_FAIL;
    }
    depth = std::min(depth, GetDepth(cell.m_Id, frontier));
  }
  depth = std::abs(depth);
  return S_OK;
}

HRESULT Merger::CheckRecord() const {
  if (!std::all_of(m_Data.m_Cells.begin(), m_Data.m_Cells.end(),
                   [&](const auto& cell) { return IsOnMesh(cell.second); }))
    return m_Run.Fail(10, "MergeBasins", " : the mesh is not that of the segmentation");
  for (const Data::Frontier_t& frontier : m_Data.m_Frontiers)
    if (IsInner(frontier) && frontier.m_Saddle == -1) {
      m_Run.ReportError(10);
      m_Run.ReportError(9);
      return E_FAIL;
    }
  return S_OK;
}

// The basins are only planned to merge at first; their cells are put together once, at the end.
HRESULT Merger::MergeWhile(Data& result, std::size_t nbBasins, double maxDepth) {
  m_Run.Begin("MergeBasins");
  m_Journal->Clear();
  bool isComplete = false;
  const AtEndOfRun cleanUp([&] {
    // After an interruption or a failure the journal would list merges that `result` does not
    // show.
    if (!isComplete) m_Journal->Clear();
  });
  if (CheckRecord() < 0) return E_FAIL;
  Data merged = m_Data;
  SpillOrder spills(m_Mesh, merged, *m_Journal);
  std::set<std::pair<double, int>> candidates;  // depth, basin
  // Remembers the exact depth under which a basin stands in the set; without it the old entry of a
  // basin that grows could not be found.
  std::map<int, double> depths;
  const auto heightOf = [&](int vertex) { return Data::GetHeight(m_Data.m_TerrainHeights, vertex); };
  const auto addCandidate = [&](int basin) {
    const Data::Frontier_t* lowest = spills.GetLowestFrontier(basin);
    depths[basin] =
        lowest ? GetDifference(heightOf(basin), heightOf(lowest->m_Saddle), maxDepth) : VRKMathInfinite;
    candidates.emplace(depths[basin], basin);
  };
  for (const auto& [id, cell] : merged.m_Cells) addCandidate(id);

  // At most so many follow: a basin does not become shallower by taking up another one.
  const auto nbShallow = std::distance(candidates.begin(), candidates.lower_bound({maxDepth, 0}));
  // With 10 basins, 6 of them shallow, and 1 to be left, 6 merges are the most. In floating point
  // the difference may become negative when more basins are wanted than exist; the loop then does
  // not start.
  const double nbMerges = std::min<double>(nbShallow, candidates.size() - static_cast<double>(nbBasins));
  double count = 0;
  while (candidates.size() > nbBasins && candidates.begin()->first < maxDepth) {
    const int from = candidates.begin()->second;
    // Not null: without a frontier the depth would be infinite and the loop would have ended.
    const Data::Frontier_t* frontier = spills.GetLowestFrontier(from);
    const int first = m_Journal->FindHolder(frontier->m_BasinCells[0]);
    // A basin in the set is its own holder, so one side of the frontier leads to `from` and the
    // other to its neighbour.
    const int into = first != from ? first : m_Journal->FindHolder(frontier->m_BasinCells[1]);
    candidates.erase(candidates.begin());
    candidates.erase({depths[into], into});
    // Recorded before the neighbour is measured again, as only then do the frontiers between the
    // two count as inside. The merged basin keeps the bottom of `into`, and its depth now reaches
    // to the next saddle outwards.
    Record(from, into, frontier);
    spills.Merge(from, into);
    addCandidate(into);
    // Reported as success, but `result` has not been touched.
    if (m_Run.IsInterrupted()) return S_OK;
    m_Run.Progress(++count / nbMerges);
  }
  RegroupCells(merged, *m_Journal);
  Refresh(merged);
  result = std::move(merged);
  isComplete = true;
  return S_OK;
}

// The record may have been made for another mesh, as the input of the segmentation is one.
bool Merger::IsOnMesh(const Data::Cell_t& cell) const {
  const int nbHeights = static_cast<int>(m_Data.m_TerrainHeights.size());
  return std::all_of(cell.m_Triangles.begin(), cell.m_Triangles.end(), [&](int t) {
    const std::array<int, 3> corners = m_Mesh.GetTriangle(t);
    return m_Mesh.IsValidTriangle(t) && *std::max_element(corners.begin(), corners.end()) < nbHeights;
  });
}

// Of a frontier that the journal does not lead to the two basins, the sides stay unknown.
void Merger::Record(int from, int into, const Data::Frontier_t* frontier) {
  VRKPolyBasinMergerJournalOpe::MergeRecord_t record;
  record.m_From = from;
  record.m_Into = into;
  if (frontier) {
    record.m_Saddle = frontier->m_Saddle;
    const auto [a, b] = frontier->m_Basins;
    const std::pair holders{m_Journal->FindHolder(a), m_Journal->FindHolder(b)};
    if (holders == std::pair{from, into}) std::tie(record.m_FromSide, record.m_IntoSide) = std::pair{a, b};
    if (holders == std::pair{into, from}) std::tie(record.m_FromSide, record.m_IntoSide) = std::pair{b, a};
  }
  if (record.m_FromSide != -1)
    record.m_HeightDifference = Data::GetHeight(m_Data.m_TerrainHeights, record.m_FromSide) -
                                Data::GetHeight(m_Data.m_TerrainHeights, record.m_IntoSide);
  m_Journal->AddRecord(record);
}

void Merger::Refresh(Data& data) const {
  // Triangles that belong to no cell keep 0. The cells must have been regrouped before, as the
  // numbers are read from their lists.
  std::fill(data.m_TriangleBasins.begin(), data.m_TriangleBasins.end(), 0);
  for (const auto& [id, cell] : data.m_Cells)
    for (const int t : cell.m_Triangles) data.m_TriangleBasins[t] = id;
  data.FillBasinInfos(m_Mesh, &data.m_TerrainHeights);
}

HRESULT Merger::MergeTwoBasins(Data& data, int from, int into, const Data::Frontier_t* frontier) {
  if (!data.m_Cells.contains(from) || !data.m_Cells.contains(into))
    return m_Run.Fail(10, "MergeTwoBasinsPriv", " : Error : Couldn't find the basins to merge in the set. ");
  const std::vector<int>& frontiers = data.m_Cells[from].m_Frontiers;
  const bool isAdjacent = from != into && std::any_of(frontiers.begin(), frontiers.end(), [&](int i) {
                            const auto& cells = data.m_Frontiers[i].m_BasinCells;
                            return cells[0] == into || cells[1] == into;
                          });
  if (!isAdjacent) return m_Run.Fail(10, "MergeTwoBasinsPriv", " : Error : The basins are not adjacents. ");
  if (!IsOnMesh(data.m_Cells[from]) || !IsOnMesh(data.m_Cells[into]))
    return m_Run.Fail(10, "MergeTwoBasinsPriv", " : the mesh is not that of the segmentation");

  // Comes before the join, which moves and removes frontiers: `frontier` may point to one of them.
  // It may also be null, and then saddle and sides are left unset.
  Record(from, into, frontier);
  JoinCell(data, from, into);
  // Only the joined cell is measured again, here with the heights of the mesh. The reference to
  // the frontiers of `from` is no longer valid at this point.
  data.FillBasinInfos(data.m_Cells[into], m_Mesh, nullptr);
  return S_OK;
}

}  // namespace

// The operator keeps references to both arguments, so they must outlive it.
std::unique_ptr<VRKPolyBasinMergerOperator> VRKPolyBasinMergerOperator::CreateInstance(
    const VRKIPolyMesh& mesh, const Data_t& data) {
  return std::make_unique<Merger>(mesh, data);
}
