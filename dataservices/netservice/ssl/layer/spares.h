// The packets whose ciphertext the kit has taken. They are kept for the plaintext, which is never
// longer, so receiving needs no memory of its own. When few packets are free, they go back instead,
// and the plaintext gets memory outside the packet buffers. Used under the stack lock.
#pragma once

#include <cstdint>

#include "platform/packets/mbuf.h"
#include "platform/tls/tls.h"

namespace ssl {

// Records in their order; it frees those that nobody takes.
class Records {
  public:
    Records() = default;
    Records(const Records&) = delete;
    ~Records() { m_freem(head_); }

    mbuf* first() const { return head_; }
    void append(mbuf* record);
    mbuf* take_first();
    mbuf* take_all();

  private:
    mbuf* head_ = nullptr;
    mbuf* tail_ = nullptr;
};

class Spares {
  public:
    ~Spares() { flush(); }

    void recycle(mbuf* chain);
    // Moves the kit's plaintext into packets, and the full ones to `out`. False without memory.
    bool fill(tls::Connection& kit, Records& out);
    // Keeps at most the room that `unprocessed` bytes may need. A packet that is half filled goes
    // to `out`, unless its room is needed for them.
    void settle(std::uint32_t unprocessed, Records& out);
    void flush();

    std::uint32_t held_bytes() const { return held_bytes_; }  // TCP's window is that much smaller

  private:
    void note_held(std::uint32_t unprocessed);

    Records queue_;
    std::uint32_t held_bytes_ = 0;
};

}  // namespace ssl
