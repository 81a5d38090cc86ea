// The answers to the last confirmable requests of a stack. A peer that misses one sends the same
// datagram again: it gets the same answer, and the request is not carried out twice (RFC
// 7252, 4.5).
//
//     const std::uint32_t mark = AnswerMemory<Address>::mark_of(datagram);
//     if (const auto answer = memory.find(peer, mark, now_s)) return send(*answer);
//     ... carry the request out ...
//     memory.keep(peer, mark, answer, now_s);
//
// A stack that answers later keeps nothing at first, and then calls `complete` or `forget`.
#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>

#include "platform/bytes/crc.h"
#include "platform/coap/coap.h"

namespace coap_kit {

template <typename Peer>
class AnswerMemory {
  public:
    static constexpr std::size_t kLongest = 96;       // longer ones are not kept
    static constexpr std::uint32_t kLifetimeS = 247;  // of an exchange

    // Before the datagram is parsed, which may change its bytes.
    static std::uint32_t mark_of(Bytes datagram) {
        return ~ReflectedCrc<std::uint32_t, 0xEDB88320>::run(~0u, datagram.data(), datagram.size());
    }

    // Nothing: the request is a new one. Empty: it is still being served. Good until the next call.
    std::optional<Bytes> find(const Peer& peer, std::uint32_t mark, std::uint32_t now_s) const {
        for (const Entry& entry : entries_) {
            if (entry.is_for(peer, mark) && now_s - entry.kept_s < kLifetimeS) {
                return Bytes(entry.answer).first(entry.length);
            }
        }
        return std::nullopt;
    }

    // In place of what the same request had, else of the oldest.
    void keep(const Peer& peer, std::uint32_t mark, Bytes answer, std::uint32_t now_s) {
        if (answer.size() > kLongest) return;
        const auto known = std::ranges::find_if(
            entries_, [&](const Entry& entry) { return entry.is_for(peer, mark); });
        Entry& entry = known != entries_.end() ? *known : entries_[next_++ % kPlaces];
        entry.is_used = true;
        entry.peer = peer;
        entry.mark = mark;
        entry.kept_s = now_s;
        entry.length = static_cast<std::uint8_t>(answer.size());
        std::ranges::copy(answer, entry.answer.begin());
    }

    // The peer's request that is still being served has got this answer, or will get none.
    void complete(const Peer& peer, Bytes answer) {
        Entry* const entry = unanswered(peer);
        if (entry == nullptr || answer.size() > kLongest) return;
        entry->length = static_cast<std::uint8_t>(answer.size());
        std::ranges::copy(answer, entry->answer.begin());
    }
    void forget(const Peer& peer) {
        if (Entry* const entry = unanswered(peer)) entry->is_used = false;
    }

  private:
    static constexpr std::size_t kPlaces = 32;

    struct Entry {
        bool is_for(const Peer& one, std::uint32_t request) const {
            return is_used && mark == request && peer == one;
        }

        bool is_used = false;
        std::uint8_t length = 0;
        Peer peer{};
        std::uint32_t mark = 0;
        std::uint32_t kept_s = 0;
        std::array<std::uint8_t, kLongest> answer{};
    };

    Entry* unanswered(const Peer& peer) {
        const auto found = std::ranges::find_if(entries_, [&](const Entry& entry) {
            return entry.is_used && entry.length == 0 && entry.peer == peer;
        });
        return found != entries_.end() ? &*found : nullptr;
    }

    std::array<Entry, kPlaces> entries_{};
    std::size_t next_ = 0;
};

}  // namespace coap_kit
