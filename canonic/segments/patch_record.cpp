/*
 * Translates between patches and the records in which forms are exchanged. Going in, a fillet
 * takes its radius and spine from the record, while any other record is read as a form for which
 * the segment manager picks the kind of patch. Going out, a form other than a fillet's is first
 * reduced to its true form, and what the form can't express, such as the seed, is added
 * afterwards.
 */
#include "segments/patch_record.h"

namespace {

void ReadSpine(const VRKPolyGeometricForm& record, VRKPolyFilletPatch& fillet) {
  VRKRawColldouble centres, axes;
  bool isClosed = false;
  record.GetFilletSpineParameters(centres, axes, isClosed);
  // Both lists are flat, with three coordinates per section, and the shorter one decides: with 9
  // and 7 numbers there are 7 / 3 = 2 sections, and the incomplete third is dropped.
  std::vector<SectionOnVertex> sections(static_cast<std::size_t>(std::min(centres.Size(), axes.Size()) / 3));
  for (int i = 0; i < static_cast<int>(sections.size()); ++i) {
    sections[i]._Radius = fillet._Radius;
    // The lists count from 1, so section 1 takes the numbers 4, 5 and 6.
    sections[i]._Center = {centres[3 * i + 1], centres[3 * i + 2], centres[3 * i + 3]};
    sections[i]._Axis = {axes[3 * i + 1], axes[3 * i + 2], axes[3 * i + 3]};
  }
  fillet.SetSections(isClosed, std::move(sections));
}

void WriteBand(const VRKPolyBandPatch& band, VRKPolyGeometricForm& record) {
  const VRKPolyCircleChain *first = band.GetFirstCircle(), *second = band.GetSecondCircle();
  // The band goes in only with both of its circles, the second before the first; the seed is
  // written either way.
  if (first && second)
    record.SetBand(second->_Centre, first->_Centre, second->_Axis, first->_Axis, second->_Radius,
                   first->_Radius);
  record.SetSeed(band._SeedId);
}

}  // namespace

VRKPolyGeometric2DPatch& AddPatchOfRecord(VRKPolySegmentManager& segments,
                                          const VRKPolyGeometricForm& record) {
  if (record.IsFillet()) {
    VRKPolyFilletPatch& fillet = segments.AddFilletPatch();
    // The radius must be set before the spine is read, since ReadSpine copies it into every
    // section.
    record.GetFilletParameters(fillet._Radius);
    ReadSpine(record, fillet);
    return fillet;
  }
  VRKPolyGeometric2DPatch& patch = segments.AddPatchOfForm(ReadRecord(record));
  if (auto* planar = As<VRKPolyPlanarPatch>(patch)) planar->_SeedId = record.GetSeed();
  return patch;
}

VRKPolyGeometricForm GetFormOfPatch(const VRKPolyGeometric2DPatch& patch, double exact) {
  if (const auto* fillet = As<VRKPolyFilletPatch>(patch))
    return MakeFilletRecord(fillet->_Radius, fillet->_Sections, fillet->_Closed);
  const CanonicForm form = GetTrueForm(patch._Form, {exact});
  const auto* torus = std::get_if<TorusValues>(&form);
  // A torus still without a hole here gives an empty record, to which the seed, the free-surface
  // mark and the circles may still be added.
  VRKPolyGeometricForm record = torus && !torus->HasHole() ? VRKPolyGeometricForm() : MakeRecord(form);
  if (const auto* planar = As<VRKPolyPlanarPatch>(patch)) record.SetSeed(planar->_SeedId);
  if (patch.IsFreeSurf()) record.SetFreeSurf();
  if (const auto* band = As<VRKPolyStrategyBandPatch>(patch)) WriteBand(*band, record);
  return record;
}

VRKPolyGeometricForm GetRefinedFormOfPatch(const VRKPolyGeometric2DPatch& patch, const MeshLengths& lengths) {
  if (!patch.IsCurved()) return GetFormOfPatch(patch, 0);
  // For a curved patch the record comes from the form alone; no seed or circles are written.
  return MakeRecord(GetTrueForm(patch._Form, {.leastTaper = lengths.Get(0.01)}));
}
