// User data in the four convergence layers.
//
// A packet is cut into frames as far as its DLCI's pool has items, and further as frames leave, so
// no frame size loses data.
#include <algorithm>
#include <utility>

#include "dataservices/tethering/cmux/internal.h"
#include "dataservices/tethering/cmux/pools.h"

namespace ds_mux {
namespace {

enum Fragment : std::uint8_t {
    kMiddle = 0x01,
    kBegin = 0x41,
    kFinal = 0x81,
    kWhole = kBegin | kFinal,
};

constexpr std::uint32_t kGoOnLevel = 0;

// ---- To the host

bool has_leading_octet(Layer layer) { return layer == kWithStatus || layer == kFragments; }

// Octets of user data in a frame.
std::uint32_t piece_size(const Connection::Parameters& parameters) {
    const std::uint32_t size = std::min<std::uint32_t>(parameters.n1, kLongestInformation);
    return size != 0 && has_leading_octet(parameters.layer) ? size - 1 : size;
}

bool ds_mux_io_transmit_cl_three_data(std::uint32_t length, std::uint32_t size) {
    if (length <= size) return true;
    MSG_ERROR(
        "ds_mux_io_transmit_cl_three_data(): packet length is exceeding, pkt len %d frame size %d ",
        length, size);
    return false;
}

bool can_send(const Connection& connection, const dsm_item_type* packet) {
    const Connection::Parameters& parameters = connection.parameters;
    const std::uint32_t size = piece_size(parameters);
    return connection.is_connected && size != 0 &&
           ds_mux_util_data_frame_type(parameters.frame_type) != FrameType::kNone &&
           (parameters.layer != kWholePackets ||
            ds_mux_io_transmit_cl_three_data(dsm_length_packet(packet), size));
}

void tell_failure() { MSG_ERROR("ds_mux_io_transmit_data(): Unable to transmit the packet"); }

// Takes the next piece off the packet that is begun. Null: the rest of that packet is lost.
dsm_item_type* cut_frame(Connection& connection, bool is_first) {
    const Connection::Parameters& parameters = connection.parameters;
    dsm_pool_mgmt_type* pool = frame_pool(connection.dlci);
    dsm_item_type* piece = std::exchange(connection.begun, nullptr);
    bool is_sound = dsm_split_packet(&piece, &connection.begun, piece_size(parameters), pool);

    if (is_sound && has_leading_octet(parameters.layer)) {
        const std::uint8_t fragment =
            (is_first ? kBegin : kMiddle) | (connection.begun == nullptr ? kFinal : kMiddle);
        const std::uint8_t octet =
            parameters.layer == kFragments ? fragment : connection.begun_status;
        is_sound = dsm_pushdown_packed(&piece, &octet, 1, pool) == 1;
    }
    Frame frame = ds_mux_util_init_frame_info(connection.dlci,
                                              ds_mux_util_data_frame_type(parameters.frame_type));
    frame.length = dsm_length_packet(piece);
    if (is_sound && ds_mux_util_encode_frame(&piece, frame) == kDsMuxOk) return piece;

    tell_failure();
    dsm_free_packet(&piece);
    dsm_free_packet(&connection.begun);
    return nullptr;
}

void send_or_queue(const Connection& connection, dsm_item_type* frame, Burst& burst) {
    dsm_watermark_type* queue = transmit_queue(connection.dlci);
    if (queue == nullptr) return dsm_free_packet(&frame);
    if (connection.parameters.layer == kPlain && connection.flow_mask == 0 &&
        dsm_is_wm_empty(queue)) {
        return void(burst.add(frame));
    }
    dsm_enqueue(queue, &frame);
    set_signal(signal_of(kTransmitSignal, connection.dlci));
}

void cut_frames(Connection& connection) {
    Burst burst;
    while (frame_pool(connection.dlci)->free_count >= kItemsOfFrame) {
        const bool is_first = connection.begun == nullptr;
        if (is_first) {
            connection.begun = static_cast<dsm_item_type*>(q_get(&connection.unframed));
            if (connection.begun == nullptr) return;
            connection.begun_status = connection.begun->app_field;
        }
        if (dsm_item_type* frame = cut_frame(connection, is_first)) {
            send_or_queue(connection, frame, burst);
        }
    }
}

void items_returned(dsm_pool_mgmt_type* pool, std::int8_t, std::uint32_t) {
    for (std::uint8_t dlci = 1; dlci < kDlcis; ++dlci) {
        if (pool == frame_pool(dlci)) set_signal(signal_of(kTransmitSignal, dlci));
    }
}

// ---- From the host

void ds_mux_logical_process_rx_data_frames(Frame& frame, Layer layer) {
    if (layer == kWithStatus) {
        const std::int32_t status = dsm_pull8(&frame.information);
        if (status < 0) {
            return MSG_ERROR(
                "ds_mux_logical_process_rx_data_frames unable to pull up signal octet ");
        }
        ds_mux_logical_set_v24_from_host(frame.dlci, status);
    }
    ds_mux_logical_input_rx_data(frame.dlci, &frame.information);
}

// False: the fragment is dropped. A packet that outgrows the room for it goes with it.
bool ds_mux_process_rx_frag_data_frames(Connection& connection, Frame& frame) {
    const std::int32_t control = dsm_pull8(&frame.information);
    if (control == kBegin || control == kWhole) {
        dsm_free_packet(&connection.reassembly);
    } else if ((control != kMiddle && control != kFinal) || connection.reassembly == nullptr) {
        return false;
    }
    dsm_append(&connection.reassembly, &frame.information);
    if (control == kFinal || control == kWhole) {
        ds_mux_logical_input_rx_data(frame.dlci, &connection.reassembly);
        return true;
    }
    if (connection.reassembly == nullptr) connection.reassembly = dsm_new_buffer(waiting_pool());
    if (move_into(waiting_pool(), &connection.reassembly)) return true;
    dsm_free_packet(&connection.reassembly);
    return false;
}

}  // namespace

void data_init() {
    for (std::uint8_t dlci = 1; dlci < kDlcis; ++dlci) {
        dsm_pool_mgmt_type* pool = frame_pool(dlci);
        dsm_reg_mem_event_level(pool, kGoOnLevel, pool->item_count / 2);
        dsm_reg_mem_event_cb(pool, kGoOnLevel, true, items_returned);
    }
}

ds_mux_result ds_mux_io_transmit_data(std::uint8_t dlci, std::uint8_t lines,
                                      dsm_item_type* packet) {
    Connection* connection = ds_mux_get_dlci_conn_ptr(dlci);
    if (connection == nullptr || !can_send(*connection, packet)) {
        tell_failure();
        dsm_free_packet(&packet);
        return kDsMuxFailed;
    }
    packet->app_field = (lines & (kFc | kRtc | kDv)) | kRtr | kLastOctet;
    q_put(&connection->unframed, &packet->link);
    cut_frames(*connection);
    return kDsMuxOk;
}

void ds_mux_io_dlci_tx_sig_hdlr(Signal, std::uint32_t dlci) {
    Connection* connection = find_connection(dlci);
    if (connection == nullptr) return;
    dsm_watermark_type* queue = transmit_queue(dlci);
    if (queue != nullptr && connection->flow_mask == 0) {
        Burst burst;
        while (dsm_item_type* frame = dsm_dequeue(queue)) burst.add(frame);
    }
    cut_frames(*connection);
}

void receive_data(Frame& frame) {
    note_use(frame.dlci);
    const Layer layer = ds_mux_get_cl_type(frame.dlci);
    if (layer != kFragments) return ds_mux_logical_process_rx_data_frames(frame, layer);
    if (!ds_mux_process_rx_frag_data_frames(*find_connection(frame.dlci), frame)) {
        MSG_ERROR("ds_mux_process_rx_frag_data_frames(): dropping dsm ptr ");
    }
}

}  // namespace ds_mux
