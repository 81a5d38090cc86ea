// "/clk/cpu", which everybody votes on, and "/clk/cpu.test", which overrules it.
#include <algorithm>

#include "core/power/npa/query.h"
#include "core/systemdrivers/clock/image.h"

namespace {

ClockImageCtxt& image = clock_image;

constexpr std::uint32_t kCpu = 0;  // indexes of the resources
constexpr std::uint32_t kTest = 1;
constexpr char kCpuName[] = "/clk/cpu";

extern npa_resource_definition resources[2];

std::uint32_t present_khz() { return clock_khz(*image.config); }

// A level that was not asked for through "/clk/cpu".
void tell_present_level() {
    npa_resource* cpu = resources[kCpu].handle;
    npa_assign_resource_state(cpu, std::min(present_khz(), cpu->active_max));
}

void switch_to(const ClockMuxConfigType& level, std::uint32_t request) {
    const int result = clock_cpu_switch(level);
    if (result != kClockOk) ERR_FATAL("ClockApps.c", __LINE__, request, level.hz, result);
}

// ---- The start

void start_cpu() {
    const ClockImageBSPType& board = *image.board;
    image.rail = npa_create_sync_client(board.rail, "CPU", NPA_CLIENT_SUPPRESSIBLE, board.rail_data,
                                        nullptr);
    image.clock = clock_find(board.clock);
    if (image.rail == nullptr || image.clock == nullptr) {
        ERR_FATAL("ClockApps.c", __LINE__, image.rail, image.clock, 0);
    }
    ClockDomainNode& domain = *image.clock->domain;
    const ClockMuxConfigType& boot = image.level(board.boot_level);
    npa_issue_scalar_request(image.rail, boot.corner);
    {
        ClockLock lock;
        int result = clock_domain_switch(domain, boot);
        if (result == kClockOk) result = clock_enable(*image.clock);
        if (result != kClockOk) ERR_FATAL("ClockApps.c", __LINE__, boot.hz, result, 0);
        domain.vote = {boot.corner, ClockNeed::kSuppressible};
        image.config = &boot;
    }
    switch_to(image.level(board.run_level), 0);
}

// ---- Requests

// The first level that is fast enough, but none above the limit, which may lie between two.
const ClockMuxConfigType& level_for(std::uint32_t khz) {
    const std::uint32_t most = resources[kCpu].handle->active_max;
    const ClockMuxConfigType& wanted = clock_cpu_level_for(std::min(khz, most));
    if (clock_khz(wanted) <= most) return wanted;
    const ClockMuxConfigType* below = clock_cpu_level_at(kCornerCount - 1, most);
    return below != nullptr ? *below : image.level(image.lowest);
}

// Who limits the processor limits the test too.
void switch_test_to(std::uint32_t khz) { switch_to(level_for(khz), khz); }

std::uint32_t set_cpu(npa_client* client, std::uint32_t khz) {
    if (client->type == NPA_CLIENT_RESERVED2) {
        start_cpu();
        return present_khz();
    }
    if ((image.flags & kCpuTestMode) != 0) {
        if (client->type == NPA_CLIENT_LIMIT_MAX) {
            switch_test_to(resources[kTest].handle->active_state);
        }
        return present_khz();
    }
    const bool highest = image.flags != 0;
    switch_to(highest ? image.level(image.highest) : level_for(khz), khz);
    return present_khz();
}

std::uint32_t set_test(npa_client* client, std::uint32_t khz) {
    if (client->type == NPA_CLIENT_RESERVED2) return khz;
    if (khz != 0) {
        image.flags |= kCpuTestMode;
        switch_test_to(khz);
        tell_present_level();
    } else {
        image.flags &= ~kCpuTestMode;
        npa_issue_impulse_request(image.impulse);
    }
    return khz;
}

std::uint32_t set(npa_resource* resource, npa_client* client, std::uint32_t state) {
    return resource->index == kCpu ? set_cpu(client, state) : set_test(client, state);
}

// ---- Queries

std::uint32_t answer(npa_query_result* result, std::uint32_t value) {
    *result = {kNpaQueryState, 0, {value}};
    return kNpaQueryOk;
}

std::uint32_t query(npa_resource*, std::uint32_t id, npa_query_result* result) {
    const std::uint32_t count = image.highest - image.lowest + 1;
    if (id >= kClockCpuLevel && id < kClockCpuLevelCount) {
        const std::uint32_t index = id - kClockCpuLevel;
        if (index >= count) return kNpaQueryUnsupported;
        return answer(result, clock_khz(image.level(image.lowest + index)));
    }
    if (id >= kClockCpuLevelAtCorner && id < kClockCpuLevelAtCorner + kCornerCount) {
        const ClockMuxConfigType* level = clock_cpu_level_at(id - kClockCpuLevelAtCorner);
        return level != nullptr ? answer(result, clock_khz(*level)) : kNpaQueryUnsupported;
    }
    switch (id) {
        case kClockCpuLevelCount:
            return answer(result, count);
        case kClockCpuLowest:
            return answer(result, clock_khz(image.level(image.lowest)));
        case kClockCpuCorner:
            return answer(result, image.config->corner);
        case kClockCpuBoardByte:
            return answer(result, image.board->query_byte);
        default:
            return kNpaQueryUnsupported;
    }
}

// ---- Definitions

npa_resource_definition resources[] = {
    {.name = kCpuName,
     .units = "KHz",
     .plugin = &npa_max_plugin,
     .attributes = kNpaImpulseForces,
     .query = query},
    {.name = "/clk/cpu.test",
     .units = "KHz",
     .plugin = &npa_max_plugin,
     .attributes = kNpaSingleClient,
     .query = query},
};
npa_node_dependency rail;
npa_node_definition node = {.name = "/node/clk/cpu",
                            .driver = set,
                            .dependency_count = 1,
                            .dependencies = &rail,
                            .resource_count = 2,
                            .resources = resources};

void created(void*, std::uint32_t, void*, std::uint32_t) {
    image.impulse =
        npa_create_sync_client(kCpuName, "/clk/cpu/impulse", NPA_CLIENT_IMPULSE, 0, nullptr);
    if (!image.test_at_start) return;
    const ClockMuxConfigType& before = *image.config;
    clock_cpu_self_test();
    switch_to(before, 0);  // nobody has voted yet
    tell_present_level();
}

}  // namespace

void clock_cpu_define() {
    const std::uint32_t highest = clock_khz(image.level(image.highest));
    resources[kCpu].max = resources[kTest].max = highest;
    rail.name = image.board->rail;
    const std::uint32_t initial[] = {highest, 0};
    npa_define_node(&node, initial, created, nullptr);
}

int clock_processor_at_voltage(DalDeviceHandle*, std::uint32_t enable, std::uint32_t* hz) {
    npa_resource* cpu = resources[kCpu].handle;
    if (cpu == nullptr || image.impulse == nullptr) return kClockFailed;
    int result = kClockOk;
    if (enable == 1) {
        npa_resource_lock(cpu);
        const ClockMuxConfigType* level = clock_cpu_level_at(image.config->corner, cpu->active_max);
        if (level != nullptr) result = clock_cpu_switch(*level);
        if (result == kClockOk) tell_present_level();
        npa_resource_unlock(cpu);
    } else {
        npa_issue_impulse_request(image.impulse);
    }
    if (hz != nullptr) *hz = image.config->hz;
    return result;
}
