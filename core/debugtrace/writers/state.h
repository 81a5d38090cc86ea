// What the writers test. The tracer changes it under its mutex; the tests take no lock.
#pragma once

#include <array>
#include <atomic>
#include <bitset>
#include <cstdint>

inline constexpr std::uint32_t kTracerEvents = 120;

struct tracer_state_type {
    bool is_up = false;
    bool has_ports = false;
    bool has_time = false;  // records carry one
    std::uint8_t output = 0;
    std::bitset<256> entities;
    std::bitset<128> events;

    std::uint8_t main_port = 0;    // for events
    std::uint8_t second_port = 0;  // for data that finds no slot
    std::array<std::uint8_t, 4> slot_ports{};
    std::atomic<std::uint32_t> free_slots = 0;  // a bit each
};
extern tracer_state_type tracer_state;

inline bool tracer_output_is_on() { return tracer_state.is_up && tracer_state.output == 1; }
inline bool tracer_entity_is_on(std::uint8_t entity) {
    return tracer_state.is_up && tracer_state.entities[entity];
}
inline bool tracer_swevent_is_on(std::uint32_t id) {
    return id < kTracerEvents && tracer_state.events[id] && tracer_state.is_up;
}
