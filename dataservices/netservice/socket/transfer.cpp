// Sending and receiving.
#include <algorithm>
#include <cstring>

#include "core/kernel/dxi/module_access.h"
#include "dataservices/netservice/port/shares.h"
#include "dataservices/netservice/socket/layer.h"
#include "dataservices/netservice/socket/transport.h"

using namespace sock;

namespace {

using Bytes = std::span<const std::uint8_t>;

constexpr std::uint32_t kOutOfBandSpace = 1024;
constexpr std::uint32_t kWorthWaitingFor = 1400;  // bytes of space; about one full segment
constexpr std::uint32_t kDefaultSegment = 1460;
constexpr std::uint32_t kLargestDatagram = 65535;
constexpr std::uint32_t kPacketWaitMs = 1000;

bool is_atomic(const net_sock* so) { return (so->so_proto->pr_flags & kAtomic) != 0; }

Deadline deadline_of(const sockbuf& buffer) {
    return buffer.sb_timeo != 0 ? Deadline(buffer.sb_timeo) : Deadline();
}

bool may_wait(const Call& call, const net_sock* so, int flags) {
    return call.may_wait() && !so->is(kNeverWaits) && (flags & kDoNotWait) == 0;
}

// ---- Sending

// How many packet buffers a sender leaves free for what is on its way, such as the acknowledgments
// that it waits for. The more a stream holds, the sooner it waits.
std::uint32_t buffers_to_spare(const net_sock* so) {
    constexpr std::uint32_t kSmallBacklog = 4 * kWorthWaitingFor;
    if (so->so_snd.sb_cc == 0) return net::left_by::kSender;
    return so->so_snd.sb_cc < kSmallBacklog ? net::left_by::kBusySender : net::left_by::kBacklog;
}

// Whether a datagram to that name, or else to the socket's peer, stays in the module.
bool is_for_loopback(net_sock* so, const mbuf* to) {
    std::uint8_t bytes[kMbufOwnBytes] = {};
    mbuf peer = m_view(MT_SONAME, bytes, sizeof bytes);
    if (to == nullptr && sorequest(so, Request::kPeerName, nullptr, &peer) == 0) to = &peer;
    const auto target = to != nullptr ? read_sockaddr(so->so_domain, to->bytes()) : std::nullopt;
    const net_if* iface = target ? interface_with(target->address) : nullptr;
    return iface != nullptr && iface->mib.ifType == net::kSoftwareLoopback;
}

// The datagrams that a module sends faster than the network takes them would fill the way to the
// modem, and nobody else could send or receive. While others fill it, a few of its own still pass.
bool is_ahead_of_network(net_sock* so, const mbuf* to) {
    using namespace net::under_way;
    if (!is_atomic(so) || net::packets_under_way <= kMostForModules) return false;
    const std::uint8_t module = dxi_calling_module();
    return module != 0 &&
           (net::under_way_of[module] > kFewOfAModule || net::packets_under_way >= kNearlyFull) &&
           !is_for_loopback(so, to);
}

bool must_wait_for_buffers(net_sock* so, const mbuf* to = nullptr) {
    return pk_free_count() <= buffers_to_spare(so) || is_ahead_of_network(so, to);
}

class Sender {
  public:
    Sender(const Call& call, net_sock* so, int flags, mbuf* to)
        : call_(call), so_(so), flags_(flags), to_(to), deadline_(deadline_of(so->so_snd)) {}

    std::uint32_t sent() const { return sent_; }

    int sosend(Bytes data) {
        if (is_atomic(so_) && data.size() > so_->so_snd.sb_hiwat) return kMessageTooLong;
        do {
            if (const int error = await_space(data.size())) return error;
            const Bytes part =
                is_atomic(so_) ? data
                               : data.first(std::min({data.size(), space(), pk_largest_size()}));
            if (const int error = is_atomic(so_) ? pass_datagram(part) : pass_stream(part)) {
                return error;
            }
            sent_ += part.size();
            data = data.subspan(part.size());
            deadline_ = deadline_of(so_->so_snd);
        } while (!data.empty());
        return 0;
    }

  private:
    bool is_urgent() const { return (flags_ & kOutOfBand) != 0; }
    Request request() const { return is_urgent() ? Request::kSendOutOfBand : Request::kSend; }
    std::uint32_t space() const { return is_urgent() ? kOutOfBandSpace : so_->so_snd.space(); }

    bool lacks_space(std::uint32_t length) const {
        if (is_atomic(so_)) return !is_urgent() && space() < length;
        return space() == 0 ||
               (!is_urgent() && length >= kWorthWaitingFor && space() < kWorthWaitingFor &&
                so_->so_snd.sb_cc >= kWorthWaitingFor);
    }

    // A caller that cannot wait by its nature, as the TLS layer in a handshake, gets all there is.
    bool lacks_buffers() const {
        if (!call_.may_wait()) return pk_free_count() <= net::left_by::kSender;
        return must_wait_for_buffers(so_, to_);
    }

