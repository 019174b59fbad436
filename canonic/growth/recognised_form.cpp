/*
 * Copies the given triangles into a mesh of their own, runs the recogniser on that copy and
 * returns what it found as a CanonicForm. Both entry points hand Recognize a callback that sets
 * the switches and starts the run, while the copy and the settings common to both stay in one
 * place. A failed copy or a status other than 0 gives no form.
 */
#include "growth/recognised_form.h"

#include "mesh/mesh_copy.h"
#include "recognition/found_form.h"

namespace {

using Form = VRKPolyGeometricForm;
using Recogniser = VRKPolyCanonicRecognizePolyFace;

// The switches of RecognizeForm count the same kinds from 0, one lower: a cylinder is 2 here and
// switch 1 there. So RecognizeForm needs a run whose type is one of these four.
int GetForcedKind(int type) {  // as ForceDetection counts
  switch (type) {
    case Form::Cylinder:
      return 2;
    case Form::Cone:
      return 3;
    case Form::Sphere:
      return 4;
    case Form::Torus:
      return 5;
    default:
      return 0;
  }
}

int RunWithConstraints(const ExpansionRun& run, const std::optional<VRKMathPoint>& apex,
                       Recogniser& recogniser) {
  const double tolerance = run._DigitTol;
  // The run is const and keeps its own axis; only this copy is handed over to be changed.
  VRKMathVector axis = run._FixedAxis;  // comes back changed
  const double radius1 = run._FixedRadius1, radius2 = run._FixedRadius2;
  switch (run._Type) {
    case Form::Cylinder:
      return recogniser.Run_FixedConstraintsForCylinder(tolerance, axis, radius1, nullptr);
    case Form::Sphere:
      return recogniser.Run_FixedConstraintsForSphere(tolerance, radius1, nullptr);
    case Form::Torus:
      return recogniser.Run_FixedConstraintsForTorus(tolerance, axis, radius1, radius2, nullptr);
    default:
      // A zero axis means that none is imposed: the run is then free, and the radii and the apex
      // are not used either.
      return axis == VRKMathVector{} ? recogniser.Run()
                                     : recogniser.Run_FixedConstraintsForCone(
                                           tolerance, axis, radius1, radius2, apex ? &*apex : nullptr);
  }
}

// The function starts the recogniser and gives its status.
template <class Start>
std::optional<CanonicForm> Recognize(const ExpansionRun& run, const VRKRawCollint& triangles, Start&& start) {
  const auto face = VRKPolyMeshCopyOper().Run(run._Mesh, triangles);
  if (!face) return std::nullopt;
  Recogniser recogniser(*face);
  recogniser.SetFiltreAlignPts(true);
  if (run.IsOfScan()) recogniser.SetTolOnVertices(run._DigitTol);
  // The form is read only after status 0.
  return start(recogniser) == 0 ? std::optional(GetFoundForm(recogniser)) : std::nullopt;
}

}  // namespace

// With fillets the recogniser would cut sections across every region that shows nothing: most of a click's
// time, for no face that another first region does not show.
std::optional<CanonicForm> RecognizeForm(const ExpansionRun& run, const VRKRawCollint& triangles) {
  return Recognize(run, triangles, [&](Recogniser& recogniser) {
    Recogniser::Switches onlyRequested{};
    onlyRequested[static_cast<std::size_t>(GetForcedKind(run._Type)) - 1] = true;
    recogniser.SetDetectOption(onlyRequested);
    return recogniser.Run();
  });
}

std::optional<CanonicForm> RecognizeForced(const ExpansionRun& run, const VRKRawCollint& triangles,
                                           const ForcedRecognition& options) {
  return Recognize(run, triangles, [&](Recogniser& recogniser) {
    // The kind comes from the options, but RunWithConstraints chooses by the type of the run. With
    // keepsConstraints the two must agree, or one kind would be forced and another constrained.
    recogniser.ForceDetection(GetForcedKind(options.type));
    if (!options.usesBorders) recogniser.SetDisableInitSolut();
    if (!options.tube.points.empty())
      recogniser.ImposedPlaneMeshIntersector(options.tube.points, options.tube.radius);
    return options.keepsConstraints && run.HasConstraint() ? RunWithConstraints(run, options.apex, recogniser)
                                                           : recogniser.Run();
  });
}
