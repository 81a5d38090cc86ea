# Read by ./run and ./test: the Debian packages they need, and how both build.

build_packages="cmake ninja-build ccache g++-multilib libboost-context-dev:i386 libmbedtls-dev:i386"
test_packages="libgtest-dev:i386 libbenchmark-dev:i386"

install_packages() {
    for package; do
        dpkg-query -W -f '${db:Status-Abbrev}' "$package" 2>/dev/null | grep -q '^ii' || missing="${missing:-} $package"
    done
    [ -n "${missing:-}" ] || return 0

    if [ "$(id -u)" = 0 ]; then as_root=; else as_root=sudo; fi
    echo "Installing$missing"
    $as_root dpkg --add-architecture i386
    $as_root apt-get update -q
    DEBIAN_FRONTEND=noninteractive $as_root apt-get install -q -y --no-install-recommends $missing
}

# build FOLDER [cmake options ...] [target ...]
build() {
    folder=$1
    shift
    options=
    targets=
    for argument; do
        case $argument in
            -D*) options="$options $argument" ;;
            *) targets="$targets $argument" ;;
        esac
    done
    mkdir -p "$folder"
    cmake -S . -B "$folder" -G Ninja $options >"$folder.log" 2>&1 || { cat "$folder.log"; return 1; }
    ninja -C "$folder" --quiet $targets
}
