// What a customer's module begins with. Its program is `module_main`, which runs after the
// initialisers of static objects; when it returns, the module's other tasks and callbacks go on.
//
// It may call what the headers of `m2m/m2mb` declare for os, fs, atp, ati, trace, uart, rtc, power,
// backup, appmng, info, gpio, spi and i2c, except what starts or joins these parts in the firmware:
// that does not link.
// The network's calls are those of start/dxi_net.h, socket/dxi_socket.h and dns/dxi_dns.h in
// dataservices/netservice, and of region.h here.
// The module API has the network in net, pdp, socket, ssl and ipraw: see docs/network-families.md.
// Data calls and device information are in dataservices/iot_app: dss/dss.h and
// device_info/device_info.h.
// Positions are in dataservices/location/dxi/dxi_location.h and m2m/m2mb/gnss/gnss.h.
// AT commands that the modem hands over are in dataservices/netmgr/atfwd/atfwd.h.
// TLS and DTLS are in dataservices/netservice/ssl/requests/dxi_ssl.h.
// HTTP and MQTT are in httpc/dxi_httpc.h and mqtt/dxi_mqtt.h of dataservices/netservice.
// Cryptography and secure storage are in crypto and secure_ms: see docs/cryptography.md.
// Objects of the secure world are reached by the calls of core/securemsm/trix/requests.h.
// Pins, sensors, timers and clocks have the headers that docs/devices.md lists.
// The platform's files and buses are in core/storage/dxi_fs/dxi_fs.h, core/buses/uart/dxi_uart.h
// and core/buses/spi/dxi_spi.h, as far as these name requests for them. Of the C library there are
// the functions of memory.cpp; format.h makes texts.
#pragma once

#include <cstdint>
#include <type_traits>

#include "core/kernel/dxi/words.h"

extern "C" void module_main();

namespace module {

// The kernel call: see platform/modules/services.h.
std::uint32_t kernel_call(std::uint32_t id, std::uint32_t p0, std::uint32_t p1, std::uint32_t p2);

// A numbered request of the platform, with the arguments of its call: numbers and pointers.
template <typename... Arguments>
requires(std::is_scalar_v<Arguments>&&...) std::int32_t
    request(std::uint32_t id, Arguments... arguments) {
    const dxi::Words words = dxi::to_words(arguments...);
    const bool has_more = (dxi::kWordsOf<Arguments> + ... + 0) > 2;
    const std::uint32_t more = has_more ? dxi::to_word(&words[2]) : kDxiNoWords;
    return static_cast<std::int32_t>(kernel_call(id, words[0], words[1], more));
}

// For requests that take a callback and its dispatcher.
void dispatch(std::uint32_t function, std::uint32_t a, std::uint32_t b, std::uint32_t c,
              std::uint32_t d, std::uint32_t e);

}  // namespace module
