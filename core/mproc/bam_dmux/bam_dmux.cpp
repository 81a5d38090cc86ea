#include "core/mproc/bam_dmux/bam_dmux.h"

#include <array>
#include <span>

#include "core/debugtools/err.h"
#include "core/kernel/signals.h"
#include "core/kernel/start_thread.h"
#include "core/mproc/bam_dmux/received.h"
#include "core/services/msg/msg.h"
#include "platform/hw/interrupts.h"
#include "platform/modem/mux/packet.h"
#include "platform/modem/mux/pipes.h"

static_assert(kBamDmuxChannels == mux::kChannels && kBamDmuxLongest == mux::kLongestFrame &&
              kBamDmuxHeadroom == mux::Header::kSize);

struct bam_dmux_channel {
    bool is_open = false;
    bool far_open = false;
    bool held_back = false;  // a frame was refused since the last `kBamDmuxRoom`
    std::uint32_t under_way = 0;
    void* private_data = nullptr;
    bam_dmux_event_callback event = nullptr;
    bam_dmux_tx_callback transmitted = nullptr;
    bam_dmux_rx_callback received = nullptr;

    std::uint8_t open_packet[mux::Header::kSize] = {};  // the modem reads it where it lies
};

namespace {

using Channel = bam_dmux_channel;

constexpr std::uint32_t kMostUnderWay = 64;  // of a channel
constexpr std::uint32_t kRoomAgain = kMostUnderWay / 2;
// One step behind the network's task, which so deals with each frame before the next one needs a
// packet buffer.
constexpr std::uint16_t kPriority = 38;
constexpr std::uint32_t kStackSize = 8192;
constexpr std::uint32_t kWork = 1;

// Touched with interrupts masked, but for what only the task looks at.
std::array<Channel, kBamDmuxChannels> channels;
kron_thread_t task;
kron_signal_t work;

bool is_channel(const Channel* channel) {
    for (const Channel& known : channels) {
        if (&known == channel) return true;
    }
    return false;
}

std::uint8_t number_of(const Channel& channel) { return &channel - channels.data(); }

void send_command(const Channel& channel, mux::Command command, std::span<std::uint8_t> packet) {
    ByteWriter out(packet);
    const mux::Header header{.command = command, .channel = number_of(channel)};
    header.write(out);
    modem::mux_send(packet);
}

void tell(Channel& channel, std::uint32_t event) {
    if (channel.event != nullptr) channel.event(&channel, channel.private_data, event);
}

void take_back(std::span<const std::uint8_t> packet) {
    ByteReader in(packet);
    mux::Header header;
    header.read(in);
    Channel& channel = channels[header.channel];
    if (header.command != mux::Command::kData) return;
    {
        kernel::InterruptLock masked;
        --channel.under_way;
    }
    if (channel.transmitted != nullptr) {
        channel.transmitted(&channel, reinterpret_cast<void*>(header.tag));
    }
}

void take_back_all() {
    for (auto packet = modem::mux_take_back(); !packet.empty(); packet = modem::mux_take_back()) {
        take_back(packet);
    }
    for (Channel& channel : channels) {
        if (!channel.held_back || channel.under_way > kRoomAgain) continue;
        channel.held_back = false;
        tell(channel, kBamDmuxRoom);
    }
}

void deliver(Channel& channel, const received::Buffer& buffer) {
    if (buffer.data == nullptr) return;  // no memory: dropped
    channel.received(&channel, channel.private_data, buffer.descriptor, buffer.data, buffer.length);
}

// Takes the oldest packet out of the pipe.
void receive(std::span<const std::uint8_t> packet) {
    ByteReader in(packet);
    mux::Header header;
    if (!header.read(in)) {
        MSG_ERROR("a packet of %zu bytes from the modem does not fit", packet.size());
        return modem::mux_drop();
    }
    Channel& channel = channels[header.channel];
    if (header.command == mux::Command::kData && channel.is_open && channel.received != nullptr) {
        const received::Buffer buffer = received::keep(in.rest());
        modem::mux_drop();
        return deliver(channel, buffer);
    }
    modem::mux_drop();
    if (header.command == mux::Command::kOpen && channel.is_open && !channel.far_open) {
        channel.far_open = true;
        tell(channel, kBamDmuxFlowOn);
    }
}

void receive_all() {
    while (received::has_room()) {
        const auto packet = modem::mux_peek();
        if (packet.empty()) return;
        receive(packet);
        take_back_all();  // an answer to it holds a buffer until then
    }
}

void serve(void*) {
    for (;;) {
        kron_signal_wait(&work, kWork, kSignalClear);
        take_back_all();
        receive_all();
    }
}

}  // namespace

std::int32_t bam_dmux_open(std::uint32_t number, void* private_data, std::uint32_t,
                           bam_dmux_event_callback event, bam_dmux_tx_callback transmitted,
                           bam_dmux_rx_callback received, bam_dmux_handle* out) {
    if (number >= kBamDmuxChannels || out == nullptr || task == nullptr) return kBamDmuxBadArgument;
    *out = nullptr;

    kernel::InterruptLock masked;
    Channel& channel = channels[number];
    if (channel.is_open) return kBamDmuxOpen;
    channel = {.is_open = true,
               .private_data = private_data,
               .event = event,
               .transmitted = transmitted,
               .received = received};
    send_command(channel, mux::Command::kOpen, channel.open_packet);
    *out = &channel;
    return kBamDmuxOk;
}

std::int32_t bam_dmux_tx(bam_dmux_handle channel, void* packet, void* data, std::uint32_t length) {
    if (!is_channel(channel) || data == nullptr || length == 0) return kBamDmuxBadArgument;
    if (ByteReader(data, kBamDmuxHeadroom).le32() != kBamDmuxHeadroomMark) {
        MSG(kMsgHigh, "No headroom is reserverd!");
        return kBamDmuxNoHeadroom;
    }
    if (length > kBamDmuxLongest) return kBamDmuxTooLong;

    kernel::InterruptLock masked;
    if (!channel->far_open) return kBamDmuxNotOpen;
    if (channel->under_way >= kMostUnderWay) {
        channel->held_back = true;
        return kBamDmuxFull;
    }
    ++channel->under_way;
    ByteWriter headroom(data, kBamDmuxHeadroom);
    const mux::Header header{.channel = number_of(*channel),
                             .length = static_cast<std::uint16_t>(length),
                             .tag = err_word(packet)};
    header.write(headroom);
    modem::mux_send({static_cast<const std::uint8_t*>(data), kBamDmuxHeadroom + length});
    return kBamDmuxOk;
}

std::int32_t bam_dmux_rx_done(bam_dmux_handle channel, void* descriptor, std::uint32_t, void*) {
    if (!is_channel(channel) || !received::give_back(descriptor)) return kBamDmuxBadArgument;
    kron_signal_set(&work, kWork);
    return kBamDmuxOk;
}

void bam_dmux_init() {
    kron_signal_init(&work);
    const int result = start_thread(&task, "bam_dmux", kPriority, kStackSize, serve);
    if (result != 0) ERR_FATAL("bam_dmux", __LINE__, result, 0, 0);
    hw::interrupt_register(
        modem::kMuxLine, [](void*) { kron_signal_set(&work, kWork); }, nullptr,
        hw::Trigger::kRisingEdge);
}
