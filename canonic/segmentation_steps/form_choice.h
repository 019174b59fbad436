#pragma once

#include "kernels/form_measure.h"
#include "recognition/initial_circle.h"
#include "segments/patch_shape.h"

// Chooses between the forms that fit a set of triangles. Within the tolerances a narrow strip lies on many.

// A torus without a hole bends as any patch does: it counts where many points lie on it exactly.
bool IsBendSure(const TorusValues& torus, const PatchShape& shape);

// The closest cone, or torus, found from several axes; none without a sound one. The circles may lie round
// the torus' axis or round its tube.
std::optional<CanonicForm> FitClosestCone(const PatchShape& shape);
std::optional<CanonicForm> FitClosestTorus(const PatchShape& shape, std::span<const InitialCircle> circles);

// The two edges of a chamfer lie on a ball and on a thin ring as well as on its cone: the closest cone,
// unless the ball or ring is over five times as near.
std::optional<CanonicForm> FindChamfer(const PatchShape& shape, const CanonicForm& round);

// Keeps a form that fits, unless another kind is clearly nearer: a cone than a cylinder, a sphere or torus
// than any; and unless the judge of forms finds a plane as near. Tori start from the circles too.
CanonicForm SettleForm(const SegmentationRun& run, const PatchShape& shape, const CanonicForm& form,
                       std::span<const InitialCircle> circles, bool mayBeTorus = true);
