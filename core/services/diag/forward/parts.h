// What the parts of the link share.
#pragma once

#include <array>
#include <cstring>
#include <span>

#include "core/services/diag/diagcomm/io.h"
#include "platform/modem/idl/diag.h"

using diag_bytes = std::span<const std::uint8_t>;

void diagcomm_ctrl_init();
void diagcomm_ctrl_open();
void diagcomm_ctrl_close();
bool diagcomm_ctrl_peer_has(std::uint16_t feature);

// Gathers messages; they leave when the next one does not fit, or with `now`. False when one is
// lost: the channel is down, or the modem has not read for so long that nothing more can wait.
bool diagcomm_ctrl_send_mult_pkt(diag_link_message id, diag_bytes data, bool now);

bool diagcomm_ctrl_send_masks_of(std::uint8_t kind, std::uint8_t preset);

bool diagcomm_cmd_send(const void* request, std::size_t length);

namespace diag_link {

// A frame or message whose rest takes longer had a wrong length.
inline constexpr std::uint32_t kRestMs = 500;

// The bytes of a channel in one piece, whatever items they came in.
template <std::size_t kSize>
class Staging {
  public:
    static constexpr std::size_t kCapacity = kSize;

    diag_bytes bytes() const { return std::span(bytes_).subspan(begin_, end_ - begin_); }
    void drop(std::size_t count) { begin_ += count; }
    void clear() {
        begin_ = end_ = 0;
        dsm_free_packet(&rest_);
    }

    // Whether more came. The bytes move.
    bool fill(diagcomm_io_conn& port) {
        if (rest_ == nullptr) rest_ = diagcomm_io_dequeue(port);
        if (rest_ == nullptr) return false;
        std::memmove(bytes_.data(), bytes_.data() + begin_, end_ - begin_);
        end_ -= begin_;
        begin_ = 0;
        end_ += dsm_pullup_ext(&rest_, bytes_.data() + end_, kSize - end_);
        if (dsm_length_packet(rest_) == 0) dsm_free_packet(&rest_);
        return true;
    }

  private:
    std::array<std::uint8_t, kSize> bytes_;
    std::size_t begin_ = 0, end_ = 0;
    dsm_item_type* rest_ = nullptr;
};

}  // namespace diag_link
