#pragma once

#include "blocks/drop_path.h"

// One drop of water. Paths are empty before the run; that of a drop that failed is not to be used.
struct PointPathRequest_t {
  int Triangle;
  VRKMathPoint Point;
  std::vector<PathElem> Path{};
  HRESULT Status = S_OK;
};
struct VertexPathRequest_t {
  int Vertex;
  std::vector<PathElem> Path{};
  HRESULT Status = S_OK;
};

// Lets many drops run down at once, and along the border to the lowest place there. After an interruption
// there are no more reports, but all drops run.
class FastPathOpe {
 public:
  FastPathOpe(const VRKPolyDropPathOnTerrainOperatorImpl& drop, const OperatorRun& run)
      : m_Drop(drop), m_Run(run) {}

  // Fails when a drop has failed. The batch is one of several equal ones, counted from 0, in the progress
  // display.
  HRESULT RunFromPoints(std::vector<PointPathRequest_t>& requests, int nbBatches, int batch) const {
    return RunAll(requests, nbBatches, batch, [&](PointPathRequest_t& request) {
      return m_Drop.Run(request.Point, request.Triangle, VRKPolyDropPathOnTerrainOperator::kDescending,
                        request.Path, kAlongBorder);
    });
  }
  HRESULT RunFromVertices(std::vector<VertexPathRequest_t>& requests, int nbBatches, int batch) const {
    return RunAll(requests, nbBatches, batch, [&](VertexPathRequest_t& request) {
      return m_Drop.Run(request.Vertex, VRKPolyDropPathOnTerrainOperator::kDescending, request.Path,
                        kAlongBorder);
    });
  }

 private:
  template <class Request, class Body>
  HRESULT RunAll(std::vector<Request>& requests, double nbBatches, int batch, Body&& drop) const {
    std::atomic<HRESULT> status{S_OK};
    std::atomic<unsigned> nbDone{0};
    const auto run = [&](Request& request) {
      request.Status = drop(request);
      if (request.Status < 0) {
        status = E_FAIL;
        m_Run.ReportError(kRun);
      }
      if (!m_Run.IsInterrupted())
        m_Run.Progress((batch + nbDone++ / static_cast<double>(requests.size())) / nbBatches);
    };
    TimedParallelForEach(requests, run, "FastPathOpe");
    return status;
  }

  static constexpr VRKPolyDropPathOnTerrainOperatorImpl::BorderRule kAlongBorder{true, true};
  const VRKPolyDropPathOnTerrainOperatorImpl& m_Drop;
  const OperatorRun& m_Run;
};
