// Where the memory controller puts the trace.
#include <algorithm>

#include "core/debugtrace/control/devices.h"
#include "core/debugtrace/dump/dump.h"
#include "core/power/npa/npa.h"
#include "platform/hw/board.h"
#include "platform/hw/registers.h"

namespace {

using dbgss::devices;

constexpr std::uint32_t kCardPinDrive = 0x181;
constexpr std::uint32_t kCardPinPull = 0x8A5294A5;

// Changes only when a sink has been entered, so it is in `kSinks` and `find` on it does not return
// null.
std::uint8_t mode_now = kDbgssSinkInternal;  // as the controller starts
bool is_active = false;
npa_client* card_supply = nullptr;

bool set_mode(std::uint32_t mode) {
    return dal_call(devices.tmc, &TmcInterface::set_mode, mode) == kDalOk;
}
bool use_ram() {
    return dal_call(devices.tmc, &TmcInterface::set_buffer, dbgss::ram_buffer()) == kDalOk;
}
bool enable(bool on) { return dal_call(devices.tmc, &TmcInterface::enable, on) == kDalOk; }

// The supply is voted for before the pins are set up. The client is made once and kept for later
// votes.
bool power_card_pins() {
    if (card_supply == nullptr) {
        card_supply =
            npa_create_sync_client("/pmic/client/sd", "dbgss", NPA_CLIENT_REQUIRED, 0, nullptr);
    }
    if (card_supply == nullptr) return false;
    npa_issue_scalar_request(card_supply, 1);
    hw::write32(hw::kCardPinDrive, kCardPinDrive);
    hw::write32(hw::kCardPinPull, kCardPinPull);
    return true;
}

void disable() { enable(false); }

// Runs only after the sink was entered, so `card_supply` is not null here.
void leave_card_pins() {
    npa_issue_scalar_request(card_supply, 0);
    disable();
}

// The controller is left alone until the port has opened, so what it holds outlives a failure.
struct Sink {
    std::uint8_t mode;
    bool (*enter)();
    void (*leave)();
};
// Steps stop at the first failure, and the controller is enabled last. For USB, success means that
// the port has opened; the controller itself follows DTR.
constexpr Sink kSinks[] = {
    {kDbgssSinkInternal, [] { return set_mode(kDbgssSinkInternal) && enable(true); }, disable},
    {kDbgssSinkRam, [] { return set_mode(kDbgssSinkRam) && use_ram() && enable(true); }, disable},
    {kDbgssSinkFifo, [] { return set_mode(kDbgssSinkFifo) && enable(true); }, disable},
    {kDbgssSinkUsb, dbgss::open_usb_pipe, dbgss::close_usb},
    {kDbgssSinkUsbStreaming, dbgss::open_usb_stream, dbgss::close_usb},
    {kDbgssSinkUsbStreaming2, dbgss::open_usb_stream, dbgss::close_usb},
    {kDbgssSinkCardPins,
     [] { return power_card_pins() && set_mode(kDbgssSinkCardPins) && enable(true); },
     leave_card_pins},
};

const Sink* find(std::uint8_t mode) {
    const auto found = std::ranges::find(kSinks, mode, &Sink::mode);
    return found == std::end(kSinks) ? nullptr : found;
}

bool is_usb(std::uint8_t mode) { return mode == kDbgssSinkUsb || dbgss_sink_is_usb_mode(mode); }

// Leaves the old sink first, since USB streaming and the RAM sink use the same buffer. If the new
// one fails, the old one is resumed and the caller still gets a failure.
dbgss_result change(const Sink& wanted) {
    const Sink& before = *find(mode_now);
    const bool was_active = is_active;
    if (was_active) before.leave();
    is_active = wanted.enter();
    if (is_active) {
        mode_now = wanted.mode;
        return kDbgssDone;
    }
    // Entering the RAM buffer anew would forget what it holds.
    if (was_active) is_active = mode_now == kDbgssSinkRam ? enable(true) : before.enter();
    return kDbgssFailed;
}

}  // namespace

std::span<std::uint8_t> dbgss::ram_buffer() { return product_dump_get_info().subspan(kDumpBytes); }

// A USB sink that is already active is left alone, so its port stays open. Choosing another active
// sink again leaves and re-enters it, which for RAM starts the buffer anew.
dbgss_result dbgss_control_set_sink(std::uint8_t mode) {
    return dbgss::with_devices([=] {
        const Sink* wanted = find(mode);
        if (wanted == nullptr) return kDbgssUnsupported;
        return mode == mode_now && is_active && is_usb(mode) ? kDbgssDone : change(*wanted);
    });
}

// The result stays `kDbgssNoSink` if the devices do not open or the controller does not answer.
dbgss_result dbgss_control_get_sink(std::uint8_t* mode) {
    *mode = kDbgssNoSink;
    return dbgss::with_devices([=] {
        // Both streaming sinks put the controller in the same mode, so `mode_now` has to tell them
        // apart.
        std::uint32_t told;
        if (dal_call(devices.tmc, &TmcInterface::get_mode, &told) != kDalOk) return kDbgssRefused;
        *mode = told == kDbgssSinkUsbStreaming ? mode_now : told;
        return kDbgssDone;
    });
}
