#pragma once

#include "growth/expansion_run.h"

// Patches on a part that grew from different first triangles round the seed.
class Attempts {
 public:
  explicit Attempts(ExpansionRun& run) : m_Run(run) {}

  // The first triangles may show no form. Then others round the seed are tried, if wanted.
  void GrowFrom(const VRKRawCollint& start, bool triesOthers);
  void Grow(const FormRegion& recognised);

  // Large, or exact: then the form is no chance. But three rings of corners already lie on several tori.
  bool IsLastLarge() const;
  bool HasExact() const;
  // What was refused fits the face exactly: so the face has another form, such as a plane or a sphere, which
  // also lies on tori.
  bool IsHopeless() const;

  std::optional<FormRegion> GetBest();
  // All that had the form at least nearly, whether it was an answer or not; the largest first. None on noisy
  // parts.
  std::vector<FormRegion> GetAll() const;

 private:
  // The triangles that showed the form.
  struct Evidence {
    int nbTriangles = 0;
    double distance = 0;  // of their corners from the form, the largest
    double error = 0;     // that beside their extent
  };
  struct Attempt {
    FormRegion patch;
    Evidence evidence;
  };

  Evidence GetEvidence(const FormRegion& region) const;
  void Note(const FormRegion& region);
  void DropInexact();
  double GetNoise() const;
  const FormRegion& GetLargest() const;
  std::optional<FormRegion> GetMostExact(double noise);

  ExpansionRun& m_Run;
  std::vector<Attempt> m_Attempts;
  std::vector<FormRegion> m_All;
  int m_SizeOfLast = 0, m_NbGrownInVain = 0;  // triangles
};
