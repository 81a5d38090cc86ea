#include "core/debugtrace/writers/writers.h"

#include <bit>

#include "platform/hw/trace/trace.h"
#include "platform/kernel/kernel.h"

namespace {

bool write(const hw::trace::Head& head, hw::trace::Pieces pieces) {
    if (!tracer_output_is_on() || !tracer_state.has_ports) return false;
    const kernel::InterruptLock in_one_piece;
    return hw::trace::write(head, pieces);
}

}  // namespace

constinit tracer_state_type tracer_state;

bool tracer::write_event(std::uint32_t id, std::initializer_list<std::uint32_t> words) {
    const std::span<const std::uint8_t> payload[] = {
        {reinterpret_cast<const std::uint8_t*>(words.begin()), 4 * words.size()}};
    return write({.is_event = true,
                  .has_time = tracer_state.has_time,
                  .port = tracer_state.main_port,
                  .number = static_cast<std::uint8_t>(id),
                  .option = 0},
                 payload);
}

bool tracer_write_data(const tracer_client& client, std::uint8_t option,
                       std::span<const std::span<const std::uint8_t>> pieces) {
    const auto entity = static_cast<std::uint8_t>(client.entity);
    if (!tracer_entity_is_on(entity)) return false;
    const int slot = tracer_port_claim();
    const bool written =
        write({.is_event = false,
               .has_time = tracer_state.has_time,
               .port = slot < 0 ? tracer_state.second_port : tracer_state.slot_ports[slot],
               .number = entity,
               .option = option},
              pieces);
    tracer_port_release(slot);
    return written;
}

int tracer_port_claim() {
    for (std::uint32_t free = tracer_state.free_slots; free != 0;) {
        if (tracer_state.free_slots.compare_exchange_weak(free, free & (free - 1))) {
            return std::countr_zero(free);
        }
    }
    return -1;
}

void tracer_port_release(int slot) {
    if (slot >= 0) tracer_state.free_slots |= 1u << slot;
}
