#include "core/wiredconnectivity/hsusb/serial/port.h"

#include <utility>

#include "core/wiredconnectivity/hsusb/log/log.h"
#include "core/wiredconnectivity/hsusb/os/buffers.h"
#include "core/wiredconnectivity/hsusb/serial/serial.h"

namespace hsu {
namespace {

constexpr std::uint32_t kPacketSize = 512;
constexpr std::uint8_t kFlowOfClosedPort = 7;

}  // namespace

bool SerialPort::open(const sio_open_type& record, const Setup& setup) {
    HSU_ASSERT(!is_open() && setup.most_writes <= kMostWrites);
    read_size_ = setup.pool->item_size / kPacketSize * kPacketSize;
    if (read_size_ == 0 || record.stream_id == SIO_NO_STREAM_ID) return false;
    record_ = record;
    setup_ = setup;
    holds_ = setup.holds.value_or(holds_);
    code_ = hsu_conf_sel_port_to_iface(record.port_id);
    statistics_ = {};
    if (opens_++ == 0) {
        resume_timer_ = make_timer<SerialPort, &SerialPort::on_resume_timer>(kResumeTimer);
        flush_timer_ = make_timer<SerialPort, &SerialPort::on_flush_timer>(kFlushTimer);
        throttle_timer_ = make_timer<SerialPort, &SerialPort::on_throttle_timer>(kThrottleTimer);
    }
    set_up_read();
    return true;
}

bool SerialPort::ioctl(std::uint32_t command, void* parameter) {
    auto* flow = static_cast<sio_flow_control*>(parameter);
    if (command == kSioFlowControlSet && flow != nullptr) {
        record_.tx_flow = flow->tx;
        record_.rx_flow = flow->rx;
        return true;
    }
    if (command == kSioFlowControlGet && flow != nullptr) {
        *flow = {record_.tx_flow, record_.rx_flow};
        return true;
    }
    return command == kHsuAccepted || command == kSioBitRateSet;
}

// After a flush no write is pending, so only a close without one has writes to abort.
void SerialPort::close() {
    HSU_ASSERT(references_ == 0);
    is_closing_ = true;
    if (std::exchange(buffered_, {})) dsm_free_packet(&reading_);
    stop_transfer_timers();
    if (pending_count_ != 0) {
        ++references_;
        has_aborted_ = true;
        HSU_LOG(kData, "%s, al_ser_base_internal_abort_write");
        cdc_abort_write(function_);
    }
    if (reading_ != nullptr) {
        ++references_;
        HSU_LOG(kData, "%s, al_ser_base_internal_abort_read");
        cdc_abort_read(function_);
    }
    if (references_ != 0) return;
    HSU_LOG(kData, "%s, hsu_al_ser_base_close, no_rw_inprog, cb 0x%8X", closed_);
    hsu_al_ser_base_i_internal_close();
}

void SerialPort::close_when_sent(sio_done_callback done) {
    closed_ = done;
    start_flush();
}

void SerialPort::release_reference() {
    if (references_ != 0 && --references_ == 0) hsu_al_ser_base_i_internal_close();
}

void SerialPort::hsu_al_ser_base_i_internal_close() {
    HSU_LOG(kData, "%s, hsu_al_ser_base_i_internal_close, close_complete_cb 0x%8X", closed_);
    hsu_timer_cancel(&flush_timer_);
    drop_backlog();
    if (record_.rx_queue != nullptr) dsm_empty_queue(record_.rx_queue);
    on_closed();
    record_ = {.tx_flow = kFlowOfClosedPort, .rx_flow = kFlowOfClosedPort};
    is_closing_ = is_transferring_ = is_flushing_ = has_aborted_ = waits_for_pool_ = false;
    short_packets_ = 0;
    if (!std::exchange(takes_data_, true)) post(Inbox::kAcm, nullptr);

    const sio_done_callback callbacks[] = {std::exchange(flushed_, nullptr),
                                           std::exchange(closed_, nullptr)};
    HSU_LOG(kData, "%s, al_ser_on_close, success");
    for (const sio_done_callback done : callbacks) {
        if (done != nullptr) done();
    }
}

void SerialPort::enabled() {
    HSU_ASSERT(!std::exchange(is_enabled_, true));
    HSU_LOG(kData, "%s, %s", name());
    if (!is_active()) return;
    set_up_read();
    if (holds_) arm_resume_timer();
}

void SerialPort::disabled() {
    HSU_ASSERT(std::exchange(is_enabled_, false));
    HSU_LOG(kData, "%s, %s", name());
    if (!holds_) stop_transfer_timers();
}

void SerialPort::uninitialised() {
    if (is_active()) close();
    function_ = nullptr;
}

void SerialPort::resumed() {
    if (!is_enabled_ || !is_active()) return;
    if (holds_) arm_resume_timer();
    if (!takes_data_ || reading_ != nullptr) return;
    HSU_LOG(kData, "%s, hsu_al_ser_base_i_resumed, queuing_rx_buffer");
    set_up_read();
}

void SerialPort::stop_transfer_timers() {
    if (opens_ == 0) return;
    hsu_timer_cancel(&resume_timer_);
    hsu_timer_cancel(&throttle_timer_);
    is_transferring_ = pending_count_ != 0;
}

// The table of names has no gap between the serial functions and the modem ports.
const char* SerialPort::name() const {
    return name_of(Names::kInterface, static_cast<std::uint32_t>(code_) - is_modem_port());
}

}  // namespace hsu
