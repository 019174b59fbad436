#pragma once

#include "fillet_sections/vertex_sections.h"

// Grows a fillet from a seed triangle in waves. Each triangle of a wave is decided by plane sections at its
// corners, which cross only what is found so far and the triangles round the corner.
class FilletGrowth {
 public:
  FilletGrowth(const VRKIPolyMesh& mesh, bool keepsPoints);
  void Run(int seed);

  // Of the sections at the seed.
  struct Radii {
    double mean = -1, smallest = -1, largest = -1;
  };
  const Radii& GetRadii() const { return m_Radii; }
  // Whether there are triangles, and some section turns so far that its radius means something: on a nearly
  // flat face any does.
  bool IsFillet() const;
  double GetMeanFitError() const { return m_MeanFitError; }
  // Without their points unless these are kept.
  std::span<const SectionOnVertex> GetSections() const { return m_Sections; }
  VRKRawCollint GetTriangles() const;  // increasing

 private:
  enum class TriangleState : char { Unknown, InFront, Accepted, Rejected, Waiting };
  enum class VertexState : char { Unknown, HasSection, Rejected, Waiting1, Waiting2, Waiting3 };

  double GetTurnRound(const SectionOnVertex& section, const VRKRawCollint& triangles) const;
  bool TakeStraightRound(int seed);
  int ChooseSeed(int seed);
  std::vector<SectionOnVertex> MeasureSections(int triangle, bool takesDoubtful = false);
  void Process(int triangle);
  bool IsFlat(int triangle) const;
  bool HasToWait(int triangle, int corner);
  SectionOnVertex FindSection(int triangle, int vertex, bool takesDoubtful = false);
  std::vector<int> FindNearTriangles(int triangle, int vertex);
  template <class IsAllowed>
  bool TakeSection(int triangle, int vertex, IsAllowed&& isAllowed);
  bool TakeSectionBeside(int triangle, int vertex);
  bool Borrow(int triangle, int vertex);
  SectionOnVertex MoveAlong(SectionOnVertex section, int vertex) const;
  const SectionOnVertex* FindCommon(int triangle, std::span<const SectionOnVertex> sections) const;
  void CorrectSeed(int seed);
  void Record(SectionOnVertex section, int cutAt);
  bool IsNear(const SectionOnVertex& section, double share) const;  // to the radius at the seed
  bool IsExpected(const SectionOnVertex& section) const;
  double GetLargestRadiusOfFewPoints(int vertex) const;
  bool EndSeedWave();
  std::vector<int> FindNextFront();
  bool IsRight(const SectionOnVertex* section) const;
  double GetBend(int triangle) const;
  bool UseToCompute(int triangle, int neighbour);
  double UseToWait(int vertex, int next, int last) const;

  const SectionOnVertex* GetSection(int vertex) const {
    return m_SectionOfVertex[vertex] > 0 ? &m_Sections[m_SectionOfVertex[vertex] - 1] : nullptr;
  }
  bool IsSmooth(int triangle, int neighbour) const;

  const VRKIPolyMesh& m_Mesh;
  bool m_KeepsPoints;
  VertexSections m_Intersector;
  std::vector<char> m_IsCrossed;         // by triangle: sections may pass it
  std::vector<VRKMathVector> m_Normals;  // of the triangles
  std::vector<TriangleState> m_Triangles;
  std::vector<VertexState> m_Vertices;
  std::vector<int> m_SectionOfVertex;  // from 1; 0 = none
  std::vector<SectionOnVertex> m_Sections;
  std::vector<int> m_CutAt;     // by section: the vertex at which it was cut
  std::vector<int> m_Accepted;  // in this wave
  std::vector<int> m_Pending;   // tried again when no wave is left
  bool m_IsSecondRound = false;
  Radii m_Radii;
  double m_RadiusBand;  // largest difference of a section from the mean, as a share of it
  double m_MeanFitError = 0;
  double m_Turn = 0;  // largest angle of a section that shows a circle
};
