#!/usr/bin/env bash
# Goes a user's way through the packaged Windows program in the folder $1: by what the screen says, with clicks and
# keys. $2 is the stand-in service; pictures of every stop go to the folder $3. wine_tests.sh has made the display.
set -euo pipefail

program=$1 service=$2 pictures=$3
scratch=$(mktemp -d)
settings='HKCU\Software\Microsoft\Windows\CurrentVersion\Internet Settings'
rm -rf "$pictures"
mkdir -p "$pictures"

: >"$scratch/greeting"
"$service" "$scratch" >"$scratch/greeting" 2>&1 9>&- &
service_process=$!
finish() {
  kill "$service_process" ${site_process:+"$site_process"} || true
  rm -rf "$scratch"
}
trap finish EXIT

# --- What the user sees ---

# The words on the screen, a line each: x and y of its middle, and the word.
words() {
  import -window root "$scratch/screen.ppm"
  convert "$scratch/screen.ppm" -resize 200% -colorspace gray -negate -depth 8 "$scratch/large.pgm"
  OMP_THREAD_LIMIT=1 tesseract "$scratch/large.pgm" - --psm 11 tsv 2>/dev/null |
    awk -F'\t' '$11 > 30 { print int(($7 + $9 / 2) / 2), int(($8 + $10 / 2) / 2), $12 }'
}
# Waits for the word $1 and puts the place of its lowest one into x and y.
wait_for() {
  local place end=$((SECONDS + 90))
  until place=$(words | grep " $1\$" | sort -n -k2 | tail -1) && [ -n "$place" ]; do
    if ((SECONDS > end)); then
      leave_picture missed
      echo "The screen never said \"$1\"; see $pictures/missed.png" >&2
      cat "$scratch/vossik.log" >&2
      exit 1
    fi
  done
  read -r x y _ <<<"$place"
}
leave_picture() { convert "$scratch/screen.ppm" -trim +repage "$pictures/$1.png"; }

# --- What the user does ---

click() {
  wait_for "$1"
  xdotool mousemove "$x" "$y" click 1
  xdotool mousemove 5 5
}
type_text() { xdotool type --delay 30 "$1"; }

# --- What is true ---

check() {
  local end=$((SECONDS + 30))
  until "$@"; do
    if ((SECONDS > end)); then
      leave_picture missed
      echo "Not so: $*; see $pictures/missed.png" >&2
      exit 1
    fi
    sleep 0.1
  done
}
loads_a_page() { [ "$(curl -s --max-time 20 -x http://127.0.0.1:21081 "$page")" = hello ]; }
is_system_proxy() { wine reg query "$settings" /v ProxyEnable 2>/dev/null 9>&- | grep -q "0x$1"; }
is_connected() { is_system_proxy 1 && loads_a_page; }
is_disconnected() { is_system_proxy 0 && ! loads_a_page; }
has_ended_well() { [ "$(cat "$exit_code")" = 0 ]; }
has_paid() { grep -q settled "$scratch/receipt"; }

start() {
  exit_code=$(mktemp -p "$scratch") # of each client its own
  {
    cd "$program"
    code=0
    wine vossik.exe "--service-root=Z:${scratch//\//\\}\\root.pem" || code=$?
    echo $code >"$exit_code"
  } </dev/null >>"$scratch/vossik.log" 2>&1 9>&- &
}

until grep -q "Sign in as" "$scratch/greeting"; do
  kill -0 "$service_process" 2>/dev/null || { cat "$scratch/greeting" >&2; exit 1; }
  sleep 0.1
done
mkdir "$scratch/site"
printf hello >"$scratch/site/page"
python3 -m http.server --bind 127.0.0.1 --directory "$scratch/site" 8000 >/dev/null 2>&1 9>&- &
site_process=$!
page=http://127.0.0.1:8000/page

# His browser, in which he pays whatever a page asks for.
printf '#!/bin/sh\ncurl --insecure --silent --request POST "$1" >"%s"\n' "$scratch/receipt" >"$scratch/browser"
chmod +x "$scratch/browser"
wine reg add 'HKCU\Software\Wine\WineBrowser' /v Browsers /d "$scratch/browser" /f >/dev/null 2>&1 9>&-

# A new user of this computer.
rm -rf "$WINEPREFIX"/drive_c/users/*/AppData/{Roaming,Local}/{vossik,Tolvenar}
start
wait_for Remember
leave_picture "1 sign in"
type_text demo@example.com
xdotool key Tab
type_text demo-demo
xdotool key Return
wait_for Disconnected
check is_disconnected
leave_picture "2 home"

click Hong
wait_for Select # the keyboard is in the search field then
xdotool key shift+Tab space Down Return # the first entry is marked
wait_for '[0-9]*ms' # each node's row keeps it, and the notice is gone soon
leave_picture "3 latencies"
xdotool key Escape

click Connect
wait_for Connected
check is_connected
leave_picture "4 connected"

click Hong
click Singapore
wait_for Singapore
wait_for Connected
check is_connected
leave_picture "5 another node"

click Disconnect
wait_for Disconnected
check is_disconnected
leave_picture "6 disconnected"

wait_for Profile
xdotool mousemove "$((x + 111))" "$y" click 1 # its icon has no words
wait_for History
wait_for Singapore
leave_picture "7 history"

# He buys a plan. White words on the buttons' blue are not read, so these are found by what stands beside them.
click Store
click Premium
wait_for Still
xdotool mousemove "$((x + 800))" "$y" click 1
click Card
wait_for Later
check has_paid
xdotool mousemove "$((x + 211))" "$y" click 1
wait_for active.
leave_picture "8 paid"
xdotool key Return
wait_for Disconnected

# Windows shuts down while connected: the user's settings come back, and the next start still knows him.
click Connect
wait_for Connected
check is_connected
wine wineboot --end-session </dev/null >/dev/null 2>&1 9>&-
check is_disconnected
start
wait_for Disconnected
leave_picture "9 still signed in"

# He quits while connected, from the tray, which Wine shows in the upper left corner. Its menu closes again when
# Wine activates the window of the tray too late.
click Connect
wait_for Connected
for _ in {1..5}; do
  xdotool mousemove 12 62 click 3
  sleep 0.5
  words | grep -q ' Quit$' && break
done
click Quit
check has_ended_well
check is_disconnected
echo "The whole way of a user: $pictures"
