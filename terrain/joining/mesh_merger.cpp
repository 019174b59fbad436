/*
 * Joins several terrain meshes into one by a fixed chain of stages. Pieces and their common places
 * come first, then the marks on places that do not fit, then the joining of places, and from these
 * the lines, faces, walls and steps that the overlay takes. Stages hand on their results through
 * the shared pieces, places and faces, which some of them change in place, so their order matters.
 */
#include "VRKPolyWatershedMeshMergerOpe.h"
#include "joining/common_lines.h"
#include "joining/common_places.h"
#include "joining/faces.h"
#include "joining/joined_places.h"
#include "joining/limits.h"
#include "joining/misfits.h"
#include "joining/overlay.h"
#include "joining/piece.h"
#include "joining/rounded_walls.h"
#include "joining/steps_from_walls.h"
#include "joining/walls.h"
#include "system/output.h"

namespace {

class VRKPolyWatershedMeshMergerImpl final : public VRKPolyWatershedMeshMergerOpe {
 public:
  explicit VRKPolyWatershedMeshMergerImpl(std::vector<const VRKIPolyMesh*> meshes)
      : m_Meshes(std::move(meshes)) {
    // MakePieces dereferences each pointer, so nulls must go first. Pieces are numbered by what is
    // left.
    std::erase(m_Meshes, nullptr);
  }

  HRESULT Run(VRKPolyPtr<VRKIPolyMesh>& merged) override {
    const VRKPolyPtr<VRKIPolyMesh> mesh = Join();
    if (!mesh) {
      VRKHVMOutput::GetOut() << "VRKPolyWatershedMeshMergerImpl::Run : error in OverlayOper.Run\n";
      return E_FAIL;
    }
    // Set on success only: after E_FAIL the caller's pointer still holds what it did before.
    merged = mesh;
    return S_OK;
  }

 private:
  // Null where they can't be joined.
  VRKPolyPtr<VRKIPolyMesh> Join() const {
    const JoiningLimits limits(m_Meshes);
    if (!limits.tellPointsApart) return {};
    std::vector<TerrainPiece> pieces = MakePieces(m_Meshes, limits.farthest, limits.hair);
    CommonPlaces places(pieces, limits);
    FindMisfits(pieces, limits, places);
    FindRoundedWalls(limits, pieces, places);
    JoinPlaces(pieces, limits, places);
    const CommonLines lines(places, limits);
    TerrainFaces faces(pieces, places, lines);
    const WallLines wallLines(pieces, places, lines);
    const WallLevels levels(faces, wallLines, places, limits);
    // Changes the faces in place, so it comes before FindWalls, the steps and the overlay, which
    // all read them.
    levels.ApplyTo(faces);
    const std::vector<TerrainWall> walls = FindWalls(faces, wallLines, levels);
    const StepsFromWalls steps(faces, walls, places, limits);
    return TerrainOverlay(places, steps).Run(faces, walls);
  }

  std::vector<const VRKIPolyMesh*> m_Meshes;
};

}  // namespace

std::unique_ptr<VRKPolyWatershedMeshMergerOpe> VRKPolyWatershedMeshMergerOpe::CreateInstance(
    std::vector<const VRKIPolyMesh*> meshes) {
  return std::make_unique<VRKPolyWatershedMeshMergerImpl>(std::move(meshes));
}
