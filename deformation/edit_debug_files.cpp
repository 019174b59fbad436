/*
 * Dumps the input of one deformation run, when an environment variable names a folder: the handles
 * with their displacements as text, and the mesh as OBJ. Both files of a call carry the same
 * number from one counter, so they can be paired. A file that cannot be opened is skipped, and the
 * caller is not told.
 */
#include "edit_debug_files.h"

#include <atomic>
#include <filesystem>
#include <fstream>
#include <iomanip>
#include <locale>

#include "mesh/file_obj.h"
#include "system/environment.h"
#include "system/output.h"

namespace {

// One line per handle: vertex and displacement in single precision.
void WriteDisplacements(const std::string& path, const VRKRawCollint& handles,
                        const VRKListValVRKMathVector& displacements) {
  std::ostream& out = VRKHVMOutput::GetOut();
  out << "Sauvegarde du champ : " << path << "\n";
  std::ofstream file(path, std::ios::binary);
  if (!file) {
    out << "pb. ouverture fichier : " << path << "\n";
    return;
  }
  out << "ouverture fichier : " << path << " reussie !\n";
  file.imbue(std::locale::classic());  // the application's may write 1.234,5
  file << std::fixed << std::setprecision(6);
  // These lists count from 1 and share the index, so there must be a displacement for each handle.
  for (int i = 1; i <= handles.Size(); ++i) {
    const VRKMathVector& d = displacements[i];
    file << handles[i] << "  " << static_cast<float>(d.x) << "  " << static_cast<float>(d.y) << "  "
         << static_cast<float>(d.z) << "\n";
  }
}

}  // namespace

void WriteEditDebugFiles(const VRKIPolyMesh* mesh, const VRKRawCollint& handles,
                         const VRKListValVRKMathVector& displacements) {
  const char* folder = VRKGetEnv("VRKCX_PolyHVM");
  if (!folder) return;
  // Atomic, so that calls from several threads get different numbers. A new process starts at 1
  // again and overwrites displacement files of the same name.
  static std::atomic<int> counter{0};
  const std::string number = std::to_string(++counter);
  const auto pathOf = [&](const std::string& name) {
    return (std::filesystem::path(folder) / name).string();
  };
  WriteDisplacements(pathOf("VRKPolyLaplacianEdit_Delta_" + number + ".txt"), handles, displacements);
  if (!mesh) return;
  VRKPolyFileOBJ file;
  if (file.Write(pathOf("VRKPolyLaplacianEdit_InputMesh_" + number + ".obj")) == 0) file.Put(*mesh);
}
