// A handle and its two services: positions.cpp asks the modem itself, sentences.cpp is a client of
// the location services.
#pragma once

#include <cstdint>

#include "core/kernel/signals.h"
#include "m2m/m2mb/gnss/gnss.h"
#include "m2m/m2mb/list/handles.h"
#include "m2m/m2mb/modem/modem.h"
#include "m2m/m2mb/os/owned.h"

struct M2MB_GNSS_T {
    struct Sentence {
        char text[300];
    };
    struct EngineBuffer {
        std::uint8_t bytes[500];
    };

    m2mb::ModemClient client;
    M2MB_GNSS_CALLBACK callback;
    void* user_data;
    bool is_in_call;

    bool session_runs;
    std::uint64_t events;                      // that are registered with the modem
    bool position_busy;                        // its callback runs
    m2mb::Ptr<M2MB_GNSS_POSITION_T> position;  // while that service is enabled

    std::uint32_t engine_client;
    bool nmea_busy;
    m2mb::Ptr<Sentence> sentence;  // while that service is enabled
    bool nmea_running;
    std::uint32_t tracking_session;
    kron_signal_t* start_answered;  // while somebody waits for it
    bool start_refused;
    m2mb::Ptr<EngineBuffer> engine_buffer;
};

namespace gnss {

// Its mutex also guards the busy flags and the buffers. It is not held across a callback, or a wait
// for the modem.
extern m2mb::HandleList<M2MB_GNSS_T> handles;

// Allocates a service's buffer unless it is there; frees it unless a callback has it.
template <typename Buffer>
[[nodiscard]] bool provide(m2mb::Ptr<Buffer>& buffer) {
    if (buffer == nullptr) buffer = m2mb::make<Buffer>();
    return buffer != nullptr;
}
template <typename Buffer>
[[nodiscard]] bool withdraw(m2mb::Ptr<Buffer>& buffer, const bool& is_busy) {
    const ::Lock lock(handles.mutex);
    if (!is_busy) buffer.reset();
    return buffer == nullptr;
}

[[nodiscard]] bool open_client(M2MB_GNSS_T& handle);
[[nodiscard]] bool enable_positions(M2MB_GNSS_T& handle);
[[nodiscard]] bool disable_positions(M2MB_GNSS_T& handle);
bool start_positions(M2MB_GNSS_T& handle);
bool stop_positions(M2MB_GNSS_T& handle);

}  // namespace gnss

int m2mb_gnss_location_start(M2MB_GNSS_T* handle);
int m2mb_gnss_location_stop(M2MB_GNSS_T* handle);
