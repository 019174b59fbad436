#pragma once

#include "blocks/drop_path.h"

// Tells where water parts on a terrain. From a vertex a way leads up, along an edge or along the steepest
// line through a triangle. Water that starts infinitely near to it on its left and on its right is followed
// by the rules of the drop path: a border between two catchments runs along the way exactly when the two
// arrive differently. That one question covers saddles, ridges, rivers that run over a pass, and lines that
// meet a vertex exactly. Serves any number of threads.
class WaterParting {
 public:
  // How water comes to the first vertex that takes it up.
  struct Arrival_t {
    int m_Vertex = 0;                  // 0: the water finds no way down
    std::pair<int, int> m_Edge{0, 0};  // along which it comes, the lower number first; none on the last steps
    double m_Share = 0;                // where it joined the edge: 0 at the vertex, 1 at the other end
    int m_Beside = 0;                  // it joined infinitely little above (1) or below (−1) that place
    bool operator==(const Arrival_t&) const = default;
  };

  // The drop path is initialised, and serves as long as this.
  explicit WaterParting(const VRKPolyDropPathOnTerrainOperatorImpl& drop);

  // Water on the two sides of a way up from a vertex. Beside a border edge there is one side, given twice.
  std::array<Arrival_t, 2> FollowBeside(int vertex, const Slope& wayUp) const;
  bool DividesPits(int vertex, const Slope& wayUp) const;               // the two end in different ones
  Arrival_t FollowFrom(int vertex) const;                               // the vertex's own water
  Arrival_t FollowFrom(const VRKMathPoint& point, int triangle) const;  // from inside it
  int FindPit(int vertex) const;                                        // where its own water ends

 private:
  // The side of a steepest line on which water accompanies it, looking downhill on a terrain whose triangles
  // run counter-clockwise; on one that runs clockwise the two are exchanged.
  enum Hand { Left, OnLine, Right };
  // Water at a corner of a triangle, close to one of the two sides that meet there.
  struct Spot_t {
    int m_Triangle = 0, m_Corner = 0;
    bool m_IsAtNext = false;  // the side to the next corner, else that to the last one
    int GetSide() const { return m_IsAtNext ? m_Corner : (m_Corner + 2) % 3; }
  };

  std::array<Spot_t, 2> GetSpotsBeside(int vertex, const Slope& wayUp) const;
  bool PassVertex(Spot_t& spot, Arrival_t& arrival) const;
  bool FollowLine(PathPoint exit, const VRKMathPoint& start, Hand hand, Spot_t& spot,
                  Arrival_t& arrival) const;
  Arrival_t Follow(Spot_t spot) const;
  Arrival_t JoinRiver(const PathPoint& point, Hand hand) const;
  Arrival_t LeaveAlong(int triangle, int side, int vertex) const;

  const VRKPolyDropPathOnTerrainOperatorImpl& m_Drop;
  const VRKIPolyMesh& m_Mesh;
  mutable std::vector<std::atomic<int>> m_Pits;  // by vertex; 0 = not yet asked for
};
