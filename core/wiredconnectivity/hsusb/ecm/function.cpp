#include <algorithm>
#include <cstdio>
#include <utility>

#include "core/wiredconnectivity/hsusb/bus/bus.h"
#include "core/wiredconnectivity/hsusb/ecm/instance.h"
#include "platform/hw/registers.h"
#include "platform/hw/usb.h"

namespace hsu::ecm {

Instance g;

namespace {

constexpr std::uint32_t kLocalCapabilities = 0x801 | kLocal;
constexpr std::uint32_t kModemCapabilities = 0x81F;
constexpr std::uint32_t kLeastSegment = 2048;
constexpr std::uint8_t kVendorsOwn = 0xFF;
constexpr std::uint16_t kDtr = 1;

std::optional<Speed> pending_speed;
hsu_bus_mode last_bus_mode = hsu_bus_mode::kDisconnected;

// ---- Creation

std::uint32_t capabilities() {
    if (waits_for_network_port()) return kLocalCapabilities;
    std::uint32_t bits = kModemCapabilities;
    if (is_netx2_or_net9_slot(kPrimaryCore)) bits |= kWithoutDtr;
    if (is_net11_slot(kPrimaryCore)) bits |= kWithoutControl;
    return bits;
}

// Five digits: the last of the chip's serial number, or, when those are zeros, the ones behind the
// first digit of the device's.
std::array<char, 9> serial_digits() {
    const auto serial = static_cast<unsigned>(hw::read32(hw::kChipSerial));
    std::array<char, 9> text{};
    if (serial << 12 != 0 || serial == 0) {
        std::snprintf(text.data(), text.size(), "%08X", serial << 12);
    } else {
        std::snprintf(text.data(), text.size(), "%x", serial);
        std::shift_left(text.begin(), text.end(), 1);
    }
    text[5] = 0;
    return text;
}

void form_mac() {
    if (g.is_local()) {
        std::snprintf(g.mac.data(), g.mac.size(), "%s%.5s0", "02B7E4", serial_digits().data());
    } else {
        std::snprintf(g.mac.data(), g.mac.size(), "%02x%02x%02x000000", 0x02, 0x50, 0xF3);
    }
}

// ---- What the host is told

void keep_speed(const Speed& speed) {
    const bool keeps =
        g.is_local() || !pending_speed || pending_speed->downstream == speed.downstream;
    pending_speed = keeps ? std::optional(speed) : std::nullopt;
}

void send_what_waits() {
    if (const auto speed = std::exchange(pending_speed, {})) notify_speed(*speed);
    send_waiting_frames();
    schedule_responses();
}

// ---- The core's callbacks

void hsu_al_ecm_bus_mode_changed_cb(hsu_bus_mode mode, void*) {
    if (std::exchange(last_bus_mode, mode) == mode || mode != hsu_bus_mode::kResumed) return;
    if (!g.is_enabled || !g.is_configured()) return;
    hsu_al_ecm_setup_read();
    send_what_waits();
}

void hsu_al_ecm_handle_set_configuration() {
    g.ignores_dtr_drop = nv(Nv::kIgnoreDtrDrop) != 0;
    ECM_LOG("%s, core_index %u", kPrimaryCore);
}

void hsu_al_ecm_enabled_cb() {
    if (g.is_enabled) return;
    hsu_al_ecm_handle_set_configuration();
    const cdc_endpoints endpoints = cdc_get_endpoints(g.function);
    ECM_LOG("%s, intr_addr 0x%x, out_addr 0x%X, in_addr 0x%X", endpoints.interrupt, endpoints.out,
            endpoints.in);
    g.is_enabled = true;
    g.host_is_ready = g.is_local();
    last_bus_mode = hsu_bus_mode::kResumed;
    if (g.is_local()) g.takes_frames = true;
    send_what_waits();
    if ((g.capabilities & kReadyWhenEnabled) != 0) tell_dtr();
    if (g.takes_frames) hsu_al_ecm_setup_read();
}

// The core has cancelled its transfers by now. Received frames that the stack or the modem still
// has come back by themselves.
void hsu_al_ecm_disabled_cb() {
    const bool was_enabled = std::exchange(g.is_enabled, false);
    if (g.ignores_dtr_drop || !was_enabled) return;
    drop_responses();
    hand_back_waiting_frames();
    g.host_is_ready = false;
    tell_dtr();
}

void hsu_al_ecm_uninit_cb() {
    if (std::exchange(g.function, nullptr) == nullptr) return;
    HSU_ASSERT(g.ignores_dtr_drop || !g.is_enabled);
    hsu_bus_mode_unregister_core_cb(kPrimaryCore, hsu_al_ecm_bus_mode_changed_cb, nullptr);
}

int hsu_al_ecm_set_control_line_state_cb(std::uint16_t lines) {
    if (g.is_local()) return kUsbNotSupported;
    const bool is_ready = (lines & kDtr) != 0;
    if (std::exchange(g.host_is_ready, is_ready) != is_ready) tell_dtr();
    return kUsbOk;
}

int hsu_al_ecm_set_packet_filter_cb(std::uint16_t filter) {
    if (!g.is_local()) return kUsbNotSupported;
    const auto [function, argument] = g.filter_changed;
    if (function != nullptr) function(filter, argument);
    return kUsbOk;
}

class Client final : public cdc_client {
    void enabled() override { hsu_al_ecm_enabled_cb(); }
    void disabled() override { hsu_al_ecm_disabled_cb(); }
    void uninitialised() override { hsu_al_ecm_uninit_cb(); }
    void resumed() override {}
    void reads_done(std::span<const cdc_completion> reads) override { hsu_al_ecm_rx_done(reads); }
    void write_done(std::span<const cdc_completion> writes) override { hsu_al_ecm_tx_done(writes); }
    void response_done(int status) override { hsu_al_ecm_encap_resp_comp_cb(status); }
    int encapsulated_command(std::span<const std::uint8_t> command) override {
        return hsu_al_ecm_encap_command_cb(command);
    }
    int set_control_lines(std::uint16_t lines) override {
        return hsu_al_ecm_set_control_line_state_cb(lines);
    }
    int set_packet_filter(std::uint16_t filter) override {
        return hsu_al_ecm_set_packet_filter_cb(filter);
    }
} client;

}  // namespace

void tell_dtr() {
    if (g.dtr_changed.function != nullptr) g.dtr_changed.function(g.dtr_changed.argument);
}

void notify_speed(const Speed& speed) {
    if (!g.is_enabled) {
        if (speed.downstream == 0) keep_speed(speed);
        return;
    }
    const int result = cdc_ecm_notify_speed_change(g.function, speed.upstream, speed.downstream);
    HSU_ASSERT(result == kUsbOk || result == kUsbSuspended);
    if (result == kUsbSuspended) keep_speed(speed);
}

}  // namespace hsu::ecm

cdc_client* hsu_al_ecm_init(std::uint32_t index, cdc_function* function,
                            cdc_attributes* attributes) {
    using namespace hsu;
    using namespace hsu::ecm;
    HSU_ASSERT(index <= 1 && g.function == nullptr);
    if (g.state == State::kFree) {
        create_log(Log::kNetwork0);
        init_receiving();
        init_transmitting();
        init_control();
        g.state = State::kInitialised;
    }
    g.function = function;
    g.capabilities = capabilities();
    if (g.is_local()) core_disallow_enumeration(kPrimaryCore);
    form_mac();
    const auto segment =
        static_cast<std::uint16_t>(std::max(nv(Nv::kEcmRxItemSize), kLeastSegment));
    *attributes = {.flags = g.capabilities,
                   .requests = 1,
                   .subclass = g.is_local() ? kCdcEthernetSubclass : kVendorsOwn,
                   .protocol = kVendorsOwn,
                   .poll_ms = 0,
                   .read_size = segment,
                   .write_size = segment,
                   .mac = g.mac};
    HSU_ASSERT(
        hsu_bus_mode_register_core_cb(kPrimaryCore, hsu_al_ecm_bus_mode_changed_cb, nullptr));
    return &client;
}
