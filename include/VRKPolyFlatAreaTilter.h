#pragma once

#include <memory>

#include "../host/mesh/mesh.h"
#include "VRKIPolyOperatorObserver.h"

// Water cannot be traced across a horizontal triangle. The tilter lifts the inner vertices of every flat
// region of a terrain into a dome above its rim, each to the mean height of its neighbours plus a small rise.
// A flat triangle between rim vertices is split at its centroid first. Of triangles that are listed twice,
// between which no water finds its way, the first stays; stray ones that lie over their neighbours go.
//
// Works in place on the caller's mesh: vertices and triangles are added, and heights are no longer those of
// the land. By the default tolerance a lake of 10 cells across rises by 2 in its middle, one of 100 cells by
// 230. Keep a copy for everything but the ways of water.
class VRK_EXPORT VRKPolyFlatAreaTilter {
 public:
  // A tolerance for the size of a terrain's triangles and slopes: the default one, or less where they are
  // small, as on smooth ground with a point every metre, in a height model whose x and y are degrees, or
  // where another operator has cut the mesh.
  static VRKTolerance SuggestTolerance(const VRKIPolyMesh& terrain);

  static std::unique_ptr<VRKPolyFlatAreaTilter> CreateInstance(VRKIPolyMesh& mesh,
                                                               const VRKTolerance& tolerance);
  virtual ~VRKPolyFlatAreaTilter() = default;

  // Fails on a terrain that is too small for the resolution, and prints one that serves. The mesh is then as
  // it was, as after an interruption (0) or an error that the observer throws.
  virtual HRESULT Run() = 0;
  virtual void SetObserver(VRKIPolyOperatorObserver* observer) = 0;
  virtual bool HasResults() const = 0;  // a run has left no flat triangle
};
