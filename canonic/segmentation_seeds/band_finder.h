#pragma once

#include "segmentation_seeds/straight_runs.h"
#include "segments/patch_finder.h"

// A strip of seed planes between two rows of vertices, while it grows. Each row lies on a circle.
struct GrowingBand {
  explicit GrowingBand(const VRKPolyCanonicOperData& data) : first(&data), second(&data) {}

  VRKPolyCircleChain first, second;
  VRKRawCollint seeds;        // in the order in which they joined
  bool isRevolution = false;  // both circles were fitted round one axis
};

// Finds strips of seed planes with three or four corners that two circles bound: a row of a surface of
// revolution, of a fillet or of a torus. The longest strip from a seed becomes a raw band, into which its
// seeds are merged. Four ways to grow strips differ in what they ask of the circles:
//   one circle: the first circle lies round the axis of the second, as on cylinders and cones;
//   two circles: each is fitted for itself, as on fillets and tori;
//   uniform: edges along each circle have one length;
//   revolution: triangles only; the common axis comes from their normals.
// Take one finder for each way.
class VRKPolyBandFinder : public VRKPolyPatchFinder {
 public:
  using VRKPolyPatchFinder::VRKPolyPatchFinder;

  // A band of fewer than `smallest` seeds is let go, and the answer is true. Numbers that are no seed plane
  // with three or four corners do nothing.
  bool FindBands1Circle(int seed, int smallest);
  bool FindBands2Circles(int seed, int smallest);
  bool FindBandsUniform(int seed, int smallest);
  bool FindBandsRevol(int seed, int smallest);

  // For the ways of growing. A seed belongs to one band at a time, but the one from which all start.
  bool IsSeedAvailable(int seed) const { return !m_IsTaken.Contains(seed); }
  void AddSeedToBand(int seed, GrowingBand& band);
  void KeepBand(GrowingBand&& band) { m_Kept.push_back(std::move(band)); }
  void DropBand(const GrowingBand& band);  // its seeds are free again
  // A long band that ran along this side of a seed has failed: from here it would only grow and fail again.
  bool IsHopeless(int from, int to) const { return m_FailedSides.Find({from, to}) != nullptr; }
  StraightRuns& GetStraightRuns() { return m_StraightRuns; }

 private:
  // Of numbers; taken away again at the cost of those that were set.
  class Marks {
   public:
    bool Contains(int number) const { return number < static_cast<int>(m_Has.size()) && m_Has[number]; }
    void Add(int number) {
      if (number >= static_cast<int>(m_Has.size())) m_Has.resize(2 * static_cast<std::size_t>(number));
      m_Has[number] = true;
    }
    void Remove(int number) { m_Has[number] = false; }

   private:
    std::vector<char> m_Has;
  };

  template <class Strategy>
  bool FindBands(int seed, int smallest);
  bool TransferLargestBand(int startSeed, int smallest);

  Marks m_IsTaken;
  std::vector<GrowingBand> m_Kept;  // from the present seed
  VRKHTable_K_D<std::array<int, 2>, char> m_FailedSides;
  StraightRuns m_StraightRuns{*m_Data.GetSurface(), m_Tolerances._AlignExact};
};
