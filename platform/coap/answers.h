// What a peer has been answered of late. One that misses an answer sends the same datagram again:
// it gets the same answer, and nothing is carried out twice (RFC 7252, 4.5).
//
//     const Mark mark = mark_of(datagram);
//     if (const auto answer = memory.find(mark, now_s)) return send(*answer);
//     ... carry the request out ...
//     memory.keep(mark, answer, now_s);
//
// A stack that answers later keeps nothing at first, and then calls `complete` or `forget`.
#pragma once

#include <algorithm>
#include <array>
#include <cstdint>
#include <new>
#include <optional>
#include <utility>

#include "platform/bytes/crc.h"
#include "platform/coap/coap.h"

namespace coap_kit {

// Tells a datagram from all others of its peer.
struct Mark {
    bool operator==(const Mark&) const = default;

    std::uint32_t sum;
    std::uint16_t id;
    std::uint8_t code;
};

// Of a datagram that has a header, before it is parsed, which may change its bytes.
inline Mark mark_of(Bytes datagram) {
    using Crc = ReflectedCrc<std::uint32_t, 0xEDB88320>;
    return {.sum = ~Crc::run(~0u, datagram.data(), datagram.size()),
            .id = static_cast<std::uint16_t>(datagram[2] << 8 | datagram[3]),
            .code = datagram[1]};
}

// Of one peer, which must be none that anybody could make up. Its reads, writes, orders and
// responses each have room for the newest 200, or for fewer with long answers, so that none pushes
// out another. What finds no memory is not kept.
template <void* (*kAllocate)(std::size_t), void (*kFree)(void*)>
class AnswerMemory {
  public:
    static constexpr std::size_t kRoom = 8 << 10;     // of each kind, in bytes
    static constexpr std::uint32_t kLifetimeS = 247;  // of an exchange

    AnswerMemory() = default;
    AnswerMemory(const AnswerMemory&) = delete;
    ~AnswerMemory() { clear(); }

    // Nothing: the request is a new one. Empty: it is still being served. Good until the next call.
    std::optional<Bytes> find(const Mark& mark, std::uint32_t now_s) const {
        for (const Entry* one = kinds_[kind_of(mark)]; one != nullptr; one = one->next) {
            if (one->mark == mark && !one->is_over(now_s)) return one->answer();
        }
        return std::nullopt;
    }

    void keep(const Mark& mark, Bytes answer, std::uint32_t now_s,
              std::uint32_t lifetime_s = kLifetimeS) {
        Entry*& newest = kinds_[kind_of(mark)];
        if (insert(&newest, {nullptr, mark, now_s, lifetime_s}, answer)) trim(newest);
    }

    // The request that is still being served has got this answer, or will get none.
    void complete(std::uint16_t id, Bytes answer) {
        for (Entry*& newest : kinds_) {
            Entry** const link = unanswered(newest, id);
            if (link == nullptr) continue;
            // Without memory it is as if each answer to it were lost.
            if (insert(link, **link, answer)) remove(&(*link)->next);
            return trim(newest);
        }
    }
    void forget(std::uint16_t id) {
        for (Entry*& newest : kinds_) {
            if (Entry** const link = unanswered(newest, id)) return remove(link);
        }
    }

    void clear() {
        for (Entry*& newest : kinds_) {
            while (newest != nullptr) remove(&newest);
        }
    }

  private:
    struct Entry {
        bool is_over(std::uint32_t now_s) const { return now_s - kept_s >= lifetime_s; }
        Bytes answer() const { return {reinterpret_cast<const std::uint8_t*>(this + 1), length}; }

        Entry* next;
        Mark mark;
        std::uint32_t kept_s, lifetime_s;
        std::size_t length = 0;  // of the answer, which follows
    };

    static std::size_t kind_of(const Mark& mark) {
        return mark.code == kGet ? 0 : mark.code == kPut ? 1 : mark.code < kCreated ? 2 : 3;
    }

    static bool insert(Entry** link, Entry entry, Bytes answer) {
        void* const room = kAllocate(sizeof entry + answer.size());
        if (room == nullptr) return false;
        entry.next = *link;
        entry.length = answer.size();
        *link = new (room) Entry(entry);
        std::ranges::copy(answer, reinterpret_cast<std::uint8_t*>(*link + 1));
        return true;
    }

    static void remove(Entry** link) { kFree(std::exchange(*link, (*link)->next)); }

    static void trim(Entry*& newest) {
        const std::uint32_t now_s = newest->kept_s;
        std::size_t used = 0;
        for (Entry** link = &newest; *link != nullptr;) {
            used += sizeof(Entry) + (*link)->length;
            used > kRoom || (*link)->is_over(now_s) ? remove(link) : void(link = &(*link)->next);
        }
    }

    static Entry** unanswered(Entry*& newest, std::uint16_t id) {
        for (Entry** link = &newest; *link != nullptr; link = &(*link)->next) {
            if ((*link)->mark.id == id && (*link)->length == 0) return link;
        }
        return nullptr;
    }

    std::array<Entry*, 4> kinds_{};  // each with the newest first
};

}  // namespace coap_kit
