#include "core/wiredconnectivity/hsusb/serial/obex.h"

#include <utility>

#include "core/wiredconnectivity/hsusb/log/log.h"

namespace hsu {

void ObexPort::initialise(cdc_function* function, bool is_trace) {
    attach(function);
    is_trace_ = is_trace;
    bam_.function = function;
    HSU_ASSERT(hsu_bus_mode_register_core_cb(kPrimaryCore, on_bus_mode, this) != 0);
}

// ---- The user's side

bool ObexPort::open(const sio_open_type& record, const Setup& setup) {
    is_bypassed_ = bam_.is_in_bam_mode = is_trace_ && record.open_param->bam_mode == 1;
    if (!SerialPort::open(record, setup)) return is_bypassed_ = bam_.is_in_bam_mode = false;
    if (is_bypassed_ && is_enabled_) hsu_al_obex_enable_bam();
    return true;
}

void ObexPort::transmit(dsm_item_type* chain) {
    is_bypassed_ ? dsm_free_packet(&chain) : SerialPort::transmit(chain);
}

bool ObexPort::ioctl(std::uint32_t command, void* parameter) {
    switch (command) {
        case kSioDtrNotify:
            if (parameter == nullptr) return false;
            dtr_changed_ = *static_cast<const sio_line_callback*>(parameter);
            tell_dtr();
            return true;
        case kSioDtrQuiet:
            dtr_changed_ = {};
            return true;
        case kSioDtrGet:
            if (parameter == nullptr) return false;
            *static_cast<std::uint8_t*>(parameter) = holds() || dtr_;
            return true;
        case kSioDtrGetNow:
            if (parameter == nullptr) return false;
            *static_cast<std::uint8_t*>(parameter) = dtr_;
            return true;
        case kSioCdOn:
        case kSioCdOff:
        case kSioRiOn:
        case kSioRiOff:
        case kSioInboundFlowOn:
        case kSioInboundFlowOff:
        case kSioDtrOn:
        case kSioDtrOff:
            return true;
        default:
            return SerialPort::ioctl(command, parameter);
    }
}

void ObexPort::on_closed() {
    dtr_changed_ = {};
    if (bam_.is_running) hsu_al_bam_stop_endless_transfer(&bam_);
    is_bypassed_ = bam_.is_in_bam_mode = false;
}

void ObexPort::set_dtr(bool on) {
    if (std::exchange(dtr_, on) != on) tell_dtr();
}

void ObexPort::tell_dtr() const {
    if (dtr_changed_.function != nullptr) dtr_changed_.function(dtr_changed_.argument);
}

// ---- The host's side

void ObexPort::enabled() {
    SerialPort::enabled();
    bam_.is_enabled = true;
    if (is_bypassed_) hsu_al_obex_enable_bam();
    set_dtr(true);
}

void ObexPort::disabled() {
    SerialPort::disabled();
    bam_.is_enabled = bam_.is_running = false;
    if (!holds()) drop_backlog();
    set_dtr(false);
}

void ObexPort::uninitialised() {
    SerialPort::uninitialised();
    hsu_bus_mode_unregister_core_cb(kPrimaryCore, on_bus_mode, this);
}

void ObexPort::resumed() {
    if (bam_is_set_up_) hsu_al_bam_unregister_wakeup_event(&bam_);
    if (!is_bypassed_) SerialPort::resumed();
}

void ObexPort::on_bus_mode(hsu_bus_mode mode, void* self) {
    if (mode == hsu_bus_mode::kSuspended) static_cast<ObexPort*>(self)->suspended();
}

void ObexPort::suspended() {
    if (std::exchange(bam_.is_running, false)) hsu_al_bam_register_wakeup_event(&bam_);
    if (!is_trace_ || is_bypassed_ || !is_enabled_ || !has_pending_writes()) return;
    HSU_LOG(kData, "%s, dbgss_nonbam_mode_abort_write");
    abort_writes();
}

// ---- BAM mode

void ObexPort::on_bam_event(void* self, std::uint32_t event) {
    HSU_ASSERT(event == kBamPipeWakeUp);
    if (static_cast<ObexPort*>(self)->is_enabled_) hsu_al_task_request_remote_wakeup();
}

void ObexPort::hsu_al_obex_enable_bam() {
    if (bam_.is_running) return;
    if (!std::exchange(bam_is_set_up_, true)) {
        bam_.port = kHsuTracePort;
        bam_.on_event = on_bam_event;
        bam_.context = this;
        hsu_bam_sm_note_connection();
        HSU_ASSERT(hsu_al_bam_allocate_pipes(&bam_) == 1);
        core_dbm_init(kPrimaryCore);
        hsu_al_bam_dbm_ep_init(&bam_);
        hsu_al_bam_init_pipes_for_ipa_and_bam(&bam_);
        hsu_al_bam_pipe_enable(&bam_, true, true);
        hsu_al_bam_utils_peer_all_pipe_enable();
        core_set_bam_pipe_params_for_dbm(kPrimaryCore, &bam_);
    }
    // Also when the pipes are set up: a host may configure anew without a reset, of which the state
    // machine hears nothing.
    if (hsu_al_bam_start_endless_transfer(&bam_)) {
        HSU_LOG(kBam, "%s, cdc_sps_read_write_infinite_dbgss");
    }
}

}  // namespace hsu
