/*
 * Smooths bone weights over a mesh by solving one linear system per bone. Vertices where a bone is
 * strong act as its sources, and the Laplacian carries their weights to the surroundings. All
 * bones share one factorised matrix and differ only in the right side. The solutions are then
 * regrouped by vertex, small shares are dropped and the rest is normalised.
 */
#include "weight_diffusion.h"

#include "VRKPolyLaplacianEditOper.h"
#include "laplacian.h"
#include "system/output.h"
#include "system/parallel.h"

namespace {

struct VertexValue {
  int vertex;  // from 0
  double value;
};

// The equation of a vertex: its Laplacian plus `hold` times its value is given. Every equation is multiplied
// by the divisor of its Laplacian, which makes the system symmetric.
VRKMathSparseMxNMatrix MakeSystem(const VRKIPolyMesh& mesh, const Eigen::VectorXd& divisors,
                                  const Eigen::VectorXd& hold) {
  VRKMathSparseMxNMatrix laplacian;
  VRKRawCollint order;
  // Without fixed vertices the rows follow the mesh. Row k must be vertex k + 1 to match the
  // divisors, so the mesh needs vertices numbered without gaps and an entry for each.
  VRKPolyLaplacianEditOper::ComputeLaplacian(&mesh, {}, laplacian, order);
  VRKMathSparseMxNMatrix system = divisors.asDiagonal() * laplacian;
  system.diagonal() += divisors.cwiseProduct(hold);
  return system;
}

}  // namespace

void DiffuseWeights(const VRKIPolyMesh& mesh, int nbBones, std::span<VertexWeights_t> vertices) {
  const int size = static_cast<int>(vertices.size());
  Eigen::VectorXd divisors(size), hold(size);
  std::vector<std::vector<VertexValue>> targets(nbBones);  // by bone: where it outweighs the others
  WeightedNeighbors neighbors;
  for (int k = 0; k < size; ++k) {
    neighbors.Read(mesh, k + 1);
    divisors[k] = neighbors.GetDivisor();
    // Half the largest weight, so the test below keeps bones above 0.8 of it. Weights 0.5, 0.45
    // and 0.05 give a hold of 0.25 and the limit 0.4: the first two bones become targets.
    hold[k] = 0.5 * vertices[k].GetMaxWeight();
    for (std::size_t i = 0; i < vertices[k].bones.size(); ++i)
      if (vertices[k].weights[i] > 1.6 * hold[k])
        targets[vertices[k].bones[i]].push_back({k, vertices[k].weights[i]});
  }

  const VRKMathSparseSymMatrix system(MakeSystem(mesh, divisors, hold));
  std::vector<std::vector<VertexValue>> spread(nbBones);
  // Each bone writes to its own list only, so the tasks need no lock.
  VRKParallelFor(0, nbBones, [&](int bone) {
    if (targets[bone].empty()) return;
    Eigen::VectorXd right = Eigen::VectorXd::Zero(size);
    // Multiplied by the divisor like the rows of the matrix.
    for (const auto& [vertex, weight] : targets[bone]) right[vertex] = divisors[vertex] * weight;
    const Eigen::VectorXd solution = system.Solve(right);
    for (int k = 0; k < size; ++k)
      if (solution[k] > 0.001) spread[bone].push_back({k, solution[k]});
  });

  std::vector<std::vector<BoneShare>> shares(size);
  for (int bone = 0; bone < nbBones; ++bone)
    for (const auto& [vertex, weight] : spread[bone]) shares[vertex].push_back({bone, weight});
  for (int k = 0; k < size; ++k) {
    double sum = 0;
    for (const BoneShare& share : shares[k]) sum += share.share;
    // No bone reached this vertex; it keeps the weights it had.
    if (sum == 0) {
      VRKHVMOutput::GetOut() << " Sommet " << k << " sans Poid apres diffusion...\n";
      continue;
    }
    // Of the shares 1.2, 0.7 and 0.1 the last is at most 0.2 and goes; SetWeights turns the others
    // into 0.632 and 0.368.
    std::erase_if(shares[k], [&](const BoneShare& share) { return share.share <= 0.1 * sum; });
    vertices[k].SetWeights(shares[k]);
  }
}
