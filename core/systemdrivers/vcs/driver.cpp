/*
 * Builds the voltage rails from the board's data when the device is first attached, and lets the
 * driver vote on a rail by its id. `vcs_init` attaches the device, which reads the board's
 * properties and either fills and defines one record per rail or, on an emulator, points the rail
 * names at an empty resource. The records sit in `vcs`, where the later start-up steps find them
 * to lift what the start still holds.
 */
#include <new>

#include "core/debugtools/err.h"
#include "core/memory/heap.h"
#include "core/systemdrivers/properties/properties.h"
#include "core/systemdrivers/vcs/rails.h"
#include "core/systemdrivers/vcs/vcs.h"

ULogHandle vcs_log;

namespace {

constexpr std::uint32_t kLogSize = 4096;
constexpr std::uint32_t kRailIds = 6;

// The power resources keep pointers into `rails`, so the array is neither moved nor freed once
// they are defined. An id without a rail has a null in `by_id`.
struct {
    VcsRail* rails;
    std::uint32_t count;
    VcsRail* by_id[kRailIds];
    bool has_no_rails;  // an emulator: everything succeeds
} vcs;

// ---- Start

bool is_emulator_without_rails(const DalPropHandle& board) {
    // Both conditions must hold: the property alone does not switch the rails off on a real chip.
    return dal_property_number(board, "VCSStubConfig", 0) == 1 && chip_is_emulated();
}

// Clients that ask for a rail by name still find a resource, so they need no case of their own for
// the emulator.
void define_empty_rails() {
    ulog_print(vcs_log, "VCS stub flag set: the rails are aliases of /dev/null");
    // The processor's own names of its rail lead to "/vdd/cx" already.
    constexpr const char* kNames[] = {"/vdd/cx", "/vdd/cx/active_floor", "/vdd/mx",
                                      "/vdd/mx/active_floor"};
    for (const char* name : kNames) npa_alias_resource("/dev/null", name, nullptr, nullptr);
    vcs.has_no_rails = true;
}

int define_rails(const VcsConfig& config) {
    ChipVersion chip;
    if (config.count == 0 || chip_version_read(&chip) != kDalOk) return kDalFailure;
    vcs.rails = static_cast<VcsRail*>(heap::calloc(config.count, sizeof(VcsRail)));
    if (vcs.rails == nullptr) return kDalFailure;
    vcs.count = config.count;
    for (std::uint32_t i = 0; i < config.count; ++i) {
        VcsRail& rail = *new (&vcs.rails[i]) VcsRail;
        const VcsRailConfig& board = config.rails[i];
        // The id becomes an index into `by_id`, so it must be 0 to 5.
        if (board.id >= kRailIds) ERR_FATAL("VCSDriver.c", __LINE__, board.id, 0, 0);
        if (vcs_rail_prepare(rail, board, chip) != 0) return kDalFailure;
        vcs.by_id[board.id] = &rail;
    }
    // Defined in a second pass: if no limits fit one of the rails, the start fails before a
    // resource of another exists.
    for (std::uint32_t i = 0; i < config.count; ++i) vcs_rail_define(vcs.rails[i]);
    return kDalOk;
}

int init(DalDeviceHandle*) {
    // The log handle doubles as the mark that the start has run, so a further attach does not
    // define the rails twice.
    if (vcs_log != nullptr) return kDalOk;  // resources stay for good
    DalPropHandle board;
    DalPropVar config;
    int result = DalSys_GetPropertyHandleByName("VCS", &board);
    if (result != kDalOk) return result;
    // The log comes before the rails because defining them already prints to it.
    ULogFront_CreateLog(&vcs_log, "VCS Log", dal_property_number(board, "VCSLogDefaults", kLogSize),
                        0, 0);
    ulog_header(vcs_log, "Content-Type: text/tagged-log-1.0;");
    if (is_emulator_without_rails(board)) {
        define_empty_rails();
        return kDalOk;
    }
    result = DalSys_GetPropertyValue(board, "VCSBSPConfig", 0, &config);
    if (result != kDalOk) return result;
    return define_rails(*static_cast<const VcsConfig*>(config.structure));
}

// ---- The device

int unsupported(DalDeviceHandle*) { return vcs.has_no_rails ? kDalOk : kVcsNotSupported; }

// An id of 6 or more or a corner of 10 or more is a bad argument; an id in range that the board
// does not use is not supported. `own` is null until the rail's resource has been created.
int set_corner(DalDeviceHandle*, std::uint32_t id, std::uint32_t corner) {
    if (vcs.has_no_rails) return kDalOk;
    if (id >= kRailIds || corner >= kCornerCount) return kVcsBadArgument;
    VcsRail* rail = vcs.by_id[id];
    if (rail == nullptr) return kVcsNotSupported;
    if (rail->own == nullptr) return kVcsNoResource;
    npa_issue_scalar_request(rail->own, corner);
    return kDalOk;
}

DalDriverContext<1> driver;
extern const VcsInterface kInterface;
constexpr VcsInterface kInterface = {
    .common = {.attach = dal_attach<driver, kInterface>, .init = init},
    .unsupported = {unsupported, unsupported},
    .set_corner = set_corner,
};

}  // namespace

const DalDriverInfo vcs_driver = {kInterface.common.attach, 0, nullptr};

// A board without fitting limits ends here as a fatal error, not as a missing device.
void vcs_init() {
    DalDeviceHandle* device;
    const int result = DalSys_DeviceAttachByName("VCS", &device);
    if (result != kDalOk) ERR_FATAL("VCSDriver.c", __LINE__, result, 0, 0);
}

// With an emulator's empty rails the count is 0 and this does nothing.
void vcs_cpr_init() {
    for (std::uint32_t i = 0; i < vcs.count; ++i) vcs_rail_release_hold(vcs.rails[i]);
}

void vcs_thermal_init() {
    for (std::uint32_t i = 0; i < vcs.count; ++i) vcs_rail_release_floor(vcs.rails[i]);
}
