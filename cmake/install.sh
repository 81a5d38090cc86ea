# Read by ./run and ./test: the Debian packages they need, and how both build.

build_packages="cmake ninja-build ccache g++-multilib libboost-context-dev:i386 libmbedtls-dev:i386 libslirp-dev:i386 libstb-dev"
test_packages="libgtest-dev:i386 libbenchmark-dev:i386 gdb-multiarch"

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

# Some virtual machines have a kernel without 32-bit programs. There the kernel hands them to an
# emulator. The leak check cannot work under it.
enable_32_bit_programs() {
    emulator=/proc/sys/fs/binfmt_misc/qemu-i386
    if [ ! -e $emulator ]; then
        env /lib/ld-linux.so.2 --version >/dev/null 2>&1 && return 0

        install_packages qemu-user-static
        if [ "$(id -u)" = 0 ]; then as_root=; else as_root=sudo; fi
        echo "This kernel runs no 32-bit programs: they run in an emulator, more slowly."
        [ -e /proc/sys/fs/binfmt_misc/register ] || $as_root mount -t binfmt_misc none /proc/sys/fs/binfmt_misc
        magic='\x7fELF\x01\x01\x01\x00\x00\x00\x00\x00\x00\x00\x00\x00\x02\x00\x03\x00'
        mask='\xff\xff\xff\xff\xff\xfe\xfe\x00\xff\xff\xff\xff\xff\xff\xff\xff\xfe\xff\xff\xff'
        printf '%s' ":qemu-i386:M::$magic:$mask:/usr/bin/qemu-i386-static:F" |
            $as_root tee /proc/sys/fs/binfmt_misc/register >/dev/null
    fi
    export ASAN_OPTIONS="${ASAN_OPTIONS:+$ASAN_OPTIONS:}detect_leaks=0"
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
