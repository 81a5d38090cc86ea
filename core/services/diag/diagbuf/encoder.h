// Packets for the host are framed into the buffers of a port, as many as fit into one.
//
//     diagbuf_packet packet;
//     packet.add(head, 12);
//     packet.add(text, length);
//     encoder.begin(packet);
//     if (!encoder.encode()) ...  // no buffer now: call again later, the packet stays as it is
//     encoder.flush();            // nothing more waits: what is in the buffer leaves
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "platform/bytes/bytes.h"

// Each kind of data has buffers of its own, which leave when they end with a whole packet.
enum diagbuf_lane : std::uint8_t {
    kDiagbufRing,
    kDiagbufResponses,
    kDiagbufEvents,
    kDiagbufForwarded,  // this one and the next are the forwarding task's
    kDiagbufForwardedResponses,
    kDiagbufLanes
};

// The transport below. A lane is used by one task only.
class diagbuf_port {
  public:
    virtual bool connected() const = 0;  // the host is there
    // Another number when the host went: the buffers that were not sent are gone.
    virtual std::uint32_t session() const = 0;
    // Adds a buffer to the lane; empty when there is none now. The earlier ones are full.
    virtual std::span<std::uint8_t> buffer(diagbuf_lane lane) = 0;
    // Sends the lane's buffers, the last one with `used` bytes.
    virtual void send(diagbuf_lane lane, std::size_t used) = 0;

  protected:
    ~diagbuf_port() = default;
};
void diagbuf_set_port(diagbuf_port* port);
diagbuf_port* diagbuf_get_port();  // null before the transport has started

enum class diagbuf_framing : std::uint8_t {
    kHdlc,     // escaped, with a CRC, ended by 7E
    kLength,   // 7E, length, payload, 7E
    kVersion,  // 7E, 01, length, payload, 7E
};
void diagbuf_set_framing(diagbuf_framing framing);  // from the next packet on
diagbuf_framing diagbuf_get_framing();

// Of the escaped form: a byte that would be one of the first two follows an escape, with the bit
// changed.
inline constexpr std::uint8_t kDiagbufEnd = 0x7E, kDiagbufEscape = 0x7D, kDiagbufEscapeBit = 0x20;
// What the escaped form makes of these bytes.
void diagbuf_escape(ByteWriter& out, std::span<const std::uint8_t> data);

// What a packet of version 1 has in front, with its parameter.
inline constexpr std::size_t kDiagbufWrapper = 8;
void diagbuf_write_wrapper(ByteWriter& out, std::uint32_t parameter);

// A packet in pieces that lie elsewhere and stay there until it is encoded.
class diagbuf_packet {
  public:
    static constexpr std::size_t kPieces = 8;

    void clear() { count_ = size_ = 0; }
    void add(const void* data, std::size_t size) {
        pieces_[count_++] = {static_cast<const std::uint8_t*>(data), size};
        size_ += size;
    }
    std::size_t size() const { return size_; }
    std::span<const std::span<const std::uint8_t>> pieces() const { return {pieces_, count_}; }
    std::span<std::uint8_t, 32> scratch() { return scratch_; }  // for pieces that are made up

  private:
    std::span<const std::uint8_t> pieces_[kPieces];
    std::size_t count_ = 0;
    std::size_t size_ = 0;
    std::uint8_t scratch_[32];
};

class diagbuf_encoder {
  public:
    constexpr explicit diagbuf_encoder(diagbuf_lane lane) : lane_(lane) {}

    // The packet must stay until `encode` is through with it.
    void begin(const diagbuf_packet& packet);
    bool encode();                                    // true when the packet is framed whole
    bool busy() const { return packet_ != nullptr; }  // with a packet
    void flush();
    void drop() { packet_ = nullptr; }  // the packet, when its host has gone

  private:
    bool has_room(diagbuf_port& port);
    bool put_plain(diagbuf_port& port, std::span<const std::uint8_t> data);
    bool put_escaped(diagbuf_port& port, std::span<const std::uint8_t> data);
    void write_head();
    void write_tail();
    void restart();

    diagbuf_lane lane_;
    diagbuf_framing framing_ = diagbuf_framing::kHdlc;
    std::uint32_t session_ = 0;
    const diagbuf_packet* packet_ = nullptr;

    std::size_t part_ = 0;        // 0: the frame's head, then the pieces, then its tail
    std::size_t at_ = 0;          // in that part
    std::uint8_t escaped_ = 0;    // the second byte of an escape that has not been written
    std::uint8_t frame_[8] = {};  // head or tail
    std::size_t frame_size_ = 0;

    std::span<std::uint8_t> buffer_{};
    std::size_t used_ = 0;
    std::size_t buffers_ = 0;  // since the last send
};
