#include "core/services/diag/task/decoder.h"

#include <algorithm>

#include "core/kernel/threads.h"
#include "core/kernel/time_counts.h"
#include "core/services/diag/diagbuf/encoder.h"
#include "core/services/msg/msg.h"
#include "core/services/utils/crc.h"

namespace diag {
namespace {

constexpr std::uint16_t kGoodCrc = 0x0F47;  // over a packet and its own
constexpr std::size_t kCrcSize = 2;

constexpr std::uint8_t kVersion = 1;
constexpr std::size_t kLengthHead = 4;

constexpr std::uint32_t kFallBackBytes = 500;  // after more it does not wait for its time

}  // namespace

std::span<const std::uint8_t> Decoder::next(std::span<const std::uint8_t>& in) {
    check_fall_back();
    if (!in.empty()) fed_at_ = kron_sysclock_get_ticks();
    while (!in.empty()) {
        if (diagbuf_get_framing() == diagbuf_framing::kHdlc) return next_escaped(in);
        const auto packet = measured_part(in);
        if (!packet.empty()) return packet;
    }
    return {};
}

std::span<const std::uint8_t> Decoder::next_escaped(std::span<const std::uint8_t>& in) {
    while (!in.empty()) {
        const std::uint8_t byte = in.front();
        in = in.subspan(1);
        if (byte == kDiagbufEnd) {
            const std::size_t size = used_;
            used_ = 0;
            escaped_ = false;
            if (size == 0) continue;
            if (crc_16_l_step(0, packet_.data(), size) == kGoodCrc && size > kCrcSize) {
                return {packet_.data(), size - kCrcSize};
            }
            MSG(kMsgHigh, "a packet of %u bytes with a wrong CRC", size);
        } else if (byte == kDiagbufEscape) {
            escaped_ = true;
        } else {
            if (used_ == packet_.size()) used_ = 0;  // no frame ends here: the rest fails its CRC
            packet_[used_++] = escaped_ ? byte ^ kDiagbufEscapeBit : byte;
            escaped_ = false;
        }
    }
    return {};
}

// Takes the next part of the frame 7E, 01, length, payload, 7E.
std::span<const std::uint8_t> Decoder::measured_part(std::span<const std::uint8_t>& in) {
    if (place_ == kLengthHead && used_ < length_) {
        const std::size_t count = std::min(length_ - used_, in.size());
        std::copy_n(in.begin(), count, packet_.begin() + used_);
        used_ += count;
        in = in.subspan(count);
        return {};
    }

    const std::uint8_t byte = in.front();
    in = in.subspan(1);
    switch (place_++) {
        case 0:
        case kLengthHead:
            if (byte != kDiagbufEnd) count_failure();
            if (byte != kDiagbufEnd || place_ == 1) return {};
            place_ = 0;
            count_success();
            return {packet_.data(), length_};
        case 1:
            if (byte != kVersion) count_failure();
            return {};
        case 2:
            length_ = byte;
            return {};
        default:
            length_ |= byte << 8;
            used_ = 0;
            if (length_ > packet_.size()) count_failure();
            return {};
    }
}

void Decoder::count_failure() {
    place_ = 0;
    good_frames_ = 0;
    if (failed_bytes_++ == 0) failed_since_ = kron_sysclock_get_ticks();
    check_fall_back();
}

void Decoder::count_success() {
    if (failed_bytes_ != 0 && ++good_frames_ == 2) failed_bytes_ = good_frames_ = 0;
}

bool Decoder::check_fall_back() {
    if (failed_bytes_ == 0) return place_ != 0;
    const std::uint64_t passed = kron_sysclock_get_ticks() - failed_since_;
    if (failed_bytes_ <= kFallBackBytes && passed < kFallBackMs * kKronCountsPerMs) return true;
    diagbuf_set_framing(diagbuf_framing::kHdlc);
    reset();
    return false;
}

void Decoder::drop_late_rest() {
    const std::uint64_t waited = kron_sysclock_get_ticks() - fed_at_;
    if (waited >= kFallBackMs * kKronCountsPerMs) place_ = 0;
}

void Decoder::reset() {
    used_ = place_ = failed_bytes_ = good_frames_ = 0;
    escaped_ = false;
}

}  // namespace diag
