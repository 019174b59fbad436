#pragma once

#include <map>
#include <vector>

#include "VRKPolyDropPathOnTerrainOperator.h"

// What a watershed segmentation finds on a terrain: the basins, the frontiers between them and the heights.
// Numbers are those of the segmented terrain (VRKPolyWatershedSegmentationOperator::GetMesh); a basin is
// known by its bottom vertex. A plain value: copies are independent.
struct VRK_EXPORT VRKPolyWatershedSegmentationData_t {
  // A chain of mesh edges between two basins; it ends where a third one begins.
  struct Frontier_t {
    std::vector<std::pair<int, int>> m_ChainEdges;  // each as it runs in its triangle of the first basin
    int m_Start = -1, m_End = -1;                   // vertices; −1 when the chain is closed
    int m_Saddle = -1;                              // the vertex over which water passes first
    std::array<int, 2> m_Basins{-1, -1};      // on its two sides after the segmentation, the smaller first
    std::array<int, 2> m_BasinCells{-1, -1};  // the cells that hold these now: changed by merging
  };
  struct Cell_t {
    int m_Id = 0;                       // the bottom vertex
    int m_Kind = 4;                     // 2 the bottom lies inside the terrain, 6 on its border, 4 not known
    int m_SaddleVertex = 0;             // of the lowest frontier
    std::vector<int> m_Frontiers;       // places in the record's list
    std::vector<int> m_Triangles;       // increasing
    double m_Depth = 0;                 // from the bottom to the lowest saddle; 0 for a bottom on the border
    double m_Area3D = 0, m_Area2D = 0;  // in space and in plan
    double m_FrontierLength3D = 0, m_FrontierLength2D = 0;  // likewise
    std::vector<VRKMathPoint> m_LongestPath;                // empty after a segmentation
  };
  // The way of the water from a saddle.
  struct PathFromSaddle {
    std::vector<VRKPolyDropPathOnTerrainOperator::PathPoint_t> m_Points;  // left empty by the segmentation
    std::vector<VRKPolyDropPathOnTerrainOperator::PathElem_t> m_Elements;
    double m_Drop = 0;  // height of its start above its end
    int m_Saddle = 0;
    int m_Minimum = -1;  // where it ends; −1 when that is no minimum
  };

  std::map<int, std::vector<int>> m_SubTriangles;  // a triangle of the terrain that is gone → its parts
  std::map<int, Cell_t> m_Cells;                   // by id
  std::vector<Frontier_t> m_Frontiers;
  std::vector<int> m_TriangleBasins;     // by triangle: the id of its cell, 0 = none
  std::vector<double> m_TerrainHeights;  // by vertex
  std::vector<double> m_TiltedHeights;   // by vertex, on the terrain whose flat areas were tilted

  // Entry of a list of heights; throws std::out_of_range for a vertex without one (NaN).
  static double GetHeight(const std::vector<double>& heights, int vertex);
  // Water passes first over the vertex with the smallest of these: its height, from the list given or (null)
  // the mesh; the tilted height, for a level lake spills where its water runs; x; y.
  std::array<double, 4> GetSpillOrder(int vertex, const VRKIPolyMesh& mesh,
                                      const std::vector<double>* heights) const;
  // How high a saddle stands above a basin's bottom, by the same heights.
  double GetDepth(int bottom, int saddle, const VRKIPolyMesh& mesh, const std::vector<double>* heights) const;
  // Finds the saddle of each frontier at the heights of the mesh, and with them all that FillBasinInfos does.
  void ChooseSaddles(const VRKIPolyMesh& mesh);
  // Computes saddle, depth, areas and lengths of a cell, from the heights given or (null) those of the mesh.
  void FillBasinInfos(Cell_t& cell, const VRKIPolyMesh& mesh, const std::vector<double>* heights) const;
  void FillBasinInfos(const VRKIPolyMesh& mesh, const std::vector<double>* heights);  // of all cells
  void SortFrontiers(Cell_t& cell) const;  // by start, end, saddle and basins
};
