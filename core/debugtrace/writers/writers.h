// Writes into the hardware trace. From any thread or interrupt; no lock is taken and nobody waits.
// What may be written is set through core/debugtrace/tracer.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>

#include "core/debugtrace/writers/state.h"

enum tracer_event : std::uint32_t {
    kTracerClockSwitched = 2,     // clock, on, references
    kTracerClockFrequency = 3,    // clock, Hz
    kTracerSourceSwitched = 4,    // source, on, voltage corner
    kTracerSourceFrequency = 5,   // source, Hz
    kTracerClockState = 7,        // clock, on, references, Hz
    kTracerPowerDomainState = 8,  // domain, on, references
    kTracerCpuLevel = 9,          // kHz, bus value
    kTracerDiagConnected = 11,
    kTracerStarted = 104,
};

namespace tracer {
bool write_event(std::uint32_t id, std::initializer_list<std::uint32_t> words);
}

// False when the event is off, or the trace has not taken it.
inline bool tracer_swevent_data(std::uint32_t id, std::initializer_list<std::uint32_t> words) {
    return tracer_swevent_is_on(id) && tracer::write_event(id, words);
}
inline bool tracer_swevent(std::uint32_t id) { return tracer_swevent_data(id, {}); }

// Of `tracer_register_client`.
struct tracer_client {
    tracer_client* next;
    std::uint32_t entity;
    std::uint32_t option;
};
static_assert(sizeof(tracer_client) == 12);

// One record of the client's entity from these pieces.
bool tracer_write_data(const tracer_client& client, std::uint8_t option,
                       std::span<const std::span<const std::uint8_t>> pieces);

// A slot's stimulus port for one writer; -1 when all are in use.
int tracer_port_claim();
void tracer_port_release(int slot);
