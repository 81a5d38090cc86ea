/*
 * Keeps the transfers that a client starts on a function and completes them against the bus. A
 * starting call checks the function's state and records the transfer there; serve() later delivers
 * cancellations and then moves notification, writes, reads and the endless pipe as far as the bus
 * takes them. Network writes can also move at once, through cdc_handle_tx_completion(). A transfer
 * is taken out of the function before its client hears of the end, so the client may start the
 * next one from within the callback.
 */
#include "platform/usb/cdc.h"

#include <algorithm>
#include <utility>

#include "platform/hw/bam/bam.h"

namespace usb {
namespace {

// Callers work out is_sound before the null check here, so they test the pointer themselves when
// they look into the function. A disabled function is invalid even on a suspended bus;
// kUsbSuspended is left for calls that would otherwise pass.
int admit(const cdc_function* function, bool is_sound) {
    int result = kUsbOk;
    if (function == nullptr || !function->is_enabled || !is_sound) {
        result = kUsbInvalid;
    } else if (is_suspended()) {
        result = kUsbSuspended;
    }
    if (result != kUsbOk) ++counters.refused;
    return result;
}

void count(std::size_t endpoint, std::uint32_t& total, int status) {
    // A cancelled transfer goes into the common cancelled count instead of the reads or writes,
    // but its endpoint counts it either way.
    ++(status == kCdcCancelled ? counters.cancelled : total);
    if (endpoint < counters.endpoints.size()) ++counters.endpoints[endpoint];
}

void end_read(cdc_function& function, int status, std::size_t size) {
    count(function.endpoint, counters.reads, status);
    // The exchange empties function.read before the client is called, so that a cdc_read() from
    // read_done() is not refused.
    function.client->read_done({status, std::exchange(function.read, {}).data(), size});
}

// Frames that are there; or all that is left of the batch, as cancelled.
void end_reads(cdc_function& function, int status) {
    std::array<cdc_completion, cdc_function::kMostReads> ended;
    std::size_t number = 0;
    for (const std::span<std::uint8_t> buffer : function.unfilled) {
        // For a cancellation the 0 becomes an optional that holds a value, so the loop does not
        // stop and every remaining buffer ends with size 0. An empty frame likewise completes its
        // buffer; only a missing one ends the loop.
        const auto size = status == kCdcDone ? bus::receive_frame(function.place, buffer) : 0;
        if (!size) break;
        ended[number++] = {status, buffer.data(), *size};
        count(function.endpoint, counters.reads, status);
    }
    // With 5 buffers waiting and 2 frames received, the last 3 stay unfilled for later rounds. A
    // new batch is accepted only when none is left.
    function.unfilled = function.unfilled.subspan(number);
    if (number != 0) function.client->reads_done(std::span(ended).first(number));
}

bool is_reading(const cdc_function& function) {
    return !function.read.empty() || !function.unfilled.empty();
}

void end_writes(cdc_function& function, int status, std::size_t number) {
    if (number == 0) return;
    std::array<cdc_completion, cdc_function::kMostWrites> ended;
    for (std::size_t i = 0; i < number; ++i) {
        const iovec& write = function.writes[i];
        ended[i] = {status, write.iov_base, status == kCdcDone ? write.iov_len : 0};
        count(function.endpoint + 1, counters.writes, status);
    }
    // The client gets the copies in ended, so the queue can close up first: of 5 writes with 2
    // ended, the other 3 move to the front and write_done() may already fill the places behind
    // them.
    std::shift_left(function.writes.begin(), function.writes.end(), number);
    function.write_count -= number;
    function.client->write_done(std::span(ended).first(number));
}

void cancel_what_was_aborted(cdc_function& function) {
    // The flag is cleared even when no read is left, so it cannot hit a later one.
    if (std::exchange(function.cancels_read, false) && is_reading(function)) {
        function.is_network ? end_reads(function, kCdcCancelled)
                            : end_read(function, kCdcCancelled, 0);
    }
    if (std::exchange(function.cancels_writes, false)) {
        // This counted bytes of the first write, which is dropped now. Even if part of it was
        // sent, it is reported with size 0.
        function.written = 0;
        end_writes(function, kCdcCancelled, function.write_count);
    }
}

void move_frames(cdc_function& function) {
    std::size_t sent = 0;
    for (const iovec& frame : std::span(function.writes).first(function.write_count)) {
        const auto* bytes = static_cast<const std::uint8_t*>(frame.iov_base);
        // Frames go out whole and in order. The first one refused stays at the head of the queue.
        if (!bus::send_frame(function.place, {bytes, frame.iov_len})) break;
        ++sent;
    }
    end_writes(function, kCdcDone, sent);
}

void move_writes(cdc_function& function) {
    // Once an abort is asked for, nothing more is sent, not even by cdc_handle_tx_completion();
    // the task then ends the writes as cancelled.
    if (function.write_count == 0 || function.cancels_writes) return;
    if (function.is_network) return move_frames(function);
    // A copy, because the completions need the full lengths and the original addresses.
    auto rest = function.writes;
    rest[0].iov_base = static_cast<char*>(rest[0].iov_base) + function.written;
    rest[0].iov_len -= function.written;
    function.written += bus::send(function.place, std::span(rest).first(function.write_count));

    std::size_t whole = 0;
    // Turns the bytes sent into whole writes. With writes of 100 and 50 bytes and 30 sent before,
    // the bus is offered 70 and 50; if it takes 90, written is 120, the first write ends and 20
    // remain as progress in the second.
    while (whole < function.write_count && function.written >= function.writes[whole].iov_len) {
        function.written -= function.writes[whole++].iov_len;
    }
    end_writes(function, kCdcDone, whole);
}

void move_read(cdc_function& function) {
    if (!is_reading(function) || function.cancels_read) return;
    if (function.is_network) return end_reads(function, kCdcDone);
    // A serial read ends with whatever has come, even if the buffer is not full. With nothing
    // there it stays pending.
    const std::size_t size = bus::receive(function.place, function.read);
    if (size != 0) end_read(function, kCdcDone, size);
}

void pump(cdc_function& function) {
    while (function.endless_pipe) {
        // The pipe is asked for more only when the last part is gone, since unsent points into
        // from_pipe and a new part would overwrite it.
        if (function.unsent.empty()) {
            const auto size = hw::bam_get(hw::kUsbBam, *function.endless_pipe, function.from_pipe);
            function.unsent = std::span(function.from_pipe).first(size);
        }
        if (function.unsent.empty()) return;
        const iovec part = {function.unsent.data(), function.unsent.size()};
        function.unsent = function.unsent.subspan(bus::send(function.place, {&part, 1}));
        // The bus is full; the rest goes first in the next round.
        if (!function.unsent.empty()) return;
    }
}

pc::Answer hand_out_response(cdc_function& function) {
    if (!function.is_network) return {kUsbNotSupported};
    const auto response = std::exchange(function.response, {});
    if (!response) {
        ++counters.refused;
        return {kUsbInvalid};
    }
    // The bytes are copied before response_done(), after which the client may reuse its memory.
    pc::Answer answer = {kUsbOk, {response->begin(), response->end()}};
    function.client->response_done(kCdcDone);
    return answer;
}

}  // namespace

void serve(cdc_function& function) {
    // Comes before the check below, so that aborted transfers end on a suspended bus too.
    cancel_what_was_aborted(function);
    if (!function.is_enabled || is_suspended()) return;
    if (const auto state = std::exchange(function.notification, {})) {
        bus::send_serial_state(function.place, *state);
        function.client->notification_done(kCdcDone);
    }
    move_writes(function);
    move_read(function);
    pump(function);
}

void enable(cdc_function& function) {
    if (!std::exchange(function.is_enabled, true)) function.client->enabled();
}

void disable(cdc_function& function) {
    if (!function.is_enabled) return;
    // A completion may start another transfer.
    while (is_reading(function) || function.write_count != 0 || function.notification) {
        function.cancels_read = function.cancels_writes = true;
        cancel_what_was_aborted(function);
        if (std::exchange(function.notification, {})) {
            function.client->notification_done(kCdcCancelled);
        }
    }
    if (std::exchange(function.response, {})) function.client->response_done(kCdcCancelled);
    function.endless_pipe = {};
    // Bytes left from the pipe must not go out after the function is enabled again.
    function.unsent = {};
    function.is_enabled = false;
    function.client->disabled();
}

pc::Answer answer(cdc_function& function, const bus::Request& request) {
    cdc_client& client = *function.client;
    cdc_line_coding coding{};
    switch (request.kind) {
        case bus::Request::kSetControlLines:
            return {client.set_control_lines(request.value)};
        case bus::Request::kSetLineCoding:
            if (request.data.size() != coding.size()) return {kUsbInvalid};
            std::ranges::copy(request.data, coding.begin());
            return {client.set_line_coding(coding)};
        case bus::Request::kGetLineCoding: {
            const int status = client.get_line_coding(coding);
            if (status != kUsbOk) return {status};
            return {status, {coding.begin(), coding.end()}};
        }
        case bus::Request::kCommand:
            return {client.encapsulated_command(request.data)};
        case bus::Request::kGetResponse:
            return hand_out_response(function);
        case bus::Request::kSetPacketFilter:
            return {client.set_packet_filter(request.value)};
        default:
            return {kUsbNotSupported};
    }
}

}  // namespace usb

