/*
 * Builds the driver's nodes for sources, domains, clocks and power domains, once, from the board's
 * properties, the HAL's tables and the state the hardware is found in. Registers are mapped first,
 * since the builders read the hardware. Sources come before domains, because a domain looks up the
 * source its mux selects, and the board's flags come after all nodes, because they are matched by
 * name. Only then do the voltage, image and random number parts start, and the self test if the
 * board wants it. A missing property or an empty table is fatal.
 */
#include "core/systemdrivers/clock/start.h"

#include <algorithm>
#include <cstring>

#include "core/memory/heap.h"
#include "core/systemdrivers/chip/register_mapping.h"
#include "core/systemdrivers/clock/image.h"
#include "core/systemdrivers/clock/nodes.h"
#include "core/systemdrivers/clock/prng.h"
#include "core/systemdrivers/properties/properties.h"
#include "platform/hw/clock_controller.h"

ClockDriverCtxt clock_driver_context;

namespace {

ClockDriverCtxt& driver = clock_driver_context;

constexpr std::uint32_t kTestLogBytes = 0x10000;
constexpr std::uint8_t kNoIndex = 255;

// The cast is unchecked: the caller must name the type that the property really holds.
template <typename Structure>
const Structure* board_data(const DalPropHandle& board, const char* name) {
    DalPropVar value;
    if (DalSys_GetPropertyValue(board, name, 0, &value) != kDalOk) CLOCK_FATAL(name, 0, 0);
    return static_cast<const Structure*>(value.structure);
}

// The memory comes zeroed, and the builders rely on it: flags, counts and pointers that they do
// not set start as 0 or null. A count of 0 is fatal too.
template <typename Node>
Node* allocate(std::uint32_t count) {
    void* nodes = count != 0 ? heap::calloc(count, sizeof(Node)) : nullptr;
    if (nodes == nullptr) CLOCK_FATAL(count, sizeof(Node), 0);
    return static_cast<Node*>(nodes);
}

void map_registers() {
    DalDeviceHandle* mapping;
    std::uint32_t base = 0;
    int result = DalSys_DeviceAttach(kRegisterMappingId, &mapping);
    if (result == kDalOk) {
        result =
            dal_call(mapping, &RegisterMappingInterface::map_physical, hw::kClockController, &base);
        // Detached whether or not the mapping worked; the one check below covers both results.
        DalSys_DeviceDetach(mapping);
    }
    if (result != kDalOk) CLOCK_FATAL(result, 0, 0);
    hal_set_base(base);
}

// ---- Flags

void set_flags(const ClockInitFlag& flag) {
    const auto set = [&](auto nodes) {
        for (auto& node : nodes) {
            if (std::strcmp(node.name, flag.name) == 0) node.flags |= flag.flags;
        }
    };
    switch (flag.type) {
        case kClockNode:
            return set(driver.all_clocks());
        case kDomainNode:
            // A domain is addressed by the name of one of its clocks.
            if (const ClockNode* clock = clock_find(flag.name)) clock->domain->flags |= flag.flags;
            return;
        case kSourceNode:
            return set(driver.all_sources());
        case kPowerDomainNode:
            return set(driver.all_power_domains());
        default:
            clock_note(true, "ClockInitFlags contains invalid node type.");
    }
}

void set_all_flags(const ClockInitFlag* flags) {
    for (; flags->type != 0; ++flags) set_flags(*flags);
}

// ---- Sources

// What the hardware runs at, or else the first that the board knows.
const ClockSourceFreqConfigType* present_config(const ClockSourceNode& source) {
    const HalSource& hardware = hal_source(source.id);
    const HalPllConfig pll = hal(hardware.control, &HalSourceControl::configuration, hardware);
    const ClockSourceFreqConfigType* first = source.board->frequencies;
    // Null when the board lists no frequencies. If the hardware reports no parent, the first entry
    // is taken as it stands.
    if (first == nullptr || pll.parent == kNoSource) return first;
    for (const auto* config = first; config->hz != 0; ++config) {
        if (config->pll == pll) return config;
    }
    clock_note(true, "Unable to match source[%s] detected HW state with BSP frequency config.",
               source.name);
    // The source then starts without a configuration, and domains fed by it get none either.
    return nullptr;
}

// Picks the first entry that fits this chip; a row with 0 Hz ends the table. A board without
// calibrations is accepted here and gives null, on which set_up fails, but a table with no fitting
// row is fatal.
const ClockSourceFreqConfigType* calibration_of(const ClockSourceConfigType& board) {
    if (board.calibrations == nullptr) return nullptr;
    const ClockSourceCalibrationType* calibration = board.calibrations;
    while (calibration->start.hz != 0 && !chip_fits(calibration->chips, driver.chip)) ++calibration;
    if (calibration->start.hz == 0) CLOCK_FATAL(board.id, driver.chip.id, driver.chip.version);
    return &calibration->start;
}

void build_sources(const ClockSourceConfigType* board) {
    while (board[driver.source_count].id != kNoSource) ++driver.source_count;
    driver.sources = allocate<ClockSourceNode>(driver.source_count);
    // Marks ids that the board does not list. The row numbers are stored in a byte, so the table
    // must stay shorter than 255 rows.
    std::fill(std::begin(driver.source_index), std::end(driver.source_index), kNoIndex);
    for (std::uint32_t i = 0; i < driver.source_count; ++i) {
        const std::uint32_t id = board[i].id;
        if (id >= kClockSourceCount) CLOCK_FATAL(id, i, 0);
        ClockSourceNode& source = driver.sources[i];
        source.id = id;
        source.name = board[i].name;
        // The nodes point into the board's table, which must therefore stay in place as long as
        // the driver.
        source.board = &board[i];
        source.config = present_config(source);
        source.calibration = calibration_of(board[i]);
        driver.source_index[id] = static_cast<std::uint8_t>(i);
        if (id == kCrystal) driver.crystal = static_cast<std::uint8_t>(i);
    }
    // A second pass, since a parent may stand behind its child in the table and could not be found
    // during the first.
    for (ClockSourceNode& source : driver.all_sources()) {
        if (source.config != nullptr) source.parent = clock_find_source(source.config->pll.parent);
    }
}

// ---- Domains and their clocks

void detect(ClockDomainNode& domain) {
    const HalMuxConfig mux =
        hal(domain.hal->control, &HalDomainControl::configuration, *domain.hal);
    domain.source = clock_find_source(mux.source);
    if (domain.source == nullptr || domain.source->config == nullptr) return;
    const std::uint32_t hz = clock_mux_hz(mux, domain.source->config->hz);
    const ClockMuxConfigType* entry = domain.plan;
    while (entry != nullptr && entry->hz != 0 && entry->hz != hz) ++entry;
    if (entry != nullptr && entry->hz != 0) domain.config = entry;
}

void build_domains() {
    driver.domain_count = kHalDomains.size();
    driver.domains = allocate<ClockDomainNode>(driver.domain_count);
    // Counted beforehand so that all clocks fit in one array, domain after domain; the state log
    // uses the position there as the clock's number.
    for (const HalDomain& hardware : kHalDomains) driver.clock_count += hardware.clocks.size();
    driver.clocks = allocate<ClockNode>(driver.clock_count);
    ClockNode* clock = driver.clocks;
    for (std::uint32_t i = 0; i < driver.domain_count; ++i) {
        ClockDomainNode& domain = driver.domains[i];
        domain.hal = &kHalDomains[i];
        domain.plan = kHalDomains[i].plan;
        detect(domain);
        if (kHalDomains[i].clocks.empty()) {
            clock_note(true, "HAL_clk_GetNextClockInDomain returned 0 (ClockDomain Index: %lu).",
                       i);
        }
        for (const HalClock& hardware : kHalDomains[i].clocks) {
            *clock++ = {hardware.name, &hardware, 0, 0, &domain};
        }
    }
}

void build_power_domains() {
    driver.power_domain_count = kHalPowerDomains.size();
    driver.power_domains = allocate<ClockPowerDomainNode>(driver.power_domain_count);
    for (std::uint32_t i = 0; i < driver.power_domain_count; ++i) {
        driver.power_domains[i] = {kHalPowerDomains[i].name, &kHalPowerDomains[i], 0, 0, false};
    }
}

}  // namespace

