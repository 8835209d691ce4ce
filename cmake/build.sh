# Read by ./run and ./test: installs what packages.txt lists, once, and builds $target. Quick when nothing has changed.
cd "$(dirname "$(readlink -f "$0")")"
if [ -n "${SUDO_USER-}" ] && [ ! -O . ]; then # what it builds would be root's, and the next start without sudo would fail
    echo "Please start this without sudo. It asks for the password itself when it installs packages." >&2
    exit 1
fi
quiet=--quiet
[ ! -t 1 ] || quiet= # minutes without a word would look like a hang
mkdir -p build
stamp=build/packages.installed
if ! cmp -s packages.txt "$stamp"; then
    packages=$(grep -v '^#' packages.txt)
    # shellcheck disable=SC2086
    if ! dpkg-query -W -f '${Status}\n' $packages 2>/dev/null | grep -c '^install ok installed$' | grep -qx "$(wc -w <<<"$packages")"; then
        root=$([ "$(id -u)" = 0 ] || echo sudo)
        echo "Installing the Debian packages that packages.txt lists${root:+, by sudo} ..." >&2
        # shellcheck disable=SC2016,SC2086
        if ! $root sh -c 'apt-get update -qq
            DEBIAN_FRONTEND=noninteractive apt-get install -y --no-install-recommends "$@"' sh $quiet $packages; then
            printf '\nThe packages could not be installed, for the reason above. Without sudo, run this as root, then start again:\n\n%s\n' \
                "apt-get update; apt-get install --no-install-recommends $(echo $packages)" >&2
            exit 1
        fi
    fi
    cp packages.txt "$stamp"
fi

# Large pages of memory, where the kernel has them, save the compiler a fifth of its work.
export GLIBC_TUNABLES=glibc.malloc.hugetlb=1
# Two at once would take each other's half-written files.
exec 9> build/lock
flock -n 9 || { echo "Another ./run or ./test is building here. Waiting for it ..." >&2; flock 9 || true; }
[ -f build/build.ninja ] || cmake -G Ninja -S . -B build
# A new Q_OBJECT needs its moc rule: configure again before giving up.
# shellcheck disable=SC2086
ninja -C build $quiet "$target" || { cmake build && ninja -C build "$target"; }
# A plug-in or help page of another commit would still be found.
ninja -C build -t cleandead > /dev/null
exec 9>&-