int cdc_read(cdc_function* function, void* buffer, std::uint32_t size) {
    // A size of 0 is refused because an empty span stands for no read at all.
    const int result = usb::admit(function, size != 0 && function && function->read.empty());
    if (result != kUsbOk) return result;
    function->read = {static_cast<std::uint8_t*>(buffer), size};
    usb::wake_task();
    return kUsbOk;
}

int cdc_write(cdc_function* function, const void* data, std::uint32_t size) {
    const int result = usb::admit(
        function, size != 0 && function && function->write_count < cdc_function::kMostWrites);
    if (result != kUsbOk) return result;
    // Only the address is kept, so the data must stay in place until write_done(). The const is
    // cast away to fit iovec.
    function->writes[function->write_count++] = {const_cast<void*>(data), size};
    usb::wake_task();
    return kUsbOk;
}

int cdc_acm_notify_serial_state(cdc_function* function, std::uint16_t state) {
    const int result = usb::admit(function, function && !function->notification);
    if (result != kUsbOk) return result;
    function->notification = state;
    usb::wake_task();
    return kUsbOk;
}

int cdc_read_multiple(cdc_function* function, void* const* buffers, const std::uint32_t* sizes,
                      std::uint32_t count, std::uint32_t) {
    const int result = usb::admit(
        function, function && function->unfilled.empty() && count <= cdc_function::kMostReads);
    if (result != kUsbOk) return result;
    for (std::uint32_t i = 0; i < count; ++i) {
        function->batch[i] = {static_cast<std::uint8_t*>(buffers[i]), sizes[i]};
    }
    function->unfilled = std::span(function->batch).first(count);
    usb::wake_task();
    return kUsbOk;
}

