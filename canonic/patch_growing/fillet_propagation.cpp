/*
 * Grows a fillet over a mesh from the run's seed triangle. A first piece round the seed,
 * recognised as a fillet, fixes the radius and the side of the ball. FilletWalk then recognises
 * pieces across the region's border and takes those that agree with the first. What it left out is
 * tried again together with the whole region, which is then closed, cut down to the seed's part
 * and filled. The stages share run._Region, which must be empty at the start.
 */
#include "patch_growing/fillet_propagation.h"

#include "VRKPolyCanonicRecognizePolyFace.h"
#include "fillet_sections/median.h"
#include "fillet_sections/radius_filter.h"
#include "kernels/folded_angle.h"
#include "mesh/mesh_copy.h"

namespace {

using Recogniser = VRKPolyCanonicRecognizePolyFace;

constexpr int kLargestPiece = 200;  // triangles

// What the recogniser finds on some triangles.
struct Piece {
  NumberSet triangles;     // those of the fillet
  VRKRawCollint rejected;  // the others
  double radius = 0;
  std::vector<SectionOnVertex> sections;
  VRKMathVector axis;      // of the fillet at the triangle asked for
  bool isOutside = false;  // the ball lies on the side to which the normals point
};

// The recogniser works on a copy of the triangles, so the reference goes in and the rejected ones
// come back as places counted from 1, and section vertices are translated back. Gives nothing when
// the copy fails, the reference is not in the list, or no fillet with sections is found. The
// reference may still be among the rejected.
std::optional<Piece> RecognizePiece(ExpansionRun& run, const VRKRawCollint& triangles, int reference) {
  const NumberSet all(triangles);
  VRKPolyMeshCopyOper copier;
  const auto face = copier.Run(run._Mesh, triangles);
  if (!face || !all.Contains(reference)) return std::nullopt;
  Recogniser recogniser(*face);
  recogniser.SetFiltreAlignPts(true);
  Recogniser::Switches onlyFillets{};
  onlyFillets[Recogniser::Fillet] = true;
  recogniser.SetDetectOption(onlyFillets);
  recogniser.SetFilletVersion(false, true);
  recogniser.SetRefTriangle(all.GetPlace(reference));
  VRKPolyGeometricForm form;
  if (recogniser.Run() != 0) return std::nullopt;
  recogniser.GetType(form);
  if (!form.IsFillet()) return std::nullopt;

  Piece piece;
  VRKRawCollint rejected;
  recogniser.GetKOTriangles(rejected, piece.radius);
  const NumberSet isRejected(rejected);
  for (int i = 1; i <= triangles.Size(); ++i)
    if (isRejected.Contains(i))
      piece.rejected.Append(triangles[i]);
    else
      piece.triangles.Add(triangles[i]);
  bool isClosed = false;
  recogniser.GetParameters(piece.sections, isClosed);
  const VRKMathPoint centre = VRKFacetCentroid(run._Mesh.GetTrianglePositions(reference));
  // The section nearest to the reference gives the axis and the side, since both can change along
  // a blend.
  const SectionOnVertex* nearest = nullptr;
  for (SectionOnVertex& section : piece.sections) {
    section._Vertex = copier.GetOldVertex(section._Vertex);
    if (!nearest || section._Center.SquareDistanceTo(centre) < nearest->_Center.SquareDistanceTo(centre))
      nearest = &section;
  }
  if (!nearest) return std::nullopt;
  piece.radius = GetMedian(GetRadii(piece.sections));
  piece.axis = nearest->_Axis;
  piece.isOutside = Dot(nearest->_Center - centre, GetShape(run, reference).normal) > 0;
  return piece;
}

// The same with a second trial on what was rejected, when the triangle asked for is among it.
std::optional<Piece> RecognizeAround(ExpansionRun& run, const VRKRawCollint& triangles, int reference) {
  // A piece that leaves this function holds the reference. If the first fillet excludes it, the
  // rejected triangles are tried once more without the others.
  auto piece = RecognizePiece(run, triangles, reference);
  if (!piece || piece->triangles.Contains(reference)) return piece;
  if (reference == run._SeedTriangle) VRKHVMOutput::GetOut() << " On rentre dans RattrapeInitList1 \n";
  piece = RecognizePiece(run, KeepPieceOfSeed(run, piece->rejected, reference), reference);
  if (piece && !piece->triangles.Contains(reference)) return std::nullopt;
  return piece;
}

// Takes out the flat zones that are coarser than the rest of the list.
VRKRawCollint FilterFilletStart(ExpansionRun& run, VRKRawCollint triangles) {
  // Removing a zone uncovers a new border, so passes go on until one removes nothing; −1 makes the
  // first pass run.
  for (int before = -1; before != triangles.Size();) {
    before = triangles.Size();
    const NumberSet list(triangles);
    NumberSet removed;
    for (const int t : GetBorderTriangles(run, list)) {
      if (removed.Contains(t)) continue;
      const FlatRegion& flat = GetFlatRegion(run, t);
      const auto getLargest = [&](const VRKRawCollint& some) {
        double largest = 0;
        for (const int u : some) largest = std::max(largest, GetShape(run, u).area);
        return largest;
      };
      const VRKRawCollint others = Without(triangles, NumberSet(flat.triangles));
      // A zone goes as a whole if it has two borders or more, or if its largest triangle has over
      // twice the area of the largest outside it: 5 against 2 goes, 4 against 2 stays. With
      // nothing outside it, only the borders count.
      if (flat.nbBorders >= 2 || (others.Size() > 0 && getLargest(flat.triangles) > 2 * getLargest(others)))
        removed.Add(flat.triangles);
    }
    triangles = Without(triangles, removed);
  }
  return triangles;
}

// Triangles round one, by the first rule that finds more than a few; then without flat zones.
VRKRawCollint GrowPiece(ExpansionRun& run, int seed) {
  constexpr int kFew = 4;
  VRKRawCollint triangles = GrowBySimilarity(run, seed, LikeSeed::InSize, 15, kLargestPiece);
  if (triangles.Size() <= kFew) triangles = GrowBySimilarity(run, seed, LikeSeed::InArea, 15, kLargestPiece);
  if (triangles.Size() <= kFew) triangles = GrowRound(run, seed, kLargestPiece);
  // The filter comes last, with no further try after it, so the result can have fewer triangles
  // than kFew, even none.
  return FilterFilletStart(run, triangles);
}

// Whether the surface bends towards its normals at a triangle, as a hollow one does.
bool IsHollow(ExpansionRun& run, const VRKRawCollint& around, int triangle) {
  const auto getCentre = [&](int t) { return VRKFacetCentroid(run._Mesh.GetTrianglePositions(t)); };
  const VRKMathPoint centre = getCentre(triangle);
  const VRKMathVector normal = GetShape(run, triangle).normal;
  double height = 0;
  // Height of each centroid over the triangle's plane, weighted by area so that many small
  // triangles do not outweigh a large one. An empty list gives false.
  for (const int t : around) height += GetShape(run, t).area * Dot(getCentre(t) - centre, normal);
  return height > 0;
}

// Goes along the blend from piece to piece.
class FilletWalk {
 public:
  FilletWalk(ExpansionRun& run, Piece start) : m_Run(run), m_Start(std::move(start)) { Take(m_Start); }

