#!/usr/bin/env bash
# Sets the machine up, builds and runs the tests. Without arguments all of them; else
#   ./test.sh PRESET [ctest arguments]      e.g. ./test.sh asan -R Mesh
set -euo pipefail
cd "$(dirname "$0")"
preset=${1:-dev}
shift || true

scripts/set_up.sh
cmake --preset "$preset" >/dev/null
cmake --build --preset "$preset" -- --quiet
ctest --test-dir "build/$preset" --output-on-failure --parallel "$(nproc)" --no-tests=error "$@"
