#!/usr/bin/env bash
# Builds the libraries that the Windows program links to (Qt, OpenSSL and three small ones) with
# mingw-w64, once, and prints the folder that holds them. The finished folder is kept in the cache
# under the hash of this recipe, so a second call only prints.
set -euo pipefail

here=$(cd "$(dirname "${BASH_SOURCE[0]}")" && pwd)
cache=${VOSSIK_CACHE:-$HOME/.cache/vossik}
key=$(cat "$here/libraries.sh" "$here/mingw-gcc.cmake" "$here/qt-unity.cmake" | sha256sum | cut -c1-16)
prefix=$cache/windows-$key
archive=$prefix.tar.zst

if [ -f "$prefix/.complete" ]; then
  echo "$prefix"
  exit 0
fi
mkdir -p "$cache"
exec 9>"$cache/windows.lock"
flock 9
if [ -f "$prefix/.complete" ]; then
  echo "$prefix"
  exit 0
fi
if [ -f "$archive" ] && tar -C "$cache" -xf "$archive" && [ -f "$prefix/.complete" ]; then
  echo "$prefix"
  exit 0
fi

work=$cache/windows-work
log=$cache/windows-libraries.log
rm -rf "$work" "$prefix"
mkdir -p "$work/apt/parts" "$work/apt/lists/partial" "$work/src" "$prefix"
echo "Building the Windows libraries once (about 15 minutes; log: $log)" >&2

build() {
  # The system's own package sources, asked for source packages; nothing of the system is changed.
  for file in /etc/apt/sources.list /etc/apt/sources.list.d/*; do
    case "$file" in
      *.sources) sed 's/^Types:.*/Types: deb-src/' "$file" > "$work/apt/parts/$(basename "$file")" ;;
      *.list) [ -f "$file" ] && sed -n 's/^deb /deb-src /p' "$file" > "$work/apt/parts/$(basename "$file")" ;;
    esac
  done
  local apt=(apt-get -o Dir::Etc::SourceList=/dev/null -o "Dir::Etc::SourceParts=$work/apt/parts"
             -o "Dir::State::Lists=$work/apt/lists" -o APT::Sandbox::User=root)
  "${apt[@]}" update
  cd "$work/src"
  "${apt[@]}" source --download-only --tar-only \
    qt6-base openssl yaml-cpp wslay qr-code-generator nlohmann-json3
  for tarball in *.tar.*; do
    case "$tarball" in *.asc | *.debian.tar.*) continue ;; esac
    mkdir -p "${tarball%%_*}"
    tar -C "${tarball%%_*}" --strip-components=1 -xf "$tarball"
  done

  export PREFIX=$prefix
  local common=(-GNinja "-DCMAKE_TOOLCHAIN_FILE=$here/mingw-gcc.cmake" "-DCMAKE_INSTALL_PREFIX=$prefix"
                "-DCMAKE_PREFIX_PATH=$prefix" -DCMAKE_BUILD_TYPE=Release)

  mkdir "$work/openssl" && cd "$work/openssl"
  "$work/src/openssl/Configure" mingw64 --cross-compile-prefix=x86_64-w64-mingw32- "--prefix=$prefix" \
    --openssldir=C:/openssl --libdir=lib shared no-tests no-engine no-legacy no-autoload-config
  make -j"$(nproc)" build_libs
  make install_dev install_runtime_libs

  cmake "${common[@]}" -S "$work/src/qt6-base" -B "$work/qt" \
    -DQT_HOST_PATH=/usr "-DQT_HOST_PATH_CMAKE_DIR=/usr/lib/$(gcc -print-multiarch)/cmake" \
    "-DOPENSSL_ROOT_DIR=$prefix" "-DCMAKE_PROJECT_QtBase_INCLUDE=$here/qt-unity.cmake" \
    -DINPUT_opengl=no -DFEATURE_vulkan=OFF -DFEATURE_tabletevent=OFF -DFEATURE_direct2d1_1=OFF \
    -DFEATURE_sql=OFF -DFEATURE_xml=OFF -DFEATURE_printsupport=OFF -DFEATURE_dbus=OFF \
    -DFEATURE_schannel=OFF -DFEATURE_tuiotouch=OFF -DFEATURE_qmake=OFF
  cmake --build "$work/qt"
  cmake --install "$work/qt"

  cmake "${common[@]}" -S "$work/src/yaml-cpp" -B "$work/yaml" -DYAML_BUILD_SHARED_LIBS=OFF \
    -DYAML_CPP_BUILD_TESTS=OFF -DYAML_CPP_BUILD_TOOLS=OFF -DYAML_CPP_BUILD_CONTRIB=OFF
  cmake --build "$work/yaml" --target install
  cmake "${common[@]}" -S "$work/src/wslay" -B "$work/wslay"
  cmake --build "$work/wslay" --target install
  cmake "${common[@]}" -S "$work/src/nlohmann-json3" -B "$work/json" -DJSON_BuildTests=OFF
  cmake --install "$work/json"

  local qr=$work/src/qr-code-generator/cpp
  x86_64-w64-mingw32-g++-posix -std=c++20 -O2 -c "$qr/qrcodegen.cpp" -o "$work/qrcodegen.o"
  x86_64-w64-mingw32-ar rcs "$prefix/lib/libqrcodegencpp.a" "$work/qrcodegen.o"
  install -Dm644 "$qr/qrcodegen.hpp" "$prefix/include/qrcodegen/qrcodegen.hpp"

  find "$prefix" -name '*.dll' -exec x86_64-w64-mingw32-strip --strip-unneeded {} +
  touch "$prefix/.complete"
  tar -C "$cache" -I 'zstd -T0' -cf "$archive.part" "$(basename "$prefix")"
  mv "$archive.part" "$archive"
}

# A subshell of its own, so that the first failing step ends the build.
(set -e; build) >"$log" 2>&1 </dev/null &
if ! wait $!; then
  echo "The Windows libraries could not be built. The end of $log:" >&2
  tail -n 25 "$log" >&2
  exit 1
fi
rm -rf "$work"
echo "$prefix"
