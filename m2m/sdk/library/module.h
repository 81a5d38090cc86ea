// What a customer's module begins with. Its program is `module_main`, which runs after the
// initialisers of static objects; when it returns, the module's other tasks and callbacks go on.
//
// It may call what these headers declare, except what is for the firmware alone, such as what
// starts their parts: that does not link.
//
//     m2m/m2mb/NAME/NAME.h     the module API: appmng, ati, atp, backup, crypto, fs, gnss, gpio,
//                              i2c, info, ipraw, net, os, pdp, power, rtc, secure_ms, sim, sms,
//                              socket, spi, ssl, trace, uart, usb; and os/hw_tmr.h
//     m2m/fota/api             updates: fota.h
//     m2m/lwm2m/api            the LwM2M agent: api.h
//     dataservices/iot_app     data calls: dss/dss.h; device_info/device_info.h;
//                              CoAP: coap/dxi_coap.h; power saving: psm/client/dxi_psm.h;
//                              the platform's LwM2M client: lwm2m/service/dxi_lwm2m.h
//     dataservices/netservice  start/dxi_net.h, socket/dxi_socket.h, dns/dxi_dns.h,
//                              httpc/dxi_httpc.h, mqtt/dxi_mqtt.h, ssl/requests/dxi_ssl.h
//     dataservices/location    positions: dxi/dxi_location.h
//     dataservices/netmgr      AT commands that the modem hands over: atfwd/atfwd.h
//     core                     pins, sensors, timers and clocks: see docs/devices.md;
//                              a USB channel: wiredconnectivity/hsusb/dxi/dxi_usb.h;
//                              as far as they name requests for them, storage/dxi_fs/dxi_fs.h,
//                              buses/uart/dxi_uart.h and buses/spi/dxi_spi.h
//     m2m/sdk/library          format.h, which makes texts; region.h; the secure world's objects:
//                              secure_objects.h
//
// Of the C library there are the functions of memory.cpp.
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