    int check_state() const {
        if (so_->is(kCannotSend)) return kBrokenPipe;
        if (so_->is(kConnected)) return 0;
        if ((so_->so_proto->pr_flags & kNeedsConnection) != 0) return kNotConnected;
        return to_ == nullptr ? kAddressRequired : 0;
    }

    // Before the last buffers go, readers get a turn to give theirs back. False when the
    // caller is to end.
    bool hold_back() const {
        if (so_->so_snd.sb_cc != 0 || pk_free_count() > net::left_by::kBusySender ||
            !may_wait(call_, so_, flags_)) {
            return true;
        }
        const net::Unlocked unlocked;
        net_sleep_ms(kPollMs);
        return !dxi_caller_is_ending();
    }

    int await_space(std::uint32_t length) {
        for (;;) {
            if (!hold_back() || !call_.open()) return kAborted;
            if (const int error = check_state()) return error;
            if (!lacks_space(length) && !lacks_buffers()) return 0;
            if (!may_wait(call_, so_, flags_) || deadline_.passed()) return kNoBuffers;
            // An acknowledgment wakes a socket that holds data; nobody tells of free buffers.
            const std::int32_t timeout = so_->so_snd.sb_cc != 0 ? deadline_.left() : kPollTicks;
            if (!sbwait(so_, &so_->so_snd, timeout) || !call_.open()) return kAborted;
        }
    }

    int pass_stream(Bytes part) {
        const net::Locked locked(net::kSocketBufferLock);
        // A silent peer keeps it for minutes, and others would wait for the buffers as long.
        mbuf* record = m_getlasting(MT_TXDATA, part.size(), net::left_by::kBacklog + 1);
        if (record == nullptr) return kNoBuffers;
        m_append(record, part);
        return sorequest(so_, request(), record);
    }

    int pass_datagram(Bytes datagram) {
        mbuf record = m_view(MT_TXDATA, datagram.data(), datagram.size());
        if ((flags_ & kDoNotRoute) != 0) so_->so_options |= kDoesNotRoute;
        const int error = sorequest(so_, request(), &record, to_);
        so_->so_options &= ~kDoesNotRoute;
        return error;
    }

    const Call& call_;
    net_sock* const so_;
    const int flags_;
    mbuf* const to_;
    Deadline deadline_;
    std::uint32_t sent_ = 0;
};

std::uint32_t largest(const net_sock* so) {
    return so->so_proto->pr_largest != nullptr ? so->so_proto->pr_largest(so) : kLargestDatagram;
}

int send_stream(const Call& call, net_sock* so, Bytes data, int flags) {
    Sender sender(call, so, flags, nullptr);
    int error = 0;
    while (error == 0 && sender.sent() < data.size()) {
        const std::uint32_t segment = largest(so) != 0 ? largest(so) : kDefaultSegment;
        const Bytes rest = data.subspan(sender.sent());
        error = sender.sosend(rest.first(std::min(rest.size(), segment)));
    }
    if (sender.sent() != 0 && translate(error) == kNoBuffers) error = 0;
    return call.finish(error, sender.sent());
}

int send_stream_packets(const Call& call, net_sock* so, net_pkt* packet) {
    const Deadline deadline(net::ticks_of_ms(kPacketWaitMs));
    for (;;) {
        const int result = so->so_proto->pr_send_packets(so, packet, nullptr);
        if (result == 0) return 0;
        if (result == kPacketsNotConnected) return kBrokenPipe;
        if (result != kPacketsWouldBlock) return kNotConnected;
        if (!call.may_wait() || deadline.passed()) return kNoBuffers;
        if (!sbwait(so, &so->so_snd, deadline.left()) || !call.open()) return kAborted;
    }
}

int send_packets(const Call& call, net_sock* so, net_pkt* packet, mbuf* to) {
    if (so->so_proto->pr_send_packets == nullptr) return kNotSupported;
    if (so->so_type == kStream) return send_stream_packets(call, so, packet);
    const int result = so->so_proto->pr_send_packets(so, packet, to);
    if (result == 0) return 0;
    return translate(result) == kUnreachable ? kNotConnected : kInvalid;
}

// ---- Receiving

class Receiver {
  public:
    Receiver(net_sock* so, std::span<std::uint8_t> out, int flags)
        : so_(so), buffer_(so->so_rcv), out_(out), flags_(flags) {}

    std::uint32_t received() const { return received_; }
    Bytes sender() const { return {sender_, sender_size_}; }

    int sorecv(const Call& call) {
        if ((flags_ & kOutOfBand) != 0) return take_out_of_band();
        const Deadline deadline = deadline_of(buffer_);
        while (buffer_.sb_mb == nullptr) {
            if (so_->so_pending != 0) return take_pending(so_);
            if (so_->is(kCannotReceive)) return 0;
            if (!so_->is(kConnected) && (so_->so_proto->pr_flags & kNeedsConnection) != 0) {
                return kNotConnected;
            }
            if (!may_wait(call, so_, flags_) || deadline.passed()) return kWouldBlock;
            if (!sbwait(so_, &buffer_, deadline.left()) || !call.open()) return kAborted;
        }
        take();
        if (!peeks() && (so_->so_proto->pr_flags & kWantsReceived) != 0 && so_->so_pcb != nullptr) {
            sorequest(so_, Request::kReceived);
        }
        return 0;
    }

