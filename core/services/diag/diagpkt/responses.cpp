/*
 * Allocates responses, queues the committed ones and hands each to its completion callback or to
 * the host, in the order of commit. A caller holds a pointer to the payload, which has a Response
 * header in front and two trailer bytes behind, and gives it up with diagpkt_commit() or
 * diagpkt_free(). Committing only links the response and asks for a drain; diagpkt_rsp_q_drain()
 * does the sending and frees what has gone out.
 */
#include "core/services/diag/diagpkt/responses.h"

#include <algorithm>
#include <cstring>

#include "core/debugtools/err.h"
#include "core/services/diag/diagbuf/encoder.h"
#include "core/services/diag/heaps/diag_heaps.h"
#include "core/services/diag/signals/diag_signals.h"
#include "platform/bytes/bytes.h"
#include "platform/kernel/kernel.h"

namespace diagpkt {
Completion next_completion;
}

namespace {

// The guard's two states: still in its holder's hands, or handed to the queue.
constexpr std::uint32_t kAllocated = 0xDEADD00D;
constexpr std::uint32_t kCommitted = 0x21522FF2;
constexpr std::uint8_t kTrailer[] = {0xDE, 0xAD};
constexpr std::size_t kLongestEcho = 16;
constexpr std::uint16_t kDiagSubsystemId = 18;
constexpr std::uint16_t kSwitchFraming = 536;
constexpr std::uint32_t kMemoryWaitMs = 100;

struct Response {
    Response* next;
    std::uint32_t reserved;
    diagpkt::Completion completion;
    std::uint32_t guard;
    std::uint32_t length;
    std::uint32_t allocated;
    // The payload and a trailer follow.

    std::uint8_t* payload() { return reinterpret_cast<std::uint8_t*>(this + 1); }
};
static_assert(sizeof(Response) == 28);

Response* first = nullptr;  // of those that are committed
Response* last = nullptr;

Response* response_of(void* payload) { return static_cast<Response*>(payload) - 1; }

// Raises a fatal error when the trailer is gone, as after a write past the payload's end, or when
// the response is no longer its holder's to change or free.
void check(Response* response) {
    const bool whole = std::equal(std::begin(kTrailer), std::end(kTrailer),
                                  response->payload() + response->length);
    if (response->guard != kAllocated || !whole) {
        ERR_FATAL("diag", __LINE__, response, response->guard, response->length);
    }
}

void set_length(Response* response, std::size_t length) {
    response->length = length;
    std::copy(std::begin(kTrailer), std::end(kTrailer), response->payload() + length);
}

void append(Response* response) {
    const kernel::InterruptLock lock;
    response->next = nullptr;
    (first == nullptr ? first : last->next) = response;
    last = response;
}

void remove_first() {
    Response* sent = first;
    {
        // Without the lock, a response appended between reading `next` and moving `first` would be
        // lost.
        const kernel::InterruptLock lock;
        first = sent->next;
    }
    diag_rsp_free(sent);
}

bool in_diag_task() {
    const kron_thread_t self = kron_thread_get_id();
    return self != nullptr && self == diag_thread.id;
}

// The diagnostic task alone can make room, by sending what waits. It gives up when its host has
// gone, or is to lose the port.
void* wait_for_memory(std::size_t size) {
    for (;;) {
        const bool waits = !diagpkt_rsp_q_drain();
        // Tried even when the port is stalled, as the drain may have freed some responses before
        // it stopped.
        if (void* block = diag_rsp_malloc(size)) return block;
        const diagbuf_port* port = diagbuf_get_port();
        if (!waits || port == nullptr || !port->connected()) return nullptr;
        if (diag_signal_waits(kDiagPortClose) != 0) return nullptr;
        diag_timed_wait(kMemoryWaitMs);
    }
}

bool complete(Response* response) {
    const diagpkt::Completion completion = response->completion;
    if (completion.call == nullptr) return false;
    completion.call(response->payload(), response->length, completion.parameter);
    return true;
}

// The packet in the encoder, which keeps it until it is sent whole.
diagbuf_encoder encoder(kDiagbufResponses);
diagbuf_packet packet;

bool send(Response* response) {
    // Busy means that an earlier call stopped halfway through this same response, so it goes on
    // instead of starting anew.
    if (!encoder.busy()) {
        packet.clear();
        packet.add(response->payload(), response->length);
        encoder.begin(packet);
    }
    if (!encoder.encode()) return false;

    // The host expects the answer to this one as it has framed the request.
    const void* payload = response->payload();
    if (response->length >= 4 && diagpkt_subsys_get_id(payload) == kDiagSubsystemId &&
        diagpkt_subsys_get_cmd_code(payload) == kSwitchFraming) {
        encoder.flush();
        diagbuf_set_framing(diagbuf_framing::kVersion);
    }
    return true;
}

}  // namespace

