/*
 * Connects the modem's channels to the byte ports. `wire_of` looks up the channel of a port and
 * wraps its firmware end in a `ChannelWire`, which passes each call straight on. The channel
 * interrupt only announces a change; the transfers are left to the task that runs
 * `sio::serve_byte_ports`.
 */
#include "core/buses/smd_sio/smd_sio.h"

#include <array>
#include <iterator>

#include "core/buses/sio/byte_port.h"
#include "core/kernel/rcinit/rcinit.h"
#include "platform/hw/interrupts.h"
#include "platform/modem/channels/channels.h"

namespace {

// `lines` and `drive` hand the bits over untranslated, so both sets of values must agree.
static_assert(sio::kDtr == int{modem::kDtr} && sio::kRts == int{modem::kRts} &&
              sio::kCd == int{modem::kCd} && sio::kRi == int{modem::kRi});

class ChannelWire : public sio::Wire {
  public:
    void connect(modem::ChannelEnd& end) { end_ = &end; }
    bool is(const modem::ChannelEnd& end) const { return end_ == &end; }
    bool is_free() const { return end_ == nullptr; }

    bool attach() override {
        end_->attach();
        return true;
    }
    void detach() override { end_->detach(); }
    std::size_t write(std::span<const std::uint8_t> data) override { return end_->write(data); }
    std::size_t peek(std::span<std::uint8_t> to) override { return end_->peek(to); }
    void drop(std::size_t count) override { end_->drop(count); }
    bool keeps_packets() const override { return end_->keeps_packets(); }
    std::uint8_t lines() const override { return end_->lines(); }
    void drive(sio::Line line, bool on) override {
        end_->drive(static_cast<modem::Line>(line), on);
    }

  private:
    // Set by `connect` before the wire is handed out; the forwarding methods rely on it.
    modem::ChannelEnd* end_ = nullptr;
};

// A channel keeps its wire once it was opened.
std::array<ChannelWire, 16> wires;

sio::Wire* wire_of(sio_port_id port) {
    modem::Channel* channel = modem::find_channel(port);
    if (channel == nullptr) return nullptr;
    for (ChannelWire& wire : wires) {
        // Wires are never disconnected, so the used ones stand at the front and a known channel is
        // met before a free wire. A new channel takes the first free one and matches in the next
        // line; a seventeenth gets null.
        if (wire.is_free()) wire.connect(channel->firmware);
        if (wire.is(channel->firmware)) return &wire;
    }
    return nullptr;
}

void serve(std::uint32_t) {
    rcinit_task_ready();
    sio::serve_byte_ports();
}

}  // namespace

void smd_register() {
    hw::interrupt_register(
        modem::kChannelLine, [](void*) { sio::byte_ports_changed(); }, nullptr,
        hw::Trigger::kRisingEdge);
    // Covers ports 0x0400 to 0x04FF and 0x0600 to 0x06FF. Those without a channel get no wire from
    // `wire_of`.
    for (const sio_port_id driver : {0x0400, 0x0600}) {
        sio::register_byte_ports(driver, 0x100, wire_of);
    }
}

void smd_init() {
    smd_register();
    rcinit_start_task(rcinit_lookup("smdtask"), serve);
}

void sio_bridge_rts_forward(std::uint32_t bridge, std::uint32_t on) {
    if (bridge >= std::size(kSioModemAt)) return;
    modem::channel(kSioModemAt[bridge]).firmware.drive(modem::kRts, on != 0);
}
