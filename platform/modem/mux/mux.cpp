/*
 * Carries frames between the modem's channel objects and the firmware through queues in one shared
 * `Mux`. A packet from the firmware waits in `arrived_` until an alarm takes it, is offered to its
 * channel's user, and moves to `done_` to be given back. Frames the other way are copied behind a
 * header into `to_firmware_`, where the firmware peeks at the oldest and then drops it. Both
 * directions raise the same interrupt line.
 */
#include "platform/modem/mux/mux.h"

#include <algorithm>
#include <array>
#include <deque>
#include <vector>

#include "platform/hw/clock.h"
#include "platform/hw/interrupts.h"
#include "platform/log/log.h"
#include "platform/modem/mux/pipes.h"

namespace modem {
namespace {

// What waits for a firmware that does not keep up.
constexpr std::size_t kMostWaiting = 1000;

using Packet = std::vector<std::uint8_t>;
using PacketView = std::span<const std::uint8_t>;

}  // namespace

class Mux {
  public:
    Mux() {
        arrival_.fire = [](void* mux) { static_cast<Mux*>(mux)->take_packets(); };
        arrival_.context = this;
    }

    // `at` rejects a number above 8 here, and the unchecked indexing in the calls that follow for
    // this object relies on it.
    void attach(unsigned number, MuxChannel* user) { channels_.at(number).user = user; }
    void detach(unsigned number, MuxChannel* user) {
        // A later object may hold the channel by now, and its registration must survive the older
        // one's destructor.
        if (channels_[number].user == user) channels_[number].user = nullptr;
    }
    bool is_open(unsigned number) const { return channels_[number].open; }
    void uplink_rate(std::uint32_t bytes_per_second) { rate_ = bytes_per_second; }

    bool send(unsigned number, PacketView frame) {
        if (!is_open(number) || frame.empty() || frame.size() > mux::kLongestFrame) return false;
        // Counts the packets that the firmware has not dropped yet. The reply to an open command
        // goes through the private `send` and is not held to this limit.
        if (to_firmware_.size() >= kMostWaiting) return false;
        send(mux::Command::kData, number, frame);
        return true;
    }

    // ---- For the firmware's end

    void arrived(PacketView packet) {
        // Only the view is queued, so the bytes must stay unchanged until `take_back` returns the
        // packet.
        arrived_.push_back(packet);
        if (arrival_.due == hw::kNever) await_next();
    }
    PacketView take_back() {
        if (done_.empty()) return {};
        const PacketView packet = done_.front();
        done_.pop_front();
        return packet;
    }
    std::deque<Packet>& to_firmware() { return to_firmware_; }

  private:
    struct Channel {
        MuxChannel* user = nullptr;
        bool open = false;
    };

    void send(mux::Command command, unsigned number, PacketView frame) {
        Packet& packet = to_firmware_.emplace_back(mux::Header::kSize + frame.size());
        ByteWriter out(packet);
        const mux::Header header{.command = command,
                                 .channel = static_cast<std::uint8_t>(number),
                                 .length = static_cast<std::uint16_t>(frame.size())};
        header.write(out);
        out.bytes(frame);
        hw::interrupt_raise(kMuxLine);
    }

    // When `free_at_` is already past, the alarm is due at once; otherwise the packet waits until
    // the one before it has gone up.
    void await_next() { hw::alarm_set(arrival_, std::max(hw::clock_now(), free_at_)); }

    void take_packets() {
        while (!arrived_.empty() && hw::clock_now() >= free_at_) {
            const PacketView packet = arrived_.front();
            arrived_.pop_front();
            take(packet);
            // Given back only after `take` has returned, because the channel's user reads the
            // frame in place.
            done_.push_back(packet);
            if (rate_ == 0) continue;
            // Multiplying first, in 64 bits, keeps the fraction of a second: 1008 bytes at a rate
            // of 2000 take 0.504 seconds, where 1008 / 2000 alone would give 0. The size includes
            // the header.
            free_at_ =
                hw::clock_now() + std::uint64_t{hw::kCountsPerSecond} * packet.size() / rate_;
        }
        // Packets are left only when the loop stopped at `free_at_`, so this sets the alarm for
        // that time.
        if (!arrived_.empty()) await_next();
        hw::interrupt_raise(kMuxLine);
    }

    void take(PacketView packet) {
        ByteReader in(packet);
        mux::Header header;
        // The packet is skipped, but `take_packets` still puts it into `done_`, so its sender gets
        // it back.
        if (!header.read(in)) return log_line("modem: a packet of %zu bytes", packet.size());
        Channel& channel = channels_[header.channel];
        switch (header.command) {
            case mux::Command::kOpen:
                channel.open = true;
                // The channel is marked open and the reply queued before the user is told. Frames
                // sent from within `opened` are thus accepted, and they follow the reply.
                send(mux::Command::kOpen, header.channel, {});
                if (channel.user != nullptr) channel.user->opened();
                break;
            case mux::Command::kData:
                if (channel.user != nullptr) channel.user->received(in.rest());
                break;
        }
    }

    std::array<Channel, mux::kChannels> channels_;
    std::deque<PacketView> arrived_;
    std::deque<PacketView> done_;
    std::deque<Packet> to_firmware_;
    hw::Alarm arrival_;
    std::uint32_t rate_ = 0;
    std::uint64_t free_at_ = 0;  // the next packet goes up then
};

namespace {

// Never destroyed: channels with a static life end in any order.
Mux& multiplexer() {
    static Mux& all = *new Mux;
    return all;
}

}  // namespace

MuxChannel::MuxChannel(unsigned number) : number_(number) { multiplexer().attach(number, this); }
MuxChannel::~MuxChannel() { multiplexer().detach(number_, this); }
bool MuxChannel::is_open() const { return multiplexer().is_open(number_); }
bool MuxChannel::send(PacketView frame) { return multiplexer().send(number_, frame); }

void mux_uplink_rate(std::uint32_t bytes_per_second) {
    multiplexer().uplink_rate(bytes_per_second);
}

void mux_send(PacketView packet) { multiplexer().arrived(packet); }
PacketView mux_take_back() { return multiplexer().take_back(); }

PacketView mux_peek() {
    const auto& packets = multiplexer().to_firmware();
    return packets.empty() ? PacketView{} : packets.front();
}
// Needs a packet in the queue, so call it after `mux_peek` has returned one; popping an empty
// deque is undefined.
void mux_drop() { multiplexer().to_firmware().pop_front(); }

}  // namespace modem