// A length of 100 takes 28 + 100 + 2 = 130 bytes. The payload is zeroed apart from the command in
// its first byte; a length of 0 has no room even for that.
void* diagpkt_alloc(std::uint8_t command, std::size_t length) {
    if (length > kDiagLongestResponse) return nullptr;
    const std::size_t size = sizeof(Response) + length + sizeof kTrailer;
    void* block = diag_rsp_malloc(size);
    if (block == nullptr && in_diag_task()) block = wait_for_memory(size);
    if (block == nullptr) return nullptr;

    auto* response = static_cast<Response*>(block);
    *response = {};
    // Taken and cleared, so that only the first response allocated for a request gets the
    // callback. A failed allocation returns earlier and leaves it in place.
    if (in_diag_task()) response->completion = std::exchange(diagpkt::next_completion, {});
    response->guard = kAllocated;
    response->allocated = length;
    if (length != 0) std::memset(response->payload(), 0, length);
    set_length(response, length);
    if (length != 0) response->payload()[0] = command;
    return response->payload();
}

void* diagpkt_subsys_alloc(std::uint8_t subsystem, std::uint16_t command, std::size_t length) {
    if (length < 4) return nullptr;
    void* response = diagpkt_alloc(kDiagSubsystem, length);
    if (response == nullptr) return nullptr;
    ByteWriter out(response, 4);
    out.u8(kDiagSubsystem);
    out.u8(subsystem);
    out.le16(command);
    return response;
}

// A greater length is ignored. From 10 to 6, the trailer is written again at offsets 6 and 7,
// where check() looks from then on.
void diagpkt_shorten(void* payload, std::size_t length) {
    if (payload == nullptr) return;
    Response* response = response_of(payload);
    check(response);
    if (length < response->length) set_length(response, length);
}

void diagpkt_commit(void* payload) {
    if (payload == nullptr) return;
    Response* response = response_of(payload);
    // Appending twice would set `next` to null and cut off the responses queued behind.
    if (response->guard == kCommitted) return;
    check(response);
    if (response->length == 0) return diag_rsp_free(response);
    // Marked before it is linked, because once in the queue it may be sent and freed.
    response->guard = kCommitted;
    append(response);
    diag_request_rsp_drain();
}

void diagpkt_free(void* payload) {
    if (payload == nullptr) return;
    check(response_of(payload));
    diag_rsp_free(response_of(payload));
}

// The error code stands where the command would, followed by at most 16 bytes of the request: 20
// bytes of request give a response of 17.
void* diagpkt_err_rsp(diagpkt_error error, const void* request, std::size_t length) {
    const std::size_t echoed = std::min(length, kLongestEcho);
    void* response = diagpkt_alloc(error, 1 + echoed);
    if (response == nullptr) return nullptr;
    ByteWriter out(response, 1 + echoed);
    out.u8(error);
    out.bytes(request, echoed);
    return response;
}

bool diagpkt_rsp_q_drain() {
    while (first != nullptr) {
        // A callback takes the response in place of the port. When send() returns false, the
        // response stays at the head and the next drain goes on with it.
        if (!complete(first) && !send(first)) return false;
        remove_first();
    }
    encoder.flush();
    return true;
}

void diagpkt_rsp_q_drop() {
    // Comes first, since the encoder's packet may be built on the payload that the loop is about
    // to free.
    encoder.drop();
    while (first != nullptr) {
        complete(first);
        remove_first();
    }
}