  private:
    bool peeks() const { return (flags_ & kPeek) != 0; }

    int take_out_of_band() {
        mbuf record = m_view(MT_RXDATA, sender_, sizeof sender_);
        const int error =
            sorequest(so_, Request::kReceiveOutOfBand, &record, peeks() ? &record : nullptr);
        if (error == 0) received_ = m_copy(&record, 0, out_);
        return error;
    }

    void take() {
        const net::Locked locked(net::kSocketBufferLock);
        buffer_.sb_flags |= kBufferLocked;
        is_atomic(so_) ? take_datagram() : take_stream();
        buffer_.sb_flags &= ~kBufferLocked;
    }

    void take_stream() {
        if (buffer_.sb_cc == 0) kron_abort_entry("sorecv 1");
        const std::uint32_t mark = so_->so_oobmark;
        received_ =
            m_copy(buffer_.sb_mb, 0, mark != 0 ? out_.first(std::min(out_.size(), mark)) : out_);
        if (peeks()) return;
        sbdrop(&buffer_, received_);
        so_->so_state &= ~kAtMark;
        if (mark == 0) return;
        so_->so_oobmark -= received_;
        if (so_->so_oobmark == 0) so_->so_state |= kAtMark;
    }

    void take_datagram() {
        const mbuf* record = buffer_.sb_mb;
        if ((so_->so_proto->pr_flags & kCarriesAddresses) != 0) {
            if (record->m_type != MT_SONAME) kron_abort_entry("sorecv 2");
            sender_size_ = m_copy(record, 0, {sender_, record->m_len});
            record = record->m_next;
        }
        std::uint32_t length = 0;
        const mbuf* data = record;
        for (bool last = false; !last && record != nullptr; record = record->m_next) {
            if (record->m_type != MT_RXDATA && record->m_type != MT_TXDATA) {
                kron_abort_entry("sorecv 3");
            }
            length += record->m_len;
            last = (record->m_flags & kMbufEndOfRecord) != 0;
        }
        received_ = m_copy(data, 0, out_.first(std::min(out_.size(), length)));
        if (peeks()) return;
        while (buffer_.sb_mb != record) buffer_.sb_mb = m_free(buffer_.sb_mb);
        if (record == nullptr) buffer_.sb_last = nullptr;
        buffer_.sb_cc -= length;
    }

    net_sock* const so_;
    sockbuf& buffer_;
    const std::span<std::uint8_t> out_;
    const int flags_;
    std::uint32_t received_ = 0;
    std::uint8_t sender_[kMbufOwnBytes];
    std::uint32_t sender_size_ = 0;
};

}  // namespace

bool sock::is_writable(net_sock* so) {
    if (so->is(kCannotSend)) return true;
    // What a send would refuse is not offered.
    const sockbuf& buffer = so->so_snd;
    const bool has_room = buffer.space() >= kWorthWaitingFor ||
                          (buffer.space() != 0 && buffer.sb_cc < kWorthWaitingFor);
    const bool needs_connection = (so->so_proto->pr_flags & kNeedsConnection) != 0;
    return (!needs_connection || (so->is(kConnected) && has_room)) && !must_wait_for_buffers(so);
}

int net_sock_send(net_sock* so, const void* buffer, int length, int flags, const void* to,
                  int to_length) {
    const Call call(so);
    if (!call.open()) return kFailed;
    if (length < 0) return call.finish(kInvalid);

    mbuf name = m_view(MT_SONAME, to, to_length);
    mbuf* destination = to != nullptr && so->so_type != kStream ? &name : nullptr;
    if (destination != nullptr) {
        if (to_length < 0 || to_length > int{kMbufOwnBytes}) return call.finish(kInvalid);
        if (const int error = note_scope(so, to, to_length)) return call.finish(error);
    }
    if (so->so_ssl != nullptr || so->so_dtls != nullptr || (flags & kPacketChain) != 0) {
        auto* packet = static_cast<net_pkt*>(const_cast<void*>(buffer));
        const int total = packet->total_length;
        return call.finish(send_packets(call, so, packet, destination), total);
    }

    const Bytes data(static_cast<const std::uint8_t*>(buffer), length);
    if (so->so_type == kStream) return send_stream(call, so, data, flags);
    if (data.size() > largest(so)) return call.finish(kMessageTooLong);
    return call.finish(Sender(call, so, flags, destination).sosend(data), length);
}

int net_sock_recv(net_sock* so, void* buffer, int length, int flags, void* from, int* from_length) {
    const Call call(so);
    if (!call.open()) return kFailed;
    if (length < 0) return call.finish(kInvalid);

    Receiver receiver(so, {static_cast<std::uint8_t*>(buffer), std::size_t(length)}, flags);
    const int error = receiver.sorecv(call);
    if (error == 0 && from != nullptr && from_length != nullptr) {
        *from_length = std::clamp<int>(*from_length, 0, receiver.sender().size());
        std::memcpy(from, receiver.sender().data(), *from_length);
    }
    return call.finish(error, receiver.received());
}