int clock_driver_init(DalDeviceHandle*) {
    // The source table doubles as the mark that the work is done. Errors returned before it is
    // built leave it null, so the next attach tries again.
    if (driver.sources != nullptr) return kDalOk;
    DalPropHandle board;
    int result = DalSys_GetPropertyHandle(kClockDeviceId, &board);
    // Needed before the sources are built, as calibration_of chooses by chip.
    if (result == kDalOk) result = chip_version_read(&driver.chip);
    if (result != kDalOk) return result;

    kron_pimutex_init(&driver.mutex);
    const auto& logs = *board_data<ClockLogDefaults>(board, "ClockLogDefaults");
    ULogFront_CreateLog(&driver.log, "Clock Log", logs.log_bytes, 0, 0);
    ulog_header(driver.log, "Content-Type: text/tagged-log-1.0;");
    driver.flags |= logs.flags;
    driver.test_at_start = logs.self_test;
    driver.test_log_bytes =
        logs.self_test_log_bytes != 0 ? logs.self_test_log_bytes : kTestLogBytes;
    driver.emulated = chip_is_emulated();

    map_registers();
    build_sources(board_data<ClockSourceConfigType>(board, "ClockSources"));
    build_domains();
    build_power_domains();
    set_all_flags(board_data<ClockInitFlag>(board, "ClockInitFlags"));

    clock_voltage_start();
    clock_image_start(board);
    clock_prng_hand_over();
    if (driver.test_at_start) clock_self_test();
    return kDalOk;
}
