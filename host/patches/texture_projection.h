#pragma once

#include <array>
#include <optional>
#include <vector>

#include "../mesh/mesh.h"

// Texture coordinates (s, t) of a surface's vertices.
class VRKPolySurfaceVertexTextureChart {
 public:
  explicit VRKPolySurfaceVertexTextureChart(VRKPolyPtr<VRKIPolySurface> surface = {})
      : m_Surface(std::move(surface)) {}

  const VRKIPolySurface* GetSurface() const { return m_Surface.get(); }  // may be null
  HRESULT GetXYZCoord(int vertex, VRKMathPoint& position) const {        // E_FAIL for an unknown vertex
    if (!m_Surface || !m_Surface->IsValidVertex(vertex)) return E_FAIL;
    position = m_Surface->GetVertexPosition(vertex);
    return S_OK;
  }
  void SetTextureCoord(int vertex, double s, double t) {
    if (!m_Surface || !m_Surface->IsValidVertex(vertex)) return;
    m_Coordinates.resize(static_cast<std::size_t>(m_Surface->GetNbVertices()) + 1);
    m_Coordinates[vertex] = {s, t};
  }
  std::optional<std::array<double, 2>> GetTextureCoord(int vertex) const {
    return vertex > 0 && vertex < static_cast<int>(m_Coordinates.size()) ? m_Coordinates[vertex]
                                                                         : std::nullopt;
  }

 private:
  VRKPolyPtr<VRKIPolySurface> m_Surface;
  std::vector<std::optional<std::array<double, 2>>> m_Coordinates;  // by vertex
};

// Lays the vertices of a chart's surface on a form. The derived class names the form and maps one vertex.
class VRK_EXPORT VRKPolySurfaceVertexTextureProjection {
 public:
  virtual ~VRKPolySurfaceVertexTextureProjection() = default;
  // E_POINTER without a chart; else the first failure of a vertex, or S_OK.
  virtual HRESULT ProjectSurface() {
    if (!m_Chart) return E_POINTER;
    if (!m_Initialized)
      if (const HRESULT status = Initialize(); status < 0) return status;
    m_Initialized = false;  // before the next run the surface may be edited
    if (!m_Chart->GetSurface()) return E_FAIL;
    for (const int vertex : m_Chart->GetSurface()->GetVertexIterator()) {
      double s = 0, t = 0;
      if (const HRESULT status = ProjectSurfaceVertex(vertex, &s, &t, nullptr, nullptr); status < 0)
        return status;
      m_Chart->SetTextureCoord(vertex, s, t);
    }
    return S_OK;
  }
  virtual void SetChart(VRKPolySurfaceVertexTextureChart* chart) {  // borrowed
    m_Chart = chart;
    m_Initialized = false;  // another surface has another form
  }

 protected:
  virtual HRESULT ProjectSurfaceVertex(int vertex, double* s, double* t, VRKMathVector* ds,
                                       VRKMathVector* dt) const = 0;
  virtual HRESULT Initialize() = 0;  // sets m_Initialized

  VRKPolySurfaceVertexTextureChart* m_Chart = nullptr;
  bool m_Initialized = false;
};
