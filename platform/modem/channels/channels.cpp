#include "platform/modem/channels/channels.h"

#include <algorithm>
#include <map>

#include "platform/bytes/bytes.h"
#include "platform/hw/interrupts.h"

namespace modem {
namespace {

constexpr std::uint16_t kSteadyPorts[] = {1025, 1035, 1036, 1037, 1038, 1045, kControlChannel};

constexpr std::size_t kHeader = 2;  // a packet's length goes before it

// Made on first use and kept: the firmware's end may be open when the modem's side starts anew.
std::map<std::uint16_t, Channel>& channels() {
    static auto& all = *new std::map<std::uint16_t, Channel>;
    return all;
}

}  // namespace

void ChannelEnd::attach(void (*changed)(void* context), void* context) {
    alarm_.fire = changed;
    alarm_.context = context;
    attach();
}

void ChannelEnd::attach() {
    attached_ = true;
    other_.note_change();
}

void ChannelEnd::detach() {
    hw::alarm_clear(alarm_);
    attached_ = false;
    driven_ = 0;
    other_.out_.drop(other_.out_.used());
    other_.note_change();
}

std::size_t ChannelEnd::room() const {
    const std::size_t free = out_.room();
    if (!packets_) return free;
    return free > kHeader ? free - kHeader : 0;
}

std::size_t ChannelEnd::write(std::span<const std::uint8_t> data) {
    if (packets_) {
        if (data.empty() || data.size() > room()) return 0;
        std::uint8_t header[kHeader];
        ByteWriter(header).le16(static_cast<std::uint16_t>(data.size()));
        out_.write(header);
    }
    const std::size_t taken = out_.write(data);
    if (taken != 0) other_.note_change();
    return taken;
}

std::size_t ChannelEnd::peek(std::span<std::uint8_t> to) const {
    const auto& in = other_.out_;
    if (!packets_) return in.peek(to);
    std::uint8_t header[kHeader];
    if (in.peek(header) != kHeader) return 0;
    const std::size_t length = ByteReader(header).le16();
    return length <= to.size() ? in.peek(to.first(length), kHeader) : 0;
}

void ChannelEnd::drop(std::size_t count) {
    if (count == 0) return;
    other_.out_.drop(static_cast<std::uint32_t>(count + (packets_ ? kHeader : 0)));
    other_.note_change();
}

std::size_t ChannelEnd::read(std::span<std::uint8_t> to) {
    const std::size_t count = peek(to);
    drop(count);
    return count;
}

void ChannelEnd::drive(Line line, bool on) {
    const std::uint8_t now = on ? driven_ | line : driven_ & ~line;
    if (now == driven_) return;
    driven_ = now;
    other_.note_change();
}

void ChannelEnd::note_change() {
    if (!attached_) return;
    if (alarm_.fire == nullptr) return hw::interrupt_raise(kChannelLine);
    if (alarm_.due == hw::kNever) hw::alarm_set(alarm_, hw::clock_now());
}

Channel& channel(std::uint16_t port) {
    return channels().try_emplace(port, port == kControlChannel).first->second;
}

Channel* find_channel(std::uint16_t port) {
    if (std::ranges::find(kSteadyPorts, port) != std::end(kSteadyPorts)) return &channel(port);
    const auto found = channels().find(port);
    return found != channels().end() && found->second.modem.attached() ? &found->second : nullptr;
}

}  // namespace modem