int cdc_write_multiple(cdc_function* function, const void* const* frames,
                       const std::uint32_t* sizes, std::uint32_t count, std::uint32_t) {
    // The batch is taken whole or not at all: with 14 writes queued, 2 more pass and 3 are
    // refused. write_count never exceeds kMostWrites, so the subtraction cannot wrap.
    const int result = usb::admit(
        function, function && count <= cdc_function::kMostWrites - function->write_count);
    if (result != kUsbOk) return result;
    for (std::uint32_t i = 0; i < count; ++i) {
        function->writes[function->write_count++] = {const_cast<void*>(frames[i]), sizes[i]};
    }
    // The task is not woken here; the frames leave with the next cdc_handle_tx_completion() or
    // round of serve().
    return kUsbOk;
}

int cdc_ecm_notify_connection(cdc_function* function, bool is_connected) {
    const int result = usb::admit(function, true);
    if (result == kUsbOk) usb::bus::network_notices().is_connected = is_connected;
    return result;
}

int cdc_ecm_notify_speed_change(cdc_function* function, std::uint32_t upstream,
                                std::uint32_t downstream) {
    const int result = usb::admit(function, true);
    if (result != kUsbOk) return result;
    usb::bus::network_notices().upstream = upstream;
    usb::bus::network_notices().downstream = downstream;
    return kUsbOk;
}

int cdc_send_encap_response(cdc_function* function, std::span<const std::uint8_t> response) {
    if (const int result = usb::admit(function, true); result != kUsbOk) return result;
    // The earlier response has to be fetched or cancelled first. This is not counted as refused.
    if (function->response) return kUsbBusy;
    function->response = response;
    return cdc_resend_response_available(function);
}

int cdc_resend_response_available(cdc_function* function) {
    const int result = usb::admit(function, function && function->response);
    if (result == kUsbOk) ++usb::bus::network_notices().responses_available;
    return result;
}

bool cdc_is_ready(const cdc_function* function) { return !function->response; }

int cdc_sps_read_write_infinite(cdc_function* function, std::uint8_t, bool,
                                std::uint8_t consumer_pipe, bool writes) {
    const int result = usb::admit(function, writes && consumer_pipe < hw::kUsbBam.pipes);
    if (result != kUsbOk) return result;
    function->endless_pipe = consumer_pipe;
    // Lets the pipe raise the interrupt that wakes the task. The wake_task() below covers data
    // that is already there.
    hw::bam_on_offer(usb::bus::raise_news);
    usb::wake_task();
    return kUsbOk;
}

void cdc_sps_stop_infinite(cdc_function* function, std::uint8_t pipe) {
    if (function->endless_pipe == pipe) function->endless_pipe = {};
}

// A serial port's writes complete with the bus's news. The network's senders are more urgent than
// the core's task, and have few buffers.
void cdc_handle_tx_completion(cdc_function* function) {
    if (function->is_network && !usb::is_suspended()) usb::move_writes(*function);
}

cdc_endpoints cdc_get_endpoints(const cdc_function* function) {
    constexpr std::uint8_t kIn = 0x80;
    const auto number = static_cast<std::uint8_t>(function->endpoint + 1);
    // A function at endpoint 0 gets 0x82, 1 and 0x81; the next, at 2, gets 0x84, 3 and 0x83.
    return {static_cast<std::uint8_t>(kIn | (number + 1)), number,
            static_cast<std::uint8_t>(kIn | number)};
}

void cdc_abort_read(cdc_function* function) {
    // Set only when a read is pending, so that an abort with nothing to abort cannot cancel the
    // next read.
    function->cancels_read = usb::is_reading(*function);
    usb::wake_task();
}

void cdc_abort_write(cdc_function* function) {
    function->cancels_writes = function->write_count != 0;
    usb::wake_task();
}
