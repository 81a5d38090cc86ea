// A loaded module as a client of the service, for its tests and its benchmark.
#pragma once

#include "core/kernel/module/testing.h"
#include "dataservices/location/dxi/dxi.h"
#include "dataservices/location/engine/testing.h"

namespace testing_location {

// After `modem::start`, inside `testing_kernel::run`.
inline void start_for_modules() {
    testing_module::start({});
    ipc_router_init();
    pcx_fw_init();
    start_clocks();
    set_clock();
    init_location_hal_test();
}

// Its dispatcher is the guest's routine, which hands the test the callback's address and arguments.
// The addresses of its callbacks are only names: each is the routine's plus the callback's number.
struct Module : testing_module::Guest {
    enum Callback : std::uint32_t {
        kCapabilities = 1,
        kResponse,
        kCollective,
        kTracking,
        kBatching,
        kBreach,
        kSingleShot,
        kGnssData,
        kMetaData,
        kNmea,
    };

    // The answer; `client` is the new one.
    std::int32_t init(std::uint32_t size = 48, std::uint32_t last = kNmea) {
        std::array<std::uint32_t, 12> table{size};
        for (std::uint32_t i = 1; i <= last; ++i) table[i] = memory->routine + i;
        table[11] = 0xBAD;
        std::uint32_t* out = put(0u);
        const std::int32_t result = ask(kDxiLocInit, out, put(table), memory->routine);
        if (result == 0) client = *out;
        return result;
    }
    std::int32_t set_buffer(std::uint32_t size = sizeof memory->buffer) {
        return ask(kDxiLocSetUserBuffer, client, memory->buffer, size);
    }
    // For a request whose last argument is where the id goes; `id` gets it.
    template <typename... Arguments>
    std::int32_t start(dxi_loc_request what, Arguments... arguments) {
        std::uint32_t* out = put(0u);
        const std::int32_t result = ask(what, client, arguments..., out);
        id = *out;
        return result;
    }
    std::int32_t track(std::uint32_t interval_ms = 1000) {
        return start(kDxiLocStartTracking, put(dxi_loc_track_options{12, interval_ms, 0}));
    }

    Callback called() const { return Callback{calls.back()[0] - memory->routine}; }

    std::uint32_t client = 0, id = 0;
};

}  // namespace testing_location
