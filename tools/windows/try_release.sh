#!/usr/bin/env bash
# Makes a release as the README tells, with settings that lead nowhere. It is built in a copy of the sources, where the
# paths are the same: so the compiler's cache knows all that a release has in common with other builds.
set -euo pipefail
cd "$(dirname "${BASH_SOURCE[0]}")/../.."

copy=build/release-trial
rm -rf "$copy"
mkdir -p "$copy"
tar --exclude=./build --exclude=./.git -c . | tar -xC "$copy"
cd "$copy"

settings=(
  VOSSIK_PROFILE=release
  VOSSIK_BUILD_COMMIT=0000000
  VOSSIK_COMPANY="Example Company"
  VOSSIK_COPYRIGHT="(c) 2027 Example Company"
  VOSSIK_CORE_HASH="$(printf '%064d' 0)"
  VOSSIK_CORE_SIGNER="$(printf '%040d' 0)"
  VOSSIK_DEFAULT_AIRPORT_ID=AIRPORT_000000000000
  VOSSIK_DATA_FOLDER=example
  VOSSIK_API_ORIGIN=https://api.example.com
  VOSSIK_FURTHER_API_ORIGINS=https://api.example.net
  VOSSIK_DNS_OVER_HTTPS_ADDRESS=192.0.2.1
  VOSSIK_ANNOUNCEMENT_PICTURE_HOSTS=example.com
  VOSSIK_DOWNLOAD_HOST=example.com
  VOSSIK_SPEED_TEST_ORIGINS=https://speed.example.com
  VOSSIK_ADDRESS_SOURCE=https://api.example.com/ip
  VOSSIK_API_TRANSPORT_DOCUMENT=e30=
)
cmake --preset windows "${settings[@]/#/-D}"
cmake --build build/windows --target package
