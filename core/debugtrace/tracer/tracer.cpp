#include "core/debugtrace/tracer/tracer.h"

#include <algorithm>
#include <utility>

#include "core/debugtrace/blocks/blocks.h"
#include "core/debugtrace/tracer/board.h"
#include "core/debugtrace/tracer/requests.h"
#include "core/kernel/static_mutex.h"
#include "core/services/timetick/system_timer.h"
#include "platform/kernel/kernel.h"

namespace {

constexpr std::uint8_t kEntities[] = {kTracerEntityNone, kTracerEntityEvent, kTracerEntityUlog,
                                      kTracerEntityProfile, kTracerEntityDiag};
constexpr std::pair<std::uint8_t, std::uint8_t> kBootEvents[] = {
    {11, 17}, {46, 54}, {70, 80}, {96, 104}};
constexpr auto kClock = dbgss_clock_holder::kTracer;

tracer_state_type& state = tracer_state;
StaticMutex mutex;
DalDeviceHandle* ports = nullptr;
DalDeviceHandle* timer = nullptr;
std::uint32_t timer_khz = 0;
bool has_commands = false;

// Whoever registers may hold any lock, so the records come from here, not from a heap.
std::array<tracer_client, 16> clients;
tracer_client* free_clients = nullptr;

// ---- The start

void alloc_list_init() {
    free_clients = nullptr;
    for (tracer_client& client : clients) client.next = std::exchange(free_clients, &client);
}

void tracer_boot_config() {
    state.events.reset();
    if ((dbgss_boot_request() & kDbgssBootSoftwareEvents) == 0) return;
    for (const auto& [first, last] : kBootEvents) {
        for (unsigned id = first; id <= last; ++id) state.events.set(id);
    }
    state.output = 1;
}

void tracer_timer_init() {
    state.has_time = false;
    timer_khz = 0;
    if (timer == nullptr && DalSys_DeviceAttachByName("SystemTimer", &timer) != kDalOk) return;
    std::uint32_t hz = 0;
    if (dal_call(timer, &SystemTimerInterface::get_frequency, &hz) == kDalOk) timer_khz = hz / 1000;
}

int tracer_stm_attach() {
    return DalSys_DeviceAttachEx(nullptr, kTracePortsId, kTracePortsVersion, &ports);
}

bool obtain_ports() {
    std::uint8_t next = 0;
    const auto allocate = [&](std::uint8_t& port) {
        const int result = dal_call(ports, &TracePortsInterface::allocate, &next);
        port = next++;
        return result == kDalOk;
    };
    const auto free = [](std::uint8_t port) { dal_call(ports, &TracePortsInterface::free, port); };

    if (!allocate(state.main_port)) return false;
    if (!allocate(state.second_port)) {
        free(state.main_port);
        return false;
    }
    for (unsigned slot = 0; slot < state.slot_ports.size(); ++slot) {
        if (allocate(state.slot_ports[slot])) state.free_slots |= 1u << slot;
    }
    if (state.free_slots != 0) return true;
    free(state.main_port);
    free(state.second_port);
    return false;
}

// ---- The masks

bool has_work() { return state.entities.any() || state.events.any(); }

// Gives the bits of `which` that state. The clock runs while there is something to write.
template <std::size_t kBits>
tracer_result set_bits(std::bitset<kBits>& mask, const std::bitset<kBits>& which, bool on) {
    const Lock lock(mutex);
    const std::bitset<kBits> wanted = on ? mask | which : mask & ~which;
    if (wanted == mask) return kTracerUnchanged;
    if (on && tracer_output_is_on() && !dbgss_clock_hold(kClock)) return kTracerNoClock;
    mask = wanted;
    if (!tracer_output_is_on() || !has_work()) dbgss_clock_release(kClock);
    return on && !tracer_output_is_on() ? kTracerNotActive : kTracerDone;
}

}  // namespace

void tracer_init() {
    const Lock lock(mutex);
    if (state.is_up) return;
    state.output = 0;
    state.entities.reset();
    tracer_boot_config();
    alloc_list_init();
    if (!std::exchange(has_commands, true)) tracer_commands_register();
    tracer_timer_init();
    state.is_up = tracer_stm_attach() == kDalOk;
}

bool tracer_start() {
    tracer_init();
    {
        const Lock lock(mutex);
        if (state.is_up && !state.has_ports) state.has_ports = obtain_ports();
    }
    return tracer_swevent(kTracerStarted);
}

tracer_result tracer_set_output(std::uint8_t wanted) {
    if (!state.is_up) return kTracerNotUp;
    const Lock lock(mutex);
    if (wanted == state.output) return kTracerUnchanged;
    const bool runs = wanted == 1 && has_work();
    if (runs && !dbgss_clock_hold(kClock)) return kTracerNoClock;
    state.output = wanted;
    if (wanted != 1) dbgss_clock_release(kClock);
    return wanted == 1 && !runs ? kTracerNotActive : kTracerDone;
}

tracer_result tracer_set_entity(std::uint8_t entity, std::uint8_t wanted) {
    if (!state.is_up) return kTracerNotUp;
    std::bitset<256> which;
    for (const std::uint8_t each : kEntities) {
        if (each == entity || entity == kTracerAllEntities) which.set(each);
    }
    return which.none() ? kTracerBadId : set_bits(state.entities, which, wanted == 1);
}

tracer_result tracer_set_swevent(std::uint32_t id, std::uint8_t wanted) {
    if (!state.is_up) return kTracerNotUp;
    std::bitset<128> which;
    for (std::uint32_t each = 1; each < kTracerEvents; ++each) {
        if (each == id || id == kTracerAllEvents) which.set(each);
    }
    return which.none() ? kTracerBadId : set_bits(state.events, which, wanted == 1);
}

tracer_result tracer_set_time_stamps(bool on) {
    if (!state.is_up) return kTracerNotUp;
    const Lock lock(mutex);
    if (on == state.has_time) return kTracerUnchanged;
    if (timer_khz == 0) return kTracerNoClock;
    state.has_time = on;
    return kTracerDone;
}

std::uint32_t tracer_timer_khz() { return timer_khz; }

int tracer_register_client(tracer_client** handle, std::uint8_t entity, std::uint32_t option) {
    *handle = nullptr;
    if (entity == kTracerEntityReserved) return 1;
    if (!state.is_up) tracer_init();
    const kernel::InterruptLock lock;
    if (!state.is_up || free_clients == nullptr) return 1;
    *handle = std::exchange(free_clients, free_clients->next);
    **handle = {nullptr, entity, option};
    return 0;
}

void tracer_unregister_client(tracer_client* handle) {
    if (handle == nullptr) return;
    const kernel::InterruptLock lock;
    handle->next = std::exchange(free_clients, handle);
}
