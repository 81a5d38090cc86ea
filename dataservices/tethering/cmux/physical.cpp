// The stream to the host.
#include <algorithm>
#include <utility>

#include "dataservices/tethering/cmux/internal.h"
#include "platform/kernel/kernel.h"

using namespace ds_mux;

namespace {

constexpr std::uint32_t kLowBytes = 175'000, kHighBytes = 350'000, kMostBytes = 400'000;

struct PhysicalPort {
    std::int16_t stream = SIO_NO_STREAM_ID;
    std::uint8_t dtr = 0;
    dsm_watermark_type received{};
    q_type chunks{};
    Decoder decoders[2];
    Decoder* decoder = &decoders[0];
    Decoder* after_pause = &decoders[1];
    kernel::Ticks last_look = 0;  // into an empty `received`
    bool has_paused = false;      // the host, before what is in `received`
};
// Its queues end with the multiplexer, never with the program.
auto& port = *new std::optional<PhysicalPort>;

void for_all_dlcis(void (*change)(std::uint8_t, std::uint32_t), std::uint32_t bits) {
    for (std::uint8_t dlci = 0; dlci < kDlcis; ++dlci) change(dlci, bits);
}

void dtr_changed(Signal, std::uint32_t) {
    sio_ioctl(port->stream, kSioDtrGet, &port->dtr);
    if (port->dtr == 0) return for_all_dlcis(ds_mux_disable_flow_mask, kNoDtr | kStoppedHere);
    forget_host_flow_control();
    for_all_dlcis(ds_mux_enable_flow_mask, kNoDtr | kStoppedHere);
}

std::uint32_t count_flags(const dsm_item_type* chunk) {
    std::uint32_t count = 0;
    for (; chunk != nullptr; chunk = chunk->pkt_ptr) {
        count += std::count(chunk->data_ptr, chunk->data_ptr + chunk->used, kFlag);
    }
    return count;
}

void take_while_saving_power(dsm_item_type* chunk) {
    if (count_flags(chunk) == 0) return dsm_free_packet(&chunk);
    ds_mux_phys_transmit(chunk);
    ds_mux_set_mux_state(DS_MUX_STATE_WAKING);
}

dsm_item_type* copy_of(dsm_item_type* chunk) {
    dsm_item_type* copy = nullptr;
    dsm_dup_packet(&copy, chunk, 0, dsm_length_packet(chunk));
    return copy;
}

// Half a frame may never end: its host has restarted, or it was noise. So a frame that begins right
// behind a pause is decoded beside it, and the one that is whole first counts.
ds_mux_result decode(dsm_item_type* chunk) {
    Decoder*& decoder = port->decoder;
    Decoder*& after_pause = port->after_pause;
    std::uint8_t first = 0;
    if (std::exchange(port->has_paused, false)) {
        after_pause->forget_half_frame();
        dsm_peek_byte(chunk, 0, &first);
    }
    const bool begins = first == kFlag && decoder->is_in_frame();
    dsm_item_type* copy = begins || after_pause->is_in_frame() ? copy_of(chunk) : nullptr;
    const ds_mux_result result = decoder->ds_mux_util_decode_input(chunk);
    if (copy != nullptr && !decoder->has_frame()) {
        after_pause->ds_mux_util_decode_input(std::exchange(copy, nullptr));
        if (after_pause->has_frame()) std::swap(decoder, after_pause);
    }
    if (decoder->has_frame()) after_pause->forget_half_frame();
    dsm_free_packet(&copy);
    return result;
}

// Noise wakes the module too. Only a frame tells that the host is there.
void take_while_waking(dsm_item_type* chunk) {
    if (count_flags(chunk) == dsm_length_packet(chunk)) ds_mux_phys_transmit(copy_of(chunk));
    if (decode(chunk) != kDsMuxOk) {
        MSG_ERROR("ds_mux_util_decode_input(): DS MUX is expecting valid frame ");
    }
    if (!port->decoder->has_frame()) return;
    ds_mux_set_mux_state(DS_MUX_STATE_RUNNING);
    for_all_dlcis(ds_mux_enable_flow_mask, kPowerSaving);
}

void take(dsm_item_type* chunk) {
    switch (mux_state()) {
        case DS_MUX_STATE_RUNNING:
            return void(decode(chunk));
        case DS_MUX_STATE_POWER_SAVE:
            return take_while_saving_power(chunk);
        case DS_MUX_STATE_WAKING:
            return take_while_waking(chunk);
        default:
            return dsm_free_packet(&chunk);
    }
}

bool ds_mux_io_validate_frame(const Frame& frame) {
    if (frame.dlci < kDlcis && frame.type != FrameType::kNone &&
        frame.length <= kLongestInformation) {
        return true;
    }
    MSG_ERROR("ds_mux_io_validate_frame(): Invalid frame dlci id %d frame type %d len %d",
              frame.dlci, int(frame.type), frame.length);
    return false;
}

ds_mux_result ds_mux_io_process_rx_frames() {
    while (const FramePtr frame = port->decoder->next_frame()) {
        if (!ds_mux_io_validate_frame(*frame)) continue;
        if (frame->dlci != 0 && (frame->type == FrameType::kUih || frame->type == FrameType::kUi)) {
            receive_data(*frame);
        } else if (ds_mux_process_ctrl_frames(*frame) == kDsMuxClosedDown) {
            return kDsMuxClosedDown;
        }
    }
    return kDsMuxOk;
}

dsm_item_type* next_chunk() {
    port->last_look = kernel::tick_get();
    return dsm_dequeue(&port->received);
}

void received_again(dsm_watermark_type*, void*) {
    constexpr kernel::Ticks kLongestGap = 5;
    if (kernel::tick_get() - port->last_look > kLongestGap) port->has_paused = true;
    set_signal(kReceiveSignal);
}

void ds_mux_io_rx_sig_hdlr(Signal, std::uint32_t) {
    while (dsm_item_type* chunk = next_chunk()) {
        log_physical(kLogFromHost, chunk);
        take(chunk);
        if (ds_mux_io_process_rx_frames() == kDsMuxClosedDown) return;  // `port` has gone
    }
}

}  // namespace

