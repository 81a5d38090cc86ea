#include <cstring>

#include "core/memory/dsm/dsm.h"
#include "core/services/diag/diagcomm/diagcomm.h"
#include "core/services/diag/heaps/diag_heaps.h"
#include "core/services/diag/task/diag.h"
#include "core/services/diag/task/task.h"
#include "platform/kernel/kernel.h"

namespace {

constexpr std::uint8_t kEventReport = 96;

diag::Decoder decoder;
timer_type fall_back_timer;  // has the decoder look at the clock when nothing more comes
bool packet_came = false;

dsm_item_type* received = nullptr;  // from the port, the first item partly decoded
std::size_t decoded = 0;

// The next packet of the port; empty when it has no more. An item may be empty.
std::span<const std::uint8_t> next_packet() {
    for (;;) {
        if (received == nullptr) {
            received = diagcomm_sio_get_rx();
            if (received == nullptr) return {};
        }
        auto in = std::span<const std::uint8_t>(received->data_ptr, received->used);
        in = in.subspan(decoded);
        const auto packet = decoder.next(in);
        decoded = received->used - in.size();
        if (in.empty()) {
            received = dsm_free_buffer(received);
            decoded = 0;
        }
        if (!packet.empty()) return packet;
    }
}

// Followed by the request.
struct Queued {
    Queued* next;
    diagpkt_completion completion;
    std::uint32_t parameter;
    std::uint32_t length;
};
Queued* first = nullptr;
Queued** last = &first;

Queued* take_queued() {
    const kernel::InterruptLock lock;
    Queued* taken = first;
    if (taken == nullptr) return nullptr;
    first = taken->next;
    if (first == nullptr) last = &first;
    return taken;
}

}  // namespace

diag::Decoder& diag::host_decoder() { return decoder; }
bool diag::host_was_here() { return packet_came; }
void diag::begin_anew() {
    decoder.reset();
    diagbuf_set_framing(diagbuf_framing::kHdlc);
}

void diag::serve_packet(std::span<const std::uint8_t> packet) {
    packet_came = true;
    diagpkt_process(packet.data(), packet.size());
    if (packet.front() == kEventReport) save_event_switch();
}

void diag::receive_init() { osal_def_timer(&fall_back_timer, &diag_thread, kDiagReceived); }

void diag::receive() {
    const auto packet = next_packet();
    if (!packet.empty()) {
        diag_rx_notify();  // there may be more
        serve_packet(packet);
    } else {
        decoder.drop_late_rest();
    }
    if (decoder.check_fall_back()) osal_set_timer(&fall_back_timer, Decoder::kFallBackMs);
    while (Queued* request = take_queued()) {
        diagpkt_process(request + 1, request->length, request->completion, request->parameter);
        diag_cmd_free(request);
    }
}

bool diag_queue_request(const void* data, std::size_t length, diagpkt_completion completion,
                        std::uint32_t parameter) {
    if (data == nullptr || length == 0) return false;
    auto* request = static_cast<Queued*>(diag_cmd_malloc(sizeof(Queued) + length));
    if (request == nullptr) return false;
    *request = {nullptr, completion, parameter, static_cast<std::uint32_t>(length)};
    std::memcpy(request + 1, data, length);
    {
        const kernel::InterruptLock lock;
        *last = request;
        last = &request->next;
    }
    diag_rx_notify();
    return true;
}
