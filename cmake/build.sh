# Read by ./run and ./test: installs what packages.txt lists, once, and builds $target. Quick when nothing has changed.
cd "$(dirname "$(readlink -f "$0")")"
stamp=build/packages.installed
if ! cmp -s packages.txt "$stamp"; then
    packages=$(grep -v '^#' packages.txt)
    # shellcheck disable=SC2086
    if ! dpkg-query -W -f '${Status}\n' $packages 2>/dev/null | grep -c '^install ok installed$' | grep -qx "$(wc -w <<<"$packages")"; then
        root=$([ "$(id -u)" = 0 ] || echo sudo)
        export DEBIAN_FRONTEND=noninteractive
        $root apt-get update -qq
        # shellcheck disable=SC2086
        $root env DEBIAN_FRONTEND=noninteractive apt-get install -y -qq --no-install-recommends $packages
    fi
    mkdir -p build
    cp packages.txt "$stamp"
fi
[ -f build/build.ninja ] || cmake -G Ninja -S . -B build
# A new Q_OBJECT needs its moc rule: configure again before giving up.
ninja -C build --quiet "$target" || { cmake build && ninja -C build "$target"; }
# A plug-in or help page of another commit would still be found.
ninja -C build -t cleandead > /dev/null
