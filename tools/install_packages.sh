#!/bin/sh
# Installs the Debian packages that building, testing and measuring need, if any are missing.
set -eu

packages="g++ cmake ninja-build pkg-config python3 ccache clang-format
  libexpat1-dev libxml2-dev libxslt1-dev libboost-regex-dev zlib1g-dev
  libgtest-dev libgmock-dev libgeographiclib-dev libbenchmark-dev libsqlite3-dev"

if ! command -v dpkg-query >/dev/null; then
  echo "Not a Debian system. Make sure that you have the likes of:" $packages
  exit 0
fi

missing=
for package in $packages; do
  dpkg-query -W -f '${Status}' "$package" 2>/dev/null | grep -q 'ok installed' ||
    missing="$missing $package"
done
[ -n "$missing" ] || exit 0

if [ "$(id -u)" != 0 ]; then
  echo "Packages are missing. Install them with:  sudo apt-get install$missing" >&2
  exit 1
fi
echo "Installing:$missing"
apt-get update -qq
DEBIAN_FRONTEND=noninteractive apt-get install -y -qq --no-install-recommends $missing