  FilletRegion Run() {
    WalkAlongFront();
    ExtendFilletByLocalRegions();
    Close();
    KeepSeedComponent();
    FillSmallHoles(m_Run);
    // With a start radius of 10, a median of 11.9 is accepted, while 12 gives the first piece
    // back.
    const double radius = GetMedian(GetRadii(m_Sections));
    if (std::abs(radius - m_Start.radius) < m_Start.radius / 5)
      return {m_Run._Region.GetNumbers(), radius, m_Sections};
    VRKHVMOutput::GetOut() << " On a perdu le fillet lors de la propagation \n";
    return {m_Start.triangles.GetNumbers(), m_Start.radius, m_Start.sections};
  }

 private:
  void WalkAlongFront() {
    constexpr int kMostPieces = 100;
    NumberSet tried;
    int nbPieces = 0;
    // A pass keeps the border it found at its start, while the pieces it takes change the region.
    // IsBeyond therefore asks the current region each time, and the next pass sees the new border.
    for (bool hasGrown = true; hasGrown && nbPieces < kMostPieces;) {
      hasGrown = false;
      const double area = AddUp(m_Run, m_Run._Region.GetNumbers()).area;
      for (const int from : GetBorderTriangles(m_Run, m_Run._Region))
        for (const int t : m_Run._Mesh.GetTriangleNeighbors(from)) {
          // The order counts: tried marks a triangle before GoesOn judges it, so one refused from
          // this side is not asked again from another neighbour.
          if (nbPieces >= kMostPieces || !IsBeyond(t) || !tried.Add(t) || !GoesOn(from, t, area)) continue;
          const VRKRawCollint triangles = GrowPiece(m_Run, t);
          // A lone triangle between two of the region joins without recognition. Unless a piece
          // brings it an axis, Agrees passes over it with a message.
          if (triangles.Size() == 1 && HasTwoNeighboursInside(t)) m_Run._Region.Add(t);
          const auto piece = RecognizeAround(m_Run, triangles, t);
          if (!piece || !Agrees(*piece, t)) {
            // Its neighbours would say the same.
            for (const int u : m_Run._Mesh.GetTriangle(t))
              for (const int near : m_Run._Mesh.GetFacetNeighborsOfVertex(u)) tried.Add(near);
            continue;
          }
          Take(*piece);
          ++nbPieces;
          hasGrown = true;
        }
    }
  }