namespace ds_mux {

void create_physical_port() {
    dsm_watermark_type& received = port.emplace().received;
    dsm_queue_init(&received, kMostBytes, &port->chunks);
    received.low = kLowBytes;
    received.high = kHighBytes;
    received.non_empty = received_again;
    ds_mux_set_sig_handler(kReceiveSignal, ds_mux_io_rx_sig_hdlr, 0);
    ds_mux_enable_sig(kReceiveSignal);
}

bool open_physical_port(std::int16_t stream) {
    if (stream == SIO_NO_STREAM_ID || !port) return false;
    port->stream = stream;
    ds_mux_set_sig_handler(kDtrSignal, dtr_changed, 0);
    ds_mux_enable_sig(kDtrSignal);
    sio_line_callback changed{[](void*) { set_signal(kDtrSignal); }, nullptr};
    sio_ioctl(stream, kSioDtrNotify, &changed);
    sio_ioctl(stream, kSioDtrGet, &port->dtr);
    return true;
}

void destroy_physical_port() {
    ds_mux_disable_sig(kReceiveSignal);
    ds_mux_disable_sig(kDtrSignal);
    dsm_queue_destroy(&port->received);
    port.reset();
}

Burst::~Burst() { sio_transmit(port->stream, chain_); }

ds_mux_result Burst::add(dsm_item_type* frame) {
    if (port->dtr == 0) sio_ioctl(port->stream, kSioDtrGetNow, &port->dtr);
    if (port->dtr == 0) {
        dsm_free_packet(&frame);
        return kDsMuxFailed;
    }
    log_physical(kLogToHost, frame);
    *end_ = frame;
    while (*end_ != nullptr) end_ = &(*end_)->pkt_ptr;
    return kDsMuxOk;
}

ds_mux_result ds_mux_phys_transmit(dsm_item_type* packet) { return Burst().add(packet); }

ds_mux_result transmit_frame(Frame frame, dsm_item_type* information) {
    frame.length = dsm_length_packet(information);
    if (ds_mux_util_encode_frame(&information, frame) == kDsMuxOk) {
        return ds_mux_phys_transmit(information);
    }
    dsm_free_packet(&information);
    return kDsMuxFailed;
}

void enter_power_save() {
    for_all_dlcis(ds_mux_disable_flow_mask, kPowerSaving);
    ds_mux_set_mux_state(DS_MUX_STATE_POWER_SAVE);
}

}  // namespace ds_mux

void ds_mux_update_phys_rx_wmk(dsm_item_type* from_host) {
    if (port) return dsm_enqueue(&port->received, &from_host);
    MSG_ERROR("ds_mux_update_phys_rx_wmk, Phys RX WMK Ptr is NULL");
    dsm_free_packet(&from_host);
}

dsm_watermark_type* ds_mux_phy_get_rx_wmk() {
    if (port) return &port->received;
    MSG_ERROR("ds_mux_phy_get_rx_wmk(): Invalid rx wmk");
    return nullptr;
}

bool ds_mux_phys_is_open() { return port && port->stream != SIO_NO_STREAM_ID; }
