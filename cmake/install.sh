# Read by ./run and ./test: the Debian packages they need, and how both build.

build_packages="cmake ninja-build ccache g++-multilib libboost-context-dev:i386 libmbedtls-dev:i386 libslirp-dev:i386 liblzo2-dev:i386 libstb-dev"
build_packages="$build_packages lzma-dev zlib1g-dev:i386" # for deltas
test_packages="libgtest-dev:i386 libbenchmark-dev:i386 liblwip-dev:i386 gdb-multiarch socat openssl dnsmasq-base"
# Installing these would start services, and some exclude each other. They are only unpacked; the
# libraries that they need are installed.
test_servers="chrony gsm0710muxd nginx"
test_servers="$test_servers tinyproxy-bin mosquitto mosquitto-clients vsftpd"
test_servers="$test_servers gpsd-clients"
test_packages="$test_packages libmosquitto1 libcjson1 libdlt2 libwebsockets17 libwrap0"
test_packages="$test_packages libpcre2-8-0 libcap2 libedit2 libgnutls30 libnettle8 libseccomp2 curl"
test_packages="$test_packages dbus-daemon dbus-bin libdbus-glib-1-2"
test_packages="$test_packages zopfli"
test_packages="$test_packages libxml2-utils libexpat1-dev:i386"
test_packages="$test_packages iproute2 udhcpc iputils-ping bind9-dnsutils" # a host on the USB cable
test_packages="$test_packages libbluetooth3 libusb-1.0-0"
peer_packages="libcoap3-dev:i386" # for the small LwM2M server
test_packages="$test_packages $peer_packages libcoap3-bin"

jobs=${JOBS:-$(nproc)}

as_root() {
    if [ "$(id -u)" = 0 ]; then
        sh -c "$1"
    elif command -v sudo >/dev/null; then
        sudo sh -c "$1"
    else
        printf 'There is no sudo here. Run this as root, then start again:\n%s\n' "$1" >&2
        return 1
    fi
}

install_packages() {
    missing=
    for package; do
        dpkg-query -W -f '${db:Status-Abbrev}' "$package" 2>/dev/null | grep -q '^ii' || missing="$missing $package"
    done
    [ -n "$missing" ] || return 0

    echo "Installing$missing"
    as_root "dpkg --add-architecture i386 && apt-get update -q &&
        DEBIAN_FRONTEND=noninteractive apt-get install -q -y --no-install-recommends --no-remove$missing"
}

unpack_packages() {
    for package; do
        [ ! -e "build/programs/$package.unpacked" ] || continue
        echo "Unpacking $package"
        mkdir -p build/programs
        (
            cd build/programs
            apt-get download -qq "$package" 2>/dev/null ||
                { as_root "apt-get update -q" && apt-get download -qq "$package"; }
            dpkg-deb -x "$package"_*.deb .
            rm "$package"_*.deb
            touch "$package.unpacked"
        )
    done
}

require_mbedtls_2_28() {
    version=$(dpkg-query -W -f '${Version}' libmbedtls-dev:i386)
    case $version in
        2.28.*) ;;
        *) echo "This needs mbed TLS 2.28, as Debian 12 has it, and this system has $version." >&2; return 1 ;;
    esac
}

# Some virtual machines have a kernel without 32-bit programs. There the kernel hands them to an
# emulator.
enable_32_bit_programs() {
    if ! env /lib/ld-linux.so.2 --version >/dev/null 2>&1; then
        install_packages qemu-user-static
        formats=/proc/sys/fs/binfmt_misc
        echo "This kernel runs no 32-bit programs. Until it restarts, it now hands all of them, whoever"
        echo "starts them, to an emulator. To undo that, as root: echo -1 >$formats/qemu-i386"
        [ -e $formats/register ] || as_root "mount -t binfmt_misc none $formats"
        magic='\x7fELF\x01\x01\x01\x00\x00\x00\x00\x00\x00\x00\x00\x00\x02\x00\x03\x00'
        mask='\xff\xff\xff\xff\xff\xfe\xfe\x00\xff\xff\xff\xff\xff\xff\xff\xff\xfe\xff\xff\xff'
        [ -e $formats/qemu-i386 ] ||
            as_root "printf %s ':qemu-i386:M::$magic:$mask:/usr/bin/qemu-i386-static:F' >$formats/register"
    fi

    # Without a limit for the stack, libraries lie where the sanitiser wants its own memory.
    [ "$(ulimit -s)" != unlimited ] || ulimit -S -s 8192

    # The emulator answers this itself. The sanitiser's leak check cannot work under it.
    if QEMU_VERSION=1 /lib/ld-linux.so.2 --version | grep -q '^qemu'; then
        export ASAN_OPTIONS="${ASAN_OPTIONS:+$ASAN_OPTIONS:}detect_leaks=0"
        # With all 4 GB, a long run gets memory where the sanitiser keeps its own books.
        export QEMU_RESERVED_VA=0xC0000000
        emulated=yes
    fi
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
    if [ -t 1 ]; then quiet=; else quiet=--quiet; fi
    if [ "${emulated:-}" != yes ]; then
        ninja -C "$folder" -j "$jobs" $quiet $targets
        return
    fi
    # Under the emulator a new test program now and then hangs while it lists its tests. What the
    # compiler, the linker or the check of the includes has refused stays as it is.
    for try in 1 2 3 4; do
        rm -f "$folder.done"
        { ninja -C "$folder" -j "$jobs" $quiet $targets && touch "$folder.done"; } | tee "$folder.log"
        [ ! -e "$folder.done" ] || return 0
        ! grep -qE 'error: |check_includes\.cmake:' "$folder.log" || return 1
    done
    return 1
}
