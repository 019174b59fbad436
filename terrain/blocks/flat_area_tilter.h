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
    std::array<int, 3> m_NewTriangles;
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
  // What RemoveExtraTriangles has given.
  const std::vector<std::pair<int, int>>& GetExtraTriangles() const { return m_ExtraTriangles; }
  // Lets the lifted vertices down again, on the mesh or on a copy with the same vertices; those added come to
  // lie in the triangles that they split.
  void RestoreHeights(VRKIPolyMesh& mesh) const;
  // The latter alone, after the corners of those triangles have moved.
  void PlaceAddedVertices(VRKIPolyMesh& mesh) const;

 private:
  // The vertices to lift, one connected level area after the other.
  struct Lakes {
    std::vector<int> vertices;
    std::vector<std::size_t> starts{0};  // of each area in the list, and the end
    std::vector<int> placeOf;            // in the list, by vertex; negative for fixed ones
  };

  void StartAfresh(VRKIPolyMesh& former);  // takes the former terrain back
  bool CollectFlatTriangles(std::vector<int>& flatTriangles) const;
  bool HidesRelief() const;
  HRESULT RefuseResolution() const;
  HRESULT TiltOnce(std::vector<int> flatTriangles);
  std::vector<bool> FindRimVertices(const std::vector<int>& flatTriangles) const;
  void SplitRimTriangles(const std::vector<bool>& isRim, std::vector<int>& flatTriangles);
  std::array<int, 3> SplitTriangleAtCentroid(int triangle);
  Lakes FindLakes(const std::vector<int>& flatTriangles, const std::vector<bool>& isRim) const;
  void RaiseAboveRounding(const Lakes& lakes);
  bool SolveHeights(const Lakes& lakes, int lake, std::vector<double>& heights) const;

  VRKIPolyMesh& m_Mesh;
  VRKTolerance m_Tolerance;
  OperatorRun m_Run;
  double m_Rise;  // of an inner vertex above the mean of its neighbours; ten times more after every pass
  std::vector<std::pair<int, int>> m_ExtraTriangles;
  std::vector<SplitTriangle_t> m_SplitTriangles;
  std::vector<std::pair<int, double>> m_FormerHeights;  // vertex and height before each lift
};
