// A Linux host on the USB network cable: a network namespace of its own, whose interface usb0 is
// joined to the socket.
#pragma once

#include "image/testing/module.h"

namespace testing_image {

inline bool can_have_linux_host() {
    return std::system("unshare -Urn ip tuntap add mode tap >/dev/null 2>&1") == 0;
}

// Runs lines of the shell there, in the folder whose "usb" is the module's, and gives what they
// print. `plug` brings the cable and an address, and fails while nobody holds its other end; `pull`
// ends the cable; `use_names` sets the name server.
inline std::string on_linux_host(const Folder& folder, const std::string& lines) {
    testing_host::write_file(folder.path / "on_lease", R"(#!/bin/sh
[ "$1" = bound ] || exit 0
ip address replace "$ip/$mask" dev usb0 && ip route replace default via "$router"
echo "$ip $subnet $router $dns $lease" >lease
)");
    testing_host::write_file(folder.path / "host", R"sh(
export PATH="$PATH:/usr/sbin:/sbin"
chmod +x on_lease
plug() {
    socat -b 2048 TUN,tun-type=tap,tun-name=usb0,iff-no-pi UNIX-CONNECT:usb/NET1,type=5 &
    cable=$!
    until ip link show usb0 >/dev/null 2>&1; do kill -0 $cable || return; sleep 0.1; done
    ip link set usb0 address "$(sed -n '/^mac /{s///;s/../&:/g;s/:$//p}' usb/device)" up
    udhcpc -i usb0 -s ./on_lease -f -q -n -t 30 -T 1 >/dev/null 2>&1
}
use_names() { echo "nameserver $1" >resolv.conf; mount --bind resolv.conf /etc/resolv.conf; }
pull() { kill $cable; wait $cable; cable=; }
trap '[ -z "$cable" ] || pull' EXIT
)sh" + lines + '\n');
    testing_host::shell("cd " + folder.path.string() +
                        " && { timeout 1800 unshare -Urnm sh host >printed 2>&1; true; }");
    return testing_host::read_file(folder.path / "printed");
}

}  // namespace testing_image
