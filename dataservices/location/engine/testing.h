// For tests that reach the modem's location engine.
#pragma once

#include <gtest/gtest.h>

#include <functional>
#include <string>
#include <vector>

#include "core/mproc/pcx/testing.h"
#include "core/storage/efs/testing.h"
#include "dataservices/location/task/testing.h"
#include "platform/flash/testing.h"
#include "platform/modem/idl/loc.h"

namespace testing_location {

using testing_kernel::sleep_ms;

inline void script(const std::string& text) { testing_pcx::script(text.c_str()); }

// The modem sends this indication to every client of the service.
template <typename Indication>
void send(std::uint16_t id, const Indication& indication) {
    std::vector<std::uint8_t> bytes(8192);
    std::uint32_t length = 0;
    ASSERT_EQ(kPcxOk,
              pcx_idl_message_encode(kLocService, kPcxIndication, id, &indication,
                                     sizeof indication, bytes.data(), bytes.size(), &length));
    std::string step = "send loc " + std::to_string(id) + " ";
    for (std::uint32_t i = 0; i < length; ++i)
        step += {"0123456789ABCDEF"[bytes[i] >> 4], "0123456789ABCDEF"[bytes[i] & 15]};
    script(step);
}

inline void send_sentence(const std::string& text) {
    loc_nmea_ind indication{};
    indication.extended_present = text.size() >= sizeof indication.sentence;
    text.copy(indication.extended_present ? indication.extended : indication.sentence, text.size());
    send(kLocNmea, indication);
}

inline void configure(const std::string& text) {
    testing_efs::put("/location/location.conf", text);
}

inline void set_clock() {
    const time_julian_type now{2024, 3, 9, 12, 0, 0, 0};
    ASSERT_TRUE(time_set_julian(&now));
}

// On a new flash folder, with the modem and a clock that is set. Once a process.
inline void run(const std::function<void()>& body) {
    const testing_flash::Folder folder;
    testing_pcx::run([&] {
        start_clocks();
        set_clock();
        body();
    });
}

}  // namespace testing_location
