#include <algorithm>
#include <utility>

#include "core/kernel/memory/memory.h"
#include "core/wiredconnectivity/hsusb/log/log.h"
#include "core/wiredconnectivity/hsusb/os/buffers.h"
#include "core/wiredconnectivity/hsusb/os/records.h"
#include "core/wiredconnectivity/hsusb/serial/port.h"

namespace hsu {
namespace {

constexpr std::uint32_t kResumeMs = 20;
constexpr std::uint32_t kFlushStepMs = 20;
constexpr std::uint32_t kFlushLimitMs = 200;
constexpr std::uint32_t kSer4HeaderSize = 52;  // begins a series of transfers

#define DIAG_LOG(...) (code_ == Function::DIAG ? HSU_LOG(kData, __VA_ARGS__) : void())

bool is_asleep(usb_device_state state) {
    using enum usb_device_state;
    return state == kSuspended || state == kWaking || state == kDetached;
}

}  // namespace

// ---- From the user to the core

void SerialPort::transmit(dsm_item_type* chain) {
    ++statistics_.transmits;
    if (!is_enabled_ || is_closing_) {
        ++statistics_.dropped_sent;
        return holds_ ? enqueue(chain) : dsm_free_packet(&chain);
    }
    send_all();  // nothing overtakes what waits
    if (pending_count_ < setup_.most_writes && !has_backlog() && !is_sending_all_) {
        if (send(chain)) send_all();
    } else {
        enqueue(chain);
    }
    if (pending_count_ != 0 || has_backlog()) arm_resume_timer();
}

bool SerialPort::has_backlog() const {
    return held_back_ != nullptr ||
           (record_.tx_queue != nullptr && dsm_is_wm_empty(record_.tx_queue) == 0);
}

void SerialPort::enqueue(dsm_item_type* chain) {
    if (record_.tx_queue != nullptr) return dsm_enqueue(record_.tx_queue, &chain);
    ++statistics_.dropped_sent;
    dsm_free_packet(&chain);
}

void SerialPort::send_all() {
    if (std::exchange(is_sending_all_, true)) return;  // a callback of the queue transmits
    while (is_enabled_ && is_active() && has_backlog()) {
        if (pending_count_ >= setup_.most_writes) {
            arm_resume_timer();
            break;
        }
        dsm_item_type* chain = std::exchange(held_back_, nullptr);
        if (chain == nullptr) {
            DIAG_LOG("%s, DIAG AL SEND ALL");
            ++statistics_.dequeues;
            chain = dsm_dequeue(record_.tx_queue);
        }
        if (!send(chain)) break;
    }
    is_sending_all_ = false;
}

bool SerialPort::send(dsm_item_type* chain) {
    if (core_get_device_state(kPrimaryCore) == usb_device_state::kSuspended) {
        HSU_LOG(kData, "%s, during_suspend, ser_if_data_ptr 0x%08X", this);
    }
    Write write{chain, nullptr};
    const std::span<const std::uint8_t> bytes = prepare(write);
    if (bytes.empty()) {
        ++statistics_.dropped_sent;
        release(write);
        return true;
    }
    note_write(bytes);
    const int result = cdc_write(function_, bytes.data(), bytes.size());
    if (result == kUsbSuspended) {
        release(write);
        HSU_LOG(kData, "%s, ESUSPENDED, dropping_all_pacet_tx_wmq");
        ++statistics_.dropped_sent;
        drop_backlog();
        end_transfer_if_done();
        return false;
    }
    HSU_ASSERT(result == kUsbOk);
    pending_[pending_count_++] = write;
    is_transferring_ = true;
    ++statistics_.writes;
    statistics_.sent_bytes += bytes.size();
    statistics_.most_pending = std::max(statistics_.most_pending, pending_count_);
    cdc_handle_tx_completion(function_);
    return true;
}

// The bytes of one transfer; the rest of the chain is held back. Empty: there is nothing to send.
std::span<const std::uint8_t> SerialPort::prepare(Write& write) {
    dsm_item_type& first = *write.chain;
    std::span<const std::uint8_t> bytes(first.data_ptr, first.used);
    const bool may_gather = first.pkt_ptr != nullptr && !holds_ &&
                            !setup_.sends_application_buffers &&
                            first.used + first.pkt_ptr->used < int{kGatherSize};
    if (std::uint8_t* buffer = may_gather ? take_gather_buffer() : nullptr) {
        ++statistics_.gathered;
        held_back_ = split_chain(&first, kGatherSize);
        write.gathered = buffer;
        bytes = {buffer, copy_from_chain({buffer, kGatherSize}, &first)};
    } else {
        held_back_ = std::exchange(first.pkt_ptr, nullptr);
        if (setup_.sends_application_buffers) bytes = application_buffer(first);
    }
    if (bytes.empty()) return {};
    kron_mem_cache_clean(bytes.data(), bytes.size(), CacheOperation::kClean, Cache::kData);
    if (kron_lookup_physaddr(bytes.data()) != 0) return bytes;
    HSU_LOG(kFailures, "%s, Error: Addr passed is not mapped");
    return {};
}

std::span<const std::uint8_t> SerialPort::application_buffer(const dsm_item_type& item) const {
    if (item.app_field == 0) HSU_LOG(kFailures, "%s, hsu_efs_sync_app_field_null");
    if (item.app_ptr != nullptr)
        return {static_cast<const std::uint8_t*>(item.app_ptr), item.app_field};
    HSU_LOG(kFailures, "%s, hsu_efs_sync_app_ptr_null");
    return {};
}

void SerialPort::note_write(std::span<const std::uint8_t> bytes) {
    if (code_ == Function::MDM) capture_modem_data(Direction::kTransmit, bytes);
    DIAG_LOG("%s, buf 0x%X, size %u", bytes.data(), bytes.size());
    if (code_ != Function::SER4) return;
    HSU_LOG(kSer4, "%s, ser4_transfer_submitted, buf_size %u", bytes.size());
    if (bytes.size() == kSer4HeaderSize) application_completions_ = 0;
}

// ---- Completions

void SerialPort::write_done(std::span<const cdc_completion> writes) {
    const InContext context(Context::kWrite);
    HSU_ASSERT(writes.size() <= pending_count_);
    for (const cdc_completion& write : writes) note_completion(write);
    const auto unsent = std::ranges::find_if(
        writes, [](const cdc_completion& write) { return write.status != kCdcDone; });
    const bool was_aborted = std::exchange(has_aborted_, false);

    if (is_closing_) {
        HSU_LOG(kData, "%s, CLOSING, pending_chain_cnt %u", pending_count_);
        free_pending(writes.size());
        if (pending_count_ == 0) release_reference();
        return;
    }
    if (unsent != writes.end() && !was_aborted && holds_) {
        return take_back(unsent - writes.begin(), writes.size());
    }
    if (was_aborted) {
        DIAG_LOG("%s, CANCELLED, pending_chain_cnt %u", pending_count_);
        drop_backlog();
    }
    free_pending(writes.size());
    DIAG_LOG("%s, DEC %u, pending_chain_cnt %u", writes.size(), pending_count_);
    if (unsent == writes.end()) send_all();
    end_transfer_if_done();
}

void SerialPort::note_completion(const cdc_completion& write) {
    HSU_ASSERT(write.status >= kCdcError && write.status <= kCdcCancelled);
    if (write.status == kCdcError) ++statistics_.write_errors;
    if (write.status == kCdcDone) DIAG_LOG("%s, buf 0x%X, size %u", write.buffer, write.size);
    if (write.status == kCdcCancelled) {
        ++statistics_.cancelled;
        HSU_LOG(kData, "%s, CDC_TRANSFER_CANCELLED, ser_if_data_ptr 0x%X, is_abort_write_issued %d",
                this, has_aborted_);
    }
    if (code_ == Function::SER4) {
        HSU_LOG(kSer4, "%s, SER4, packet_tansfer_completed, mem_read_counter %u",
                application_completions_++);
    }
}

// What the core has cancelled by itself is sent again. That keeps the order only when no later
// write is still on its way.
void SerialPort::take_back(std::size_t completed, std::size_t reported) {
    if (reported != pending_count_) {
        HSU_LOG(kFailures,
                "%s, recover_dropped_packet, unable_to_recover, pending_chain_cnt %u, req_num %u",
                pending_count_, reported);
        ++statistics_.dropped_sent;
        return free_pending(reported);
    }
    free_pending(completed);
    while (pending_count_ != 0) {
        Write& write = pending_[--pending_count_];
        if (held_back_ != nullptr) dsm_append(&write.chain, &held_back_);
        held_back_ = std::exchange(write.chain, nullptr);
        release(write);
    }
    ++statistics_.resent;
    DIAG_LOG("%s, CANCELLED_2, pending_chain_cnt %u", pending_count_);
    if (is_sending_all_) return;
    HSU_LOG(kData, "%s, recover_dropped, al_ser_base_tx_check_complete, ser_if_data_ptr 0x%08X",
            this);
    hsu_al_task_enqueue_cmd([](void* self) { static_cast<SerialPort*>(self)->on_resume_timer(); },
                            this);
}

void SerialPort::release(Write write) {
    if (write.gathered != nullptr) return_gather_buffer(write.gathered);
    dsm_free_packet(&write.chain);
}

void SerialPort::free_pending(std::size_t count) {
    const auto before = pending_;
    std::shift_left(pending_.begin(), pending_.end(), count);
    pending_count_ -= count;
    for (const Write& write : std::span(before).first(count)) release(write);
}

void SerialPort::drop_backlog() {
    dsm_free_packet(&held_back_);
    if (record_.tx_queue != nullptr) dsm_empty_queue(record_.tx_queue);
}

void SerialPort::abort_writes() {
    has_aborted_ = true;
    cdc_abort_write(function_);
}

void SerialPort::end_transfer_if_done() {
    if (pending_count_ != 0 || has_backlog()) return;
    is_transferring_ = false;
    if (!is_flushing_) return;
    HSU_LOG(kData, "%s, hsu_al_ser_base_i_tx_done, cb_invote, flush_tx_complete_cb 0x%8X",
            flushed_);
    end_flush();
}

void SerialPort::arm_resume_timer() {
    if (!hsu_timer_is_running(resume_timer_)) hsu_timer_set(&resume_timer_, kResumeMs);
}

// A bus that is suspended completes nothing; its resume starts the timer again.
void SerialPort::on_resume_timer() {
    if (!is_enabled_ || !is_active()) return;
    ++statistics_.resume_runs;
    if (waits_for_pool_) set_up_read();
    cdc_handle_tx_completion(function_);
    const bool is_suspended = is_asleep(core_get_device_state(kPrimaryCore));
    send_all();
    if (is_suspended) return hsu_timer_cancel(&resume_timer_);
    if (pending_count_ != 0 || has_backlog()) arm_resume_timer();
}

// ---- Flushing

void SerialPort::flush(sio_done_callback done) {
    if (is_flushing_)
        HSU_LOG(kData, "%s, hsu_al_ser_base_flush_tx, already_called, cb 0x%8X", flushed_);
    flushed_ = done;
    start_flush();
}

void SerialPort::start_flush() {
    cdc_handle_tx_completion(function_);
    send_all();
    if (!is_transferring_) {
        HSU_LOG(kData, "%s, hsu_al_ser_base_flush_tx, cb_called, cb 0x%8X", flushed_);
        return end_flush();
    }
    is_flushing_ = true;
    flush_ms_ = 0;
    HSU_LOG(kData, "%s, hsu_al_ser_base_flush_tx, start_timer, timeout %u", kFlushStepMs);
    hsu_timer_set(&flush_timer_, kFlushStepMs);
}

void SerialPort::on_flush_timer() {
    flush_ms_ += kFlushStepMs;
    if (!is_transferring_) return end_flush();  // the function was disabled
    if (flush_ms_ < kFlushLimitMs) {
        cdc_handle_tx_completion(function_);
        return hsu_timer_set(&flush_timer_, kFlushStepMs);
    }
    HSU_LOG(kData, "%s, al_ser_base_flush_tx_timer_cb, aborting");
    if (has_aborted_ || pending_count_ != 0) return abort_writes();
    drop_backlog();
    end_transfer_if_done();
}

void SerialPort::end_flush() {
    is_flushing_ = false;
    hsu_timer_cancel(&flush_timer_);
    if (const sio_done_callback done = std::exchange(flushed_, nullptr)) done();
    if (closed_ != nullptr && is_active()) close();
}

}  // namespace hsu
