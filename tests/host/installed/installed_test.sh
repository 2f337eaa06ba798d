#!/usr/bin/env bash
# Uses the module as a project outside this tree does.
set -euo pipefail
source=$1 build=$2
work=$(mktemp -d)
trap 'rm -rf "$work"' EXIT
cp "$source"/tests/host/installed/project/CMakeLists.txt "$source"/examples/records.cpp "$work"

# Installed, and then moved.
cmake --install "$build" --prefix "$work/first"
mv "$work/first" "$work/prefix"
cmake -S "$work" -B "$work/found" -G Ninja -DCMAKE_PREFIX_PATH="$work/prefix"
cmake --build "$work/found"
"$work/found/user"
for library in "$build"/src/module/*.so; do test -f "$work"/prefix/lib*/oxu/"${library##*/}"; done

# As a subdirectory it brings the module and no tests.
cmake -S "$work" -B "$work/added" -G Ninja -DCMAKE_BUILD_TYPE=Release -DOXU_SOURCE="$source"
# Absolute paths are left out: the folders above may be called anything.
ninja -C "$work/added" -t targets all | grep -v ^/ >"$work/targets"
for library in "$build"/src/module/*.so; do
  grep -q "^oxu/src/module/${library##*/}: " "$work/targets"
done
# A program that is built alone brings the module.
ninja -C "$work/added" -t inputs user | grep liboxu.so
if grep -E '_test|example_' "$work/targets"; then exit 1; fi
