// One observation, and how it learns that its values have changed.
#pragma once

#include <cstdint>

#include "m2m/lwm2m/base/text.h"
#include "m2m/lwm2m/core/observe.h"

namespace lwm2m {

// A number; the type holds every integer of 64 bits.
struct CachedValue : ListHead {
    Path path;
    int resource_instance = 0;
    long double told = 0;  // to the server, from which the attributes count
    long double latest = 0;
};

// What was read when this path was last marked.
struct MarkedScope : ListHead {
    Path path;
    char fingerprint[kSha256TextSize] = "";
};

// A lost notification leaves again when its server has answered an update.
enum class Loss : std::uint8_t { kNone, kUntilAnswer, kToRepeat };

// How far the values are on their way to the server. Each Observe begins it anew.
struct Delivery {
    bool is_changed = false;  // a notification is pending
    bool is_announced = false;
    bool is_asked_for = false;       // once more, since it was due while nothing might be sent
    std::uint64_t pause_end_ms = 0;  // after values that could not be read

    // The last notification
    int message_id = -1;
    bool is_awaited = false;  // it is confirmable, and not known to be lost
    bool is_end = false;      // it has told the server that there will be no other
    Loss loss = Loss::kNone;
    bool is_repetition = false;  // of a lost one
    // By a NAT, perhaps. Then a server without DTLS may take it for a stranger's and reset it, so
    // that counts as a loss. The repetition's reset ends the observation.
    bool is_from_new_port = false;

    // In a row. Their server answers updates, but acknowledges no notification, so what changes
    // goes unconfirmed, until one has been acknowledged that was sent to find out.
    std::uint8_t lost_repetitions = 0;
    std::uint64_t next_trial_ms = 0;  // 0: none but behind an update
};

struct Observation : ListHead, Delivery {
    std::uint64_t last_notified_ms = 0;
    Path path;
    int content_format = kNoFormat;
    Address peer;
    NotifyCallback callback = nullptr;
    void* callback_context = nullptr;
    bool is_below_minimum = false;  // the last change was less than the attributes ask for
    std::uint8_t token[kTokenLimit] = {};
    std::size_t token_length = 0;
    int sequence = 0;
    ListHead cached;  // of `CachedValue`
    ListHead marked;  // of `MarkedScope`
};

inline constexpr int kValueNotRead = 3;
inline constexpr int kNotDefined = 19;

// Of the values at `scope`. Their numbers are put to the attributes of the server, which decides
// `is_below_minimum` and what is cached. 0, `kValueNotRead` or `kNotDefined`.
int compute_fingerprint(Lwm2mCoreContext* context, Observation* observation, int short_server_id,
                        const Path& scope, char (&out)[kSha256TextSize]);

}  // namespace lwm2m
