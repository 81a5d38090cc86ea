// The driver's records, and what its parts do for each other. Everything here runs with the
// driver's mutex held (`ClockLock`), unless a line says otherwise.
#pragma once

#include <cstdint>
#include <span>

#include "core/debugtools/err.h"
#include "core/kernel/mutexes.h"
#include "core/power/npa/npa.h"
#include "core/systemdrivers/clock/clock.h"
#include "core/systemdrivers/clock/hal.h"

// Who needs a source or a domain: somebody always, or only while the processor runs.
enum class ClockNeed : std::uint8_t { kRequired, kSuppressible };
constexpr ClockNeed other(ClockNeed need) {
    return need == ClockNeed::kRequired ? ClockNeed::kSuppressible : ClockNeed::kRequired;
}

struct ClockVote {
    std::uint8_t corner = kCornerOff;
    ClockNeed need = ClockNeed::kRequired;
};

struct ClockReferences {
    std::uint32_t required = 0;
    std::uint32_t suppressible = 0;

    std::uint32_t& of(ClockNeed need) {
        return need == ClockNeed::kRequired ? required : suppressible;
    }
    bool any() const { return required != 0 || suppressible != 0; }
    // The stronger of the needs that there are.
    ClockNeed need() const {
        return required != 0 ? ClockNeed::kRequired : ClockNeed::kSuppressible;
    }
};

struct ClockDomainNode;

struct ClockNode {
    const char* name;
    const HalClock* hal;
    std::uint32_t references;
    std::uint32_t flags;  // `ClockFlag`
    ClockDomainNode* domain;
};

struct ClockSourceNode {
    std::uint32_t id;
    const char* name;
    const ClockSourceConfigType* board;
    npa_client* client;                       // of a source that is switched through a resource
    const ClockSourceFreqConfigType* config;  // null: unknown
    const ClockSourceFreqConfigType* calibration;
    ClockReferences references;
    std::uint32_t client_references;  // those that came through the device
    ClockVote vote;
    std::uint32_t flags;  // `ClockSourceFlag`
    std::uint32_t saved;  // the hardware's, while it is off
    ClockSourceNode* parent;
    bool runs;  // also without references, when it may not be switched off
};

struct ClockDomainNode {
    const ClockMuxConfigType* plan;  // null: another processor's
    const HalDomain* hal;
    const ClockMuxConfigType* config;  // of the plan, or made while running; null: none of them
    ClockReferences references;
    ClockVote vote;
    std::uint32_t flags;  // `ClockDomainFlag`
    ClockSourceNode* source;
};

struct ClockPowerDomainNode {
    const char* name;
    const HalPowerDomain* hal;
    std::uint32_t references;
    std::uint32_t flags;  // `ClockPowerDomainFlag`
    bool is_on;
};

// The corners that domains and sources need, counted, and the client that asks for the highest.
struct ClockVRegLevelType {
    std::uint32_t votes[kCornerCount];
    std::uint8_t corner;
    npa_client* client;
};

struct ClockImageCtxt;

struct ClockDriverCtxt {
    kron_mutex_t mutex;
    ULogHandle log;
    std::uint32_t flags;  // `ClockGlobalFlag`
    ULogHandle test_log;
    std::uint32_t test_log_bytes;
    ClockImageCtxt* image;
    std::uint32_t source_count;
    ClockSourceNode* sources;
    std::uint32_t domain_count;
    ClockDomainNode* domains;
    std::uint32_t clock_count;
    ClockNode* clocks;
    std::uint32_t power_domain_count;
    ClockPowerDomainNode* power_domains;
    ClockVRegLevelType required;
    ClockVRegLevelType suppressible;
    bool voltage_deferred;
    bool test_at_start;
    std::uint8_t crystal;                          // index of the source that "/xo/cxo" switches
    std::uint8_t source_index[kClockSourceCount];  // by id; 255: there is none

    // What the board's tables are filtered by.
    ChipVersion chip;
    bool emulated;

    std::span<ClockSourceNode> all_sources() const { return {sources, source_count}; }
    std::span<ClockDomainNode> all_domains() const { return {domains, domain_count}; }
    std::span<ClockNode> all_clocks() const { return {clocks, clock_count}; }
    std::span<ClockPowerDomainNode> all_power_domains() const {
        return {power_domains, power_domain_count};
    }
};
extern ClockDriverCtxt clock_driver_context;

struct ClockLock : Lock {
    ClockLock() : Lock(clock_driver_context.mutex) {}
};

#define CLOCK_FATAL(a, b, c) ERR_FATAL("ClockDriver.c", __LINE__, a, b, c)

template <typename... Arguments>
void clock_note(bool wanted, const char* format, Arguments... arguments) {
    if (wanted) ulog_print(clock_driver_context.log, format, arguments...);
}

// ---- voltage.cpp

void clock_vote(ClockVote& vote, std::uint32_t corner, ClockNeed need);
void clock_voltage_start();  // without the mutex

// ---- sources.cpp

ClockSourceNode* clock_find_source(std::uint32_t id);               // null: none
void clock_source_enable(ClockSourceNode& source, ClockNeed need);  // fatal if it does not run
// `keep`: it goes on running, only the count falls.
void clock_source_disable(ClockSourceNode& source, ClockNeed need, bool keep);
// 0, or -1: not while it runs.
int clock_source_configure(ClockSourceNode& source, const ClockSourceFreqConfigType& config);
// Sets up a PLL that was never set up, and leaves it off. 0 or -3.
int clock_source_prepare(ClockSourceNode& source, const ClockSourceFreqConfigType& config);

// ---- domains.cpp

int clock_domain_enable(ClockDomainNode& domain, ClockNeed need);
void clock_domain_disable(ClockDomainNode& domain, ClockNeed need, bool keep);
int clock_domain_switch(ClockDomainNode& domain, const ClockMuxConfigType& config);
// Takes the configuration over, which comes from the heap, also when it fails.
int clock_domain_switch_to_own(ClockDomainNode& domain, ClockMuxConfigType* config);
std::uint32_t clock_mux_hz(const HalMuxConfig& mux, std::uint32_t source_hz);
int clock_domain_hz(const ClockDomainNode& domain, std::uint32_t* hz);

// ---- clocks.cpp

ClockNode* clock_find(const char* name);  // null: none
int clock_enable(ClockNode& clock);
void clock_disable(ClockNode& clock);
int clock_set_frequency(ClockNode& clock, std::uint32_t frequency, std::uint32_t match,
                        std::uint32_t* result);

// ---- self_check.cpp, state_log.cpp

void clock_self_test();  // without the mutex
int clock_log_state(ULogHandle log, bool measured);

// ---- image.cpp

void clock_image_start(const struct DalPropHandle& board);  // without the mutex
