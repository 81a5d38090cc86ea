#include "core/services/diag/diagbuf/encoder.h"

#include <algorithm>
#include <cstring>

#include "core/services/utils/crc.h"

namespace {

constexpr std::size_t kSmallRest = 32;  // of a buffer that is not worth another packet's begin

diagbuf_port* the_port = nullptr;
diagbuf_framing the_framing = diagbuf_framing::kHdlc;

bool is_special(std::uint8_t byte) { return byte == kDiagbufEnd || byte == kDiagbufEscape; }

}  // namespace

void diagbuf_set_port(diagbuf_port* port) { the_port = port; }
diagbuf_port* diagbuf_get_port() { return the_port; }
void diagbuf_set_framing(diagbuf_framing framing) { the_framing = framing; }
diagbuf_framing diagbuf_get_framing() { return the_framing; }

void diagbuf_escape(ByteWriter& out, std::span<const std::uint8_t> data) {
    for (const std::uint8_t byte : data) {
        if (is_special(byte)) out.u8(kDiagbufEscape);
        out.u8(is_special(byte) ? byte ^ kDiagbufEscapeBit : byte);
    }
}

void diagbuf_write_wrapper(ByteWriter& out, std::uint32_t parameter) {
    constexpr std::uint8_t kWrapCommand = 152;
    out.u8(kWrapCommand);
    out.u8(1);
    out.le16(1);
    out.le32(parameter);
}

void diagbuf_encoder::begin(const diagbuf_packet& packet) {
    packet_ = &packet;
    restart();
}

void diagbuf_encoder::restart() {
    framing_ = the_framing;
    part_ = at_ = 0;
    escaped_ = 0;
    write_head();
}

bool diagbuf_encoder::encode() {
    if (packet_ == nullptr) return true;
    if (the_port == nullptr || !the_port->connected()) return false;
    if (session_ != the_port->session()) {
        session_ = the_port->session();
        buffer_ = {};
        used_ = buffers_ = 0;
        restart();
    } else if (buffers_ == 0 && framing_ != the_framing) {
        restart();  // nothing of it is written yet
    }

    const auto pieces = packet_->pieces();
    for (; part_ < pieces.size() + 2; ++part_, at_ = 0) {
        const bool is_payload = part_ != 0 && part_ <= pieces.size();
        if (part_ == pieces.size() + 1 && at_ == 0) write_tail();
        const bool whole = !is_payload ? put_plain(*the_port, {frame_, frame_size_})
                           : framing_ == diagbuf_framing::kHdlc
                               ? put_escaped(*the_port, pieces[part_ - 1])
                               : put_plain(*the_port, pieces[part_ - 1]);
        if (!whole) return false;
    }
    packet_ = nullptr;
    if (buffers_ > 1 || buffer_.size() - used_ < kSmallRest) flush();
    return true;
}

void diagbuf_encoder::flush() {
    if (packet_ != nullptr || buffers_ == 0) return;
    if (the_port->session() == session_) the_port->send(lane_, used_);
    buffer_ = {};
    used_ = buffers_ = 0;
}

bool diagbuf_encoder::has_room(diagbuf_port& port) {
    if (used_ != buffer_.size()) return true;
    if (port.session() != session_) return false;  // the next host gets the packet from its begin
    const auto next = port.buffer(lane_);
    if (next.empty()) return false;
    buffer_ = next;
    used_ = 0;
    ++buffers_;
    return true;
}

bool diagbuf_encoder::put_plain(diagbuf_port& port, std::span<const std::uint8_t> data) {
    while (at_ != data.size()) {
        if (!has_room(port)) return false;
        const std::size_t count = std::min(data.size() - at_, buffer_.size() - used_);
        std::memcpy(&buffer_[used_], &data[at_], count);
        at_ += count;
        used_ += count;
    }
    return true;
}

bool diagbuf_encoder::put_escaped(diagbuf_port& port, std::span<const std::uint8_t> data) {
    while (at_ != data.size() || escaped_ != 0) {
        if (!has_room(port)) return false;
        if (escaped_ != 0) {
            buffer_[used_++] = escaped_;
            escaped_ = 0;
            continue;
        }
        const std::size_t count = std::min(data.size() - at_, buffer_.size() - used_);
        const std::uint8_t* from = &data[at_];
        const std::uint8_t* end = std::find_if(from, from + count, is_special);
        std::memcpy(&buffer_[used_], from, end - from);
        at_ += end - from;
        used_ += end - from;
        if (end != from + count) {
            buffer_[used_++] = kDiagbufEscape;
            escaped_ = data[at_++] ^ kDiagbufEscapeBit;
        }
    }
    return true;
}

void diagbuf_encoder::write_head() {
    ByteWriter out(frame_, sizeof frame_);
    if (framing_ != diagbuf_framing::kHdlc) {
        out.u8(kDiagbufEnd);
        if (framing_ == diagbuf_framing::kVersion) out.u8(1);
        out.le16(static_cast<std::uint16_t>(packet_->size()));
    }
    frame_size_ = out.size();
}

void diagbuf_encoder::write_tail() {
    ByteWriter out(frame_, sizeof frame_);
    if (framing_ == diagbuf_framing::kHdlc) {
        std::uint16_t crc = 0;
        for (const auto piece : packet_->pieces()) {
            crc = crc_16_l_step(crc, piece.data(), static_cast<std::uint32_t>(piece.size()));
        }
        const std::uint8_t bytes[] = {std::uint8_t(crc), std::uint8_t(crc >> 8)};
        diagbuf_escape(out, bytes);
    }
    out.u8(kDiagbufEnd);
    frame_size_ = out.size();
}
