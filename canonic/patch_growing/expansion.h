#pragma once

#include "growth/expansion_settings.h"
#include "growth_of_rounds/fillet_region.h"

// Grows one patch from a triangle: recognises the requested form round the triangle and spreads it over the
// mesh as long as it fits. None when the form is not found, or there is no such triangle.
//
//   if (const auto patch = ExpandPatch(surface, VRKPolyGeometricForm::Cylinder, seed, {})) use(patch->form);
//
// Limits follow the size of the mesh. Planes are found by the plane finder, not here.

// The type is one of VRKPolyGeometricForm: cylinder, cone, sphere or torus.
std::optional<Expansion> ExpandPatch(const VRKIPolySurface& surface, int type, int seed,
                                     const ExpansionSettings& settings);
std::optional<FilletRegion> ExpandFillet(const VRKIPolySurface& surface, int seed,
                                         const ExpansionSettings& settings);
