#pragma once

#include "VRKPolyFlatAreaTilter.h"
#include "blocks/operator_run.h"

class VRKPolyFlatAreaTilterImpl final : public VRKPolyFlatAreaTilter {
 public:
  // A triangle that was replaced by three round a new vertex at its centroid.
  struct SplitTriangle_t {
    int m_Triangle;
    std::array<int, 3> m_Vertices;
    int m_NewVertex;
  };

  VRKPolyFlatAreaTilterImpl(VRKIPolyMesh& mesh, const VRKTolerance& tolerance)
      : m_Mesh(mesh),
        m_Tolerance(tolerance),
        m_Run("VRKPolyFlatAreaTilterImpl"),
        m_Rise(100 * tolerance.GetResolution()) {}

  HRESULT Run() override;
  HRESULT RunImpl();  // without announcing
  void SetObserver(VRKIPolyOperatorObserver* observer) override { m_Run.SetObserver(observer); }
  bool HasResults() const override { return m_Run.IsComputed(); }
  const std::vector<SplitTriangle_t>& GetSplitTriangles() const { return m_SplitTriangles; }

 private:
  std::vector<int> CollectFlatTriangles();
  HRESULT TiltOnce(std::vector<int> flatTriangles);
  std::vector<bool> FindRimVertices(const std::vector<int>& flatTriangles) const;
  void SplitRimTriangles(const std::vector<bool>& isRim, std::vector<int>& flatTriangles);
  std::array<int, 3> SplitTriangleAtCentroid(int triangle);
  HRESULT SolveHeights(const std::vector<int>& innerVertices, const std::vector<int>& unknownOf);

  VRKIPolyMesh& m_Mesh;
  const VRKTolerance& m_Tolerance;
  OperatorRun m_Run;
  double m_Rise;  // of an inner vertex above the mean of its neighbours; ten times more after every pass
  std::vector<SplitTriangle_t> m_SplitTriangles;
};
