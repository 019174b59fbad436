#!/usr/bin/env bash
# Draws the pictures of README.md from what the examples write.
set -euo pipefail
cd "$(dirname "$0")/.."

scripts/set_up.sh f3d xvfb xauth imagemagick
./demo.sh
draw() {  # name of the example, then options of f3d
  local name=$1
  shift
  xvfb-run -a f3d "out/$name.ply" --output="out/$name.png" --up=+Z --bg-color=1,1,1 \
    --resolution=1800,1200 --roughness=1 --ssao --tone-mapping "$@"
  convert "out/$name.png" -trim -level 0%,65% -resize "x360" -bordercolor white -border 8 -colors 200 "docs/$name.png"
}
draw segment_forms --scalars=RGB --comp=-2 --cells --camera-azimuth-angle=20 --camera-elevation-angle=25
draw grow_patch --scalars=RGB --comp=-2 --cells --camera-azimuth-angle=20 --camera-elevation-angle=25
draw mesh_curvature --scalars=RGB --comp=-2 --camera-elevation-angle=15
draw terrain_basins --scalars=RGB --comp=-2 --cells --camera-azimuth-angle=35 --camera-elevation-angle=35
draw terrain_flows --scalars=RGB --comp=-2 --cells --camera-azimuth-angle=35 --camera-elevation-angle=35
draw cloud_primitives --scalars=RGB --comp=-2 --point-sprites --point-size=1 --camera-azimuth-angle=-20 \
  --camera-elevation-angle=25
draw deform_mesh --color=0.9,0.7,0.4 --camera-azimuth-angle=30 --camera-elevation-angle=20
