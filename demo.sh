#!/usr/bin/env bash
# Sets the machine up, builds, and runs every example on its own sample; what they write lands in out/.
set -euo pipefail
cd "$(dirname "$0")"

examples=(segment_forms grow_patch recognise_surface mesh_curvature terrain_basins terrain_flows cloud_primitives deform_mesh)
scripts/set_up.sh
cmake --preset release >/dev/null
echo "Building ${examples[*]}; the first time takes some minutes"
cmake --build --preset release --target "${examples[@]}" -- --quiet
mkdir -p out
cd out

for example in "${examples[@]}"; do
  echo
  echo "== $example"
  "../build/release/examples/$example"
done
echo
echo "Written to out/:" *.ply