  // What the walk refused triangle by triangle may still belong to the blend as a whole.
  void ExtendFilletByLocalRegions() {
    // A fresh set, so that triangles the walk had marked get another look.
    NumberSet tried;
    for (bool hasGrown = true; hasGrown;) {
      const int size = m_Run._Region.GetSize();
      const double area = AddUp(m_Run, m_Run._Region.GetNumbers()).area;
      NumberSet found;
      for (const int from : GetBorderTriangles(m_Run, m_Run._Region))
        for (const int t : m_Run._Mesh.GetTriangleNeighbors(from)) {
          if (!IsBeyond(t) || found.Contains(t) || !tried.Add(t) || !GoesOn(from, t, area)) continue;
          const VRKRawCollint piece = GrowPiece(m_Run, t);
          // No recognition yet: the piece must bend to the same side as the start and be small,
          // with a box diagonal under 10 for a radius of 5.
          if (piece.Size() > 0 && IsHollow(m_Run, piece, t) == m_Start.isOutside &&
              GetBoxDiagonalOfTriangles(m_Run, piece) < 2 * m_Start.radius)
            found.Add(piece);
        }
      // The recognition replaces the region and may give back fewer triangles, so the size is
      // compared only afterwards.
      hasGrown = !found.IsEmpty() && RecognizeFilletWithRegion(found) && m_Run._Region.GetSize() > size;
    }
  }

  // One recognition of the region with all of them decides which join; false when it shows another fillet.
  bool RecognizeFilletWithRegion(const NumberSet& found) {
    NumberSet both = m_Run._Region;
    both.Add(found.GetNumbers());
    const auto whole = RecognizePiece(m_Run, both.GetNumbers(), m_Run._SeedTriangle);
    if (!whole || !HasFittingRadius(*whole) || !whole->triangles.Contains(m_Run._SeedTriangle)) return false;
    // Emptied first because Take only adds; triangles that the new recognition rejects thus leave
    // the region. Sections gathered earlier stay and count in the final median.
    m_Run._Region = {};
    Take(*whole);
    return true;
  }

  // One closing can make another possible, so it is repeated until the size stays the same, 20
  // times at most.
  void Close() {
    constexpr int kMostRounds = 20;
    for (int round = 0, size = -1; round < kMostRounds && size != m_Run._Region.GetSize(); ++round) {
      size = m_Run._Region.GetSize();
      CloseFilletRegion(m_Run, true);
    }
  }
  void KeepSeedComponent() {
    m_Run._Region = NumberSet(KeepPieceOfSeed(m_Run, m_Run._Region.GetNumbers(), m_Run._SeedTriangle));
  }

  bool IsBeyond(int triangle) const {
    return triangle != 0 && !m_Run._Region.Contains(triangle) && !m_Run.IsDeactivated(triangle);
  }
  bool HasTwoNeighboursInside(int triangle) const {
    const auto isInside = [&](int t) { return t != 0 && m_Run._Region.Contains(t); };
    return std::ranges::count_if(m_Run._Mesh.GetTriangleNeighbors(triangle), isInside) >= 2;
  }
  // From a triangle of the region to one beside it.
  bool GoesOn(int from, int triangle, double area) {
    return HasSimilarSize(GetShape(m_Run, triangle).size, GetShape(m_Run, from).size) &&
           !OpensWidely(m_Run, m_Run._Region, triangle, area);
  }

  void Take(const Piece& piece) {
    m_Run._Region.Add(piece.triangles.GetNumbers());
    // The whole piece shares one axis, that of the section nearest to the triangle it was asked
    // for; Agrees compares later pieces with it.
    for (const int t : piece.triangles) m_AxisOf.Update(t, piece.axis);
    m_Sections.insert(m_Sections.end(), piece.sections.begin(), piece.sections.end());
  }

  // Measured against the first piece and not the latest, so small deviations cannot add up along
  // the walk. From a start of 10, radii from 9 to 11 pass.
  bool HasFittingRadius(const Piece& piece) const {
    return std::abs(piece.radius - m_Start.radius) <= m_Start.radius / 10;
  }

  // About the radius so far, the same side, and a direction that goes on from the neighbours'.
  bool Agrees(const Piece& piece, int triangle) const {
    constexpr double kLargestTurn = 60;  // degrees
    if (!HasFittingRadius(piece) || piece.isOutside != m_Start.isOutside) return false;
    for (const int t : m_Run._Mesh.GetTriangleNeighbors(triangle)) {
      if (t == 0 || !m_Run._Region.Contains(t)) continue;
      const VRKMathVector* axis = m_AxisOf.Find(t);
      if (!axis)
        VRKHVMOutput::GetOut() << "bizarre : _FilletRadiusT n'est pas charge " << t << "\n";
      else if (FoldedAngle(*axis, piece.axis) > kLargestTurn)
        return false;
    }
    return true;
  }

  ExpansionRun& m_Run;
  const Piece m_Start;
  std::vector<SectionOnVertex> m_Sections;
  VRKHTable_K_D<int, VRKMathVector> m_AxisOf;  // by triangle
};

}  // namespace

std::optional<FilletRegion> PropagateFillet(ExpansionRun& run) {
  run._Region = {};
  const int seed = run._SeedTriangle;
  // Both lists are grown before the first is tried. The first that gives a start settles the
  // result, whatever the walk makes of it.
  for (const VRKRawCollint& triangles : {GrowPiece(run, seed), GrowRound(run, seed, kLargestPiece)})
    if (const auto start = RecognizeAround(run, triangles, seed)) return FilletWalk(run, *start).Run();
  return std::nullopt;
}
