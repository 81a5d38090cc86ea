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
#include <string_view>
#include <utility>

#include "platform/bytes/crc.h"
#include "platform/coap/coap.h"

namespace coap_kit {

inline constexpr std::uint32_t kExchangeLifetimeS = 247;  // RFC 7252, 4.8.2

// Tells a datagram from all others of its peer.
struct Mark {
    bool operator==(const Mark&) const = default;

    std::uint32_t sum;
    std::uint16_t id;
    std::uint8_t code;
};

inline std::uint32_t sum_of(Bytes bytes) {
    return ~ReflectedCrc<std::uint32_t, 0xEDB88320>::run(~0u, bytes.data(), bytes.size());
}

// Of what a read asks for. Values may come in another format than was asked for, but never links.
inline std::uint32_t sum_of_read(std::string_view path, bool is_for_links) {
    return sum_of({reinterpret_cast<const std::uint8_t*>(path.data()), path.size()}) ^ is_for_links;
}

// Of a datagram that has a header, before it is parsed, which may change its bytes.
inline Mark mark_of(Bytes datagram) {
    return {.sum = sum_of(datagram),
            .id = static_cast<std::uint16_t>(datagram[2] << 8 | datagram[3]),
            .code = datagram[1]};
}

// Of one peer, which must be none that anybody could make up. Its reads, writes, orders and
// responses each have room for the newest 200, or for fewer with long answers, so that none pushes
// out another. What finds no memory is not kept.
template <void* (*kAllocate)(std::size_t), void (*kFree)(void*)>
class AnswerMemory {
  public:
    static constexpr std::size_t kRoom = 8 << 10;  // of each kind, in bytes
    static constexpr std::size_t kWholesRoom = 24 << 10;
    static constexpr std::uint32_t kLongestPauseS = 30;  // then the peer wants no more blocks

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
              std::uint32_t lifetime_s = kExchangeLifetimeS) {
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

    // ---- Contents that leave in blocks. Each block is then from the same moment. `what` is a
    // `sum_of_read`.

    struct Whole {
        std::uint16_t format;
        Bytes content;
    };
    std::optional<Whole> find_whole(std::uint32_t what, std::uint32_t now_s) const {
        for (const Entry* one = wholes_; one != nullptr; one = one->next) {
            if (one->mark.sum == what && !one->is_over(now_s))
                return Whole{one->mark.id, one->answer()};
        }
        return std::nullopt;
    }

    // A block of it has left: of what was found, or of a new one that takes the place of the last.
    void keep_whole(std::uint32_t what, const Whole& whole, bool has_more, std::uint32_t now_s) {
        const std::uint32_t used_s = has_more ? now_s : now_s - kLongestPauseS;
        for (Entry** link = &wholes_; *link != nullptr; link = &(*link)->next) {
            if ((*link)->mark.sum != what) continue;
            // In two formats the same bytes are two contents.
            const bool is_same = (*link)->mark.id == whole.format &&
                                 std::ranges::equal((*link)->answer(), whole.content);
            if (is_same) return void((*link)->kept_s = used_s);
            remove(link);
            break;
        }
        const Entry entry{nullptr, {what, whole.format, 0}, used_s, kExchangeLifetimeS};
        if (has_more && insert(&wholes_, entry, whole.content)) trim(wholes_, kWholesRoom);
    }

    // Whether a new one would take away what the peer is asking for, block by block.
    bool is_fetching(std::uint32_t what, std::uint32_t now_s) const {
        std::size_t used = 0;
        for (const Entry* one = wholes_; one != nullptr; one = one->next) {
            if (now_s - one->kept_s >= kLongestPauseS) continue;
            if (one->mark.sum == what) return true;
            used += one->length;
        }
        return used > kWholesRoom * 3 / 4;
    }

    void forget_wholes() {
        while (wholes_ != nullptr) remove(&wholes_);
    }

    void clear() {
        forget_wholes();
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

    static void trim(Entry*& newest, std::size_t room = kRoom) {
        const std::uint32_t now_s = newest->kept_s;
        std::size_t used = 0;
        for (Entry** link = &newest; *link != nullptr;) {
            used += sizeof(Entry) + (*link)->length;
            used > room || (*link)->is_over(now_s) ? remove(link) : void(link = &(*link)->next);
        }
    }

    static Entry** unanswered(Entry*& newest, std::uint16_t id) {
        for (Entry** link = &newest; *link != nullptr; link = &(*link)->next) {
            if ((*link)->mark.id == id && (*link)->length == 0) return link;
        }
        return nullptr;
    }

    std::array<Entry*, 4> kinds_{};  // these lists have the newest entry first
    Entry* wholes_ = nullptr;
};

}  // namespace coap_kit
