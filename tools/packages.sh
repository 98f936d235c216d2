# Sourced by ./run and ./test: installs the Debian packages that are missing, or only names them.

packages_build=(gcc clang-19 lld-19 clang-format-19 cmake ninja-build ccache git python3 pkg-config
  qt6-base-dev libssl-dev nlohmann-json3-dev libyaml-cpp-dev libwslay-dev libqrcodegencpp-dev
  libboost-dev fonts-dejavu-core fonts-noto-color-emoji fonts-noto-cjk fonts-noto-core)
packages_test=(clang-tidy-19 libclang-rt-19-dev llvm-19 googletest libbenchmark-dev curl xvfb)
packages_windows=(g++-mingw-w64-x86-64-posix mingw-w64-x86-64-dev binutils-mingw-w64-x86-64 wine wine64 dpkg-dev
  xz-utils zstd zip unzip imagemagick xdotool tesseract-ocr)

# ensure_packages yes|no NAME…: with "no" it names what is missing and stops.
ensure_packages() {
  local install=$1 missing=() name
  shift
  for name in "$@"; do
    dpkg-query -W -f='${db:Status-Status}' "$name" 2>/dev/null | grep -qx installed || missing+=("$name")
  done
  [ ${#missing[@]} -eq 0 ] && return 0
  echo "Missing packages: ${missing[*]}"
  if [ "$install" = no ]; then
    echo "Install them with: sudo apt-get install ${missing[*]}"
    return 1
  fi
  local as_root=()
  [ "$(id -u)" -eq 0 ] || as_root=(sudo)
  echo "Installing them…"
  "${as_root[@]}" apt-get update -qq
  "${as_root[@]}" env DEBIAN_FRONTEND=noninteractive apt-get install -y -qq --no-install-recommends "${missing[@]}" >/dev/null
}
