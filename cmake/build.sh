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

# Asking ninja takes as long as the program's whole start. A folder changes with each file that comes or goes.
begun=build/$target.begun ended=build/$target.ended
if [ ! -f "$ended" ] || [ -n "$(
    find . /var/lib/dpkg/status \( -path ./build -o -path ./.git \) -prune -o -cnewer "$begun" -print -quit 2>&1
    find build/bin build/lib build/share build/CMakeCache.txt -cnewer "$ended" -print -quit 2>&1
)" ]; then
    rm -f "$ended"
    touch "$begun"
    [ -f build/build.ninja ] || cmake -G Ninja -S . -B build
    # A new Q_OBJECT needs its moc rule: configure again before giving up.
    ninja -C build --quiet "$target" || { cmake build && ninja -C build "$target"; }
    # A plug-in or help page of another commit would still be found.
    ninja -C build -t cleandead > /dev/null
    touch "$ended"
fi
