#include "platform/usb/cdc.h"

#include <algorithm>
#include <utility>

namespace usb {
namespace {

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
    ++(status == kCdcCancelled ? counters.cancelled : total);
    if (endpoint < counters.endpoints.size()) ++counters.endpoints[endpoint];
}

void end_read(cdc_function& function, int status, std::size_t size) {
    count(function.endpoint, counters.reads, status);
    function.client->read_done({status, std::exchange(function.read, {}).data(), size});
}

void end_writes(cdc_function& function, int status, std::size_t number) {
    if (number == 0) return;
    std::array<cdc_completion, cdc_function::kMostWrites> ended;
    for (std::size_t i = 0; i < number; ++i) {
        const iovec& write = function.writes[i];
        ended[i] = {status, write.iov_base, status == kCdcDone ? write.iov_len : 0};
        count(function.endpoint + 1, counters.writes, status);
    }
    std::shift_left(function.writes.begin(), function.writes.end(), number);
    function.write_count -= number;
    function.client->write_done(std::span(ended).first(number));
}

void cancel_what_was_aborted(cdc_function& function) {
    if (std::exchange(function.cancels_read, false) && !function.read.empty()) {
        end_read(function, kCdcCancelled, 0);
    }
    if (std::exchange(function.cancels_writes, false)) {
        function.written = 0;
        end_writes(function, kCdcCancelled, function.write_count);
    }
}

void move_writes(cdc_function& function) {
    if (function.write_count == 0 || function.cancels_writes) return;
    auto rest = function.writes;
    rest[0].iov_base = static_cast<char*>(rest[0].iov_base) + function.written;
    rest[0].iov_len -= function.written;
    function.written += bus::send(function.place, std::span(rest).first(function.write_count));

    std::size_t whole = 0;
    while (whole < function.write_count && function.written >= function.writes[whole].iov_len) {
        function.written -= function.writes[whole++].iov_len;
    }
    end_writes(function, kCdcDone, whole);
}

void move_read(cdc_function& function) {
    if (function.read.empty() || function.cancels_read) return;
    const std::size_t size = bus::receive(function.place, function.read);
    if (size != 0) end_read(function, kCdcDone, size);
}

}  // namespace

void serve(cdc_function& function) {
    cancel_what_was_aborted(function);
    if (!function.is_enabled || is_suspended()) return;
    if (const auto state = std::exchange(function.notification, {})) {
        bus::send_serial_state(function.place, *state);
        function.client->notification_done(kCdcDone);
    }
    move_writes(function);
    move_read(function);
}

void disable(cdc_function& function) {
    if (!function.is_enabled) return;
    // A completion may start another transfer.
    while (!function.read.empty() || function.write_count != 0 || function.notification) {
        function.cancels_read = function.cancels_writes = true;
        cancel_what_was_aborted(function);
        if (std::exchange(function.notification, {})) {
            function.client->notification_done(kCdcCancelled);
        }
    }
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
            return {client.encapsulated_response()};
        default:
            return {kUsbNotSupported};
    }
}

}  // namespace usb

int cdc_read(cdc_function* function, void* buffer, std::uint32_t size) {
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

int cdc_send_encap_response(cdc_function* function, std::span<const std::uint8_t> response) {
    const int result = usb::admit(function, true);
    if (result == kUsbOk) usb::bus::answer({kUsbOk, {response.begin(), response.end()}});
    return result;
}

void cdc_handle_tx_completion(cdc_function* function) {
    if (function->write_count != 0) usb::wake_task();
}

void cdc_abort_read(cdc_function* function) {
    function->cancels_read = !function->read.empty();
    usb::wake_task();
}

void cdc_abort_write(cdc_function* function) {
    function->cancels_writes = function->write_count != 0;
    usb::wake_task();
}
