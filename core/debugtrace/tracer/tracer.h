// The software tracer: which events and entities are written (core/debugtrace/writers), and whether
// any are. For threads, unless a line says more. docs/trace.md lists its diagnostic commands;
// core/debugtrace/control has its tests.
#pragma once

#include <cstdint>

#include "core/debugtrace/writers/writers.h"

enum tracer_result : std::uint8_t {
    kTracerDone = 0,
    kTracerUnchanged = 1,
    kTracerNotActive = 2,  // done, but the output is off, or it has nothing to write
    kTracerNoClock = 129,
    kTracerNotUp = 130,
    kTracerBadId = 131,
};

enum tracer_entity : std::uint8_t {
    kTracerEntityNone = 0,
    kTracerEntityEvent = 1,
    kTracerEntityReserved = 2,
    kTracerEntityUlog = 11,
    kTracerEntityProfile = 12,
    kTracerEntityDiag = 13,
    kTracerAllEntities = 255,
};
inline constexpr std::uint32_t kTracerAllEvents = 0xFFFFFFFF;

void tracer_init();   // start-up row `dbgss`; tries again while the tracer is not up
bool tracer_start();  // row `tracer_simple`: obtains the ports. Whether its event was written.

// A state of 1 is on, any other off.
tracer_result tracer_set_output(std::uint8_t state);
tracer_result tracer_set_entity(std::uint8_t entity, std::uint8_t state);
tracer_result tracer_set_swevent(std::uint32_t id, std::uint8_t state);
tracer_result tracer_set_time_stamps(bool on);
std::uint32_t tracer_timer_khz();  // 0: there are no time stamps

// 0, or 1 and a null handle. Once the tracer is up these two take no lock, so they may be called
// with any lock held.
int tracer_register_client(tracer_client** handle, std::uint8_t entity, std::uint32_t option);
void tracer_unregister_client(tracer_client* handle);
