#pragma once

#include <functional>
#include <queue>
#include <span>
#include <vector>

#include "../mesh/mesh.h"

// Shortest paths along the edges of a mesh (Dijkstra 1959). The search from a start is kept and goes on where
// it stopped, so that asking for many ends costs little more than one.
class VRK_EXPORT VRKPolyMeshGeodesicOperator {
 public:
  explicit VRKPolyMeshGeodesicOperator(const VRKIPolyMesh& mesh) : m_Mesh(&mesh) {}

  void SetStartExtremity(int v) { SetStartExtremities({&v, 1}); }
  void SetStartExtremities(std::span<const int> starts);  // a way begins at whichever makes it shortest
  void SetEndExtremity(int v) {
    m_End = v;
    m_IsFound = false;
  }
  int Run();  // 0 found, 1 unreachable or unknown vertex
  // Makes the nearest wanted vertex, the start included, the end and finds the way there; 1 without one.
  int RunToNearest(const std::function<bool(int vertex)>& isWanted);
  // Vertices from start to end, both included; gives the length. Of equally long ways the lower predecessor
  // wins. Empty, and 0, when the last Run did not find one.
  double GetShortestPath(VRKRawCollint& path) const;

 private:
  struct Candidate {
    double distance;
    int vertex;
    bool operator>(const Candidate& other) const {
      return distance != other.distance ? distance > other.distance : vertex > other.vertex;
    }
  };
  struct Reached {
    double distance = -1;  // −1 = not met yet
    int predecessor = 0;
    bool isFinal = false;
  };
  void StartSearch();
  void Reach(int vertex, double distance, int predecessor);
  void Settle(int vertex);

  const VRKIPolyMesh* m_Mesh;
  std::vector<int> m_Starts;
  int m_End = 0;
  bool m_HasSearch = false;         // from these starts,
  std::uint64_t m_SearchStamp = 0;  // on the mesh as it was then
  std::vector<Reached> m_Reached;   // by vertex
  std::vector<int> m_Met;           // vertices met by the search: a new one forgets these alone
  std::priority_queue<Candidate, std::vector<Candidate>, std::greater<>> m_Queue;
  bool m_IsFound = false;
};
