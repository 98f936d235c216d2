#!/usr/bin/env bash
# Tries the Windows build in the folder $1 under Wine: its tests, then a user's way through the packaged program,
# of which it leaves pictures in the build folder. $2 is the stand-in service.
set -euo pipefail

here=$(cd "$(dirname "${BASH_SOURCE[0]}")" && pwd)
build=$(cd "$1" && pwd)
service=$(realpath "$2")
libraries=$("$here/libraries.sh")
cache=${VOSSIK_CACHE:-$HOME/.cache/vossik}

windows_path() { printf 'Z:%s' "${1//\//\\}"; }

# One run at a time: the Wine prefix and its server are shared.
mkdir -p "$cache"
exec 9>"$cache/wine.lock"
flock 9

export WINEPREFIX=$cache/wine WINEDEBUG=-all WINEDLLOVERRIDES='mscoree,mshtml='
scratch=$(mktemp -d)
finish() {
  wineserver -k 9>&- || true
  [ -z "${display_server:-}" ] || kill "$display_server" || true
  rm -rf "$scratch"
}
trap finish EXIT

# Wine also offers fonts that are made of pictures alone, as the colour font for flags often is on Linux. Qt then reads
# its sizes from memory that nobody has filled: it crashes, or a text gets millions of pixels wide. Windows has none.
cat >"$scratch/fonts.conf" <<'END'
<?xml version="1.0"?>
<fontconfig><dir>/usr/share/fonts/truetype/dejavu</dir></fontconfig>
END
export FONTCONFIG_FILE=$scratch/fonts.conf

mkfifo "$scratch/display"
Xvfb -displayfd 3 -screen 0 2560x1440x24 3>"$scratch/display" 9>&- >/dev/null 2>&1 &
display_server=$!
read -r display <"$scratch/display"
export DISPLAY=:$display

# Wine's service processes keep the output of the first program, and stay: it must have none of ours.
quietly() { "$@" </dev/null >/dev/null 2>&1 9>&-; }
quietly wineserver -k || true # one that an interrupted run has left
if [ ! -f "$WINEPREFIX/system.reg" ]; then
  quietly wineboot -i
  quietly wine winecfg -v win10
  quietly wine reg add 'HKCU\Software\Wine\X11 Driver' /v Managed /d N /f
fi
quietly wineserver -w
quietly wineserver -p || { echo "Wine's server does not start in $WINEPREFIX" >&2; exit 1; }
quietly wine cmd /c exit
# A program that crashes says where and ends, instead of waiting for somebody to close a window.
quietly wine reg add 'HKCU\Software\Wine\WineDbg' /v ShowCrashDialog /t REG_DWORD /d 0 /f
# Without the font that Windows has, Wine takes one with serifs.
quietly wine reg add 'HKCU\Software\Wine\Fonts\Replacements' /v 'Segoe UI' /d 'DejaVu Sans' /f

echo "Tests under Wine"
(
  runtime=$(x86_64-w64-mingw32-g++-posix -print-file-name=libstdc++-6.dll)
  threads=$(x86_64-w64-mingw32-g++-posix -print-file-name=libwinpthread-1.dll)
  WINEPATH="$(windows_path "$libraries/bin");$(windows_path "$(dirname "$runtime")")"
  WINEPATH+=";$(windows_path "$(dirname "$(realpath "$threads")")")"
  # Wine takes the first four letters from these names, and drops all that begin with QT_.
  export WINEPATH WINEQT_QPA_PLATFORM=offscreen WINEQT_FORCE_STDERR_LOGGING=1
  export WINEQT_QPA_FONTDIR='Z:\usr\share\fonts\truetype\dejavu'
  # These go through many cases of what is the same on Linux, and take as long as all others.
  export GTEST_FILTER='-*.*ComesToRest*:*.TheLastWishCounts:*.LetsTheUserInWhileTheServiceIsAway'
  ctest --test-dir "$build" -j"$(nproc)" --output-on-failure 9>&-
)

echo "The packaged program"
rm -f "$build"/package/*.zip
cmake --build "$build" --target package 9>&- >"$scratch/package.log" || { cat "$scratch/package.log"; exit 1; }
unzip -q "$build"/package/vossik-*.zip -d "$scratch"
cd "$scratch"/vossik-*/
cp -r "$build"/bin/data/vlk-rt data/
"$here/journey.sh" "$PWD" "$service" "$build/journey"
