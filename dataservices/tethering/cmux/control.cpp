// Frames that connect and disconnect, and the host's messages on DLCI 0.
#include <algorithm>
#include <utility>

#include "dataservices/tethering/cmux/internal.h"
#include "dataservices/tethering/cmux/pools.h"
#include "platform/bytes/bytes.h"

namespace ds_mux {
namespace {

ds_mux_result respond(const Frame& to, FrameType type) {
    return transmit_frame(ds_mux_util_fill_frame_info(to.dlci, type, false, to.poll_final),
                          nullptr);
}

ds_mux_result close_down() {
    ds_mux_close_down_mux();
    return kDsMuxClosedDown;
}

// A host that opens a channel again has restarted. With DLCI 0 it begins with all of them anew.
void end_former_connections(std::uint8_t opened) {
    for (std::uint8_t dlci = 1; dlci <= kDsMuxPorts; ++dlci) {
        Connection* connection = opened == 0 || opened == dlci ? find_connection(dlci) : nullptr;
        if (connection != nullptr && connection->is_connected) ds_mux_disconnect_dlci(*connection);
    }
}

// The UA took longer than the host waits: the channel stays as they have negotiated it.
bool is_repeated(const Frame& sabm) {
    const Connection* connection = find_connection(sabm.dlci);
    return sabm.dlci != 0 && sabm.poll_final && connection != nullptr && connection->is_connected &&
           !connection->has_been_used;
}

ds_mux_result ds_mux_process_sabm_cmd_frames(const Frame& frame) {
    ds_mux_logging_log_connection_status(frame.dlci, kConnectionAsked, "%s", "");
    if (is_repeated(frame)) return respond(frame, FrameType::kUa);
    if (frame.poll_final) end_former_connections(frame.dlci);
    Connection* connection = frame.poll_final ? ds_mux_get_alloc_conn_ptr(frame.dlci) : nullptr;
    if (connection == nullptr) return kDsMuxFailed;
    if (frame.dlci != 0 && !ds_mux_is_dlci0_connected()) {
        MSG_ERROR("Received SABM for DLCI %d before SABM for DLCI 0", frame.dlci);
        return kDsMuxFailed;
    }
    connection->is_connected = true;
    connection->has_been_used = false;
    if (frame.dlci != 0) ds_mux_logical_notify_conneted_dlci(frame.dlci);
    const ds_mux_result result = respond(frame, FrameType::kUa);
    ds_mux_logging_log_connection_status(frame.dlci, kConnected, "Result %d", result);
    return result;
}

// The module sends nothing that a UA would answer.
ds_mux_result ds_mux_process_ua_resp_frames(const Frame& frame) {
    return ds_mux_get_dlci_conn_ptr(frame.dlci) != nullptr ? kDsMuxOk : kDsMuxFailed;
}

// DLCI 0 goes only with the multiplexer: without it, not even a close down would be heard. A host
// that starts says DM to what its former self was sent, perhaps behind its own SABM.
ds_mux_result ds_mux_process_dm_cmd_frames(const Frame& frame) {
    if (frame.dlci == 0) return kDsMuxOk;
    Connection* connection = ds_mux_get_dlci_conn_ptr(frame.dlci);
    if (connection == nullptr) return kDsMuxFailed;
    ds_mux_disconnect_dlci(*connection);
    return kDsMuxOk;
}

ds_mux_result ds_mux_process_disc_cmd_frames(const Frame& frame) {
    Connection* connection = ds_mux_get_dlci_conn_ptr(frame.dlci);
    if (connection == nullptr) {
        MSG(kMsgMedium, " ds_mux_process_disc_cmd_frames Sending DM dlci id %d ", frame.dlci);
        return respond(frame, FrameType::kDm);
    }
    const ds_mux_result result = respond(frame, FrameType::kUa);
    ds_mux_disconnect_dlci(*connection);
    if (frame.dlci != 0) return result;
    MSG(kMsgHigh,
        " ds_mux_process_disc_cmd_frames: Received DISC for DLCI%d, treating it as CLD command ",
        frame.dlci);
    return close_down();
}

// ---- Messages

struct MessageKind;
const MessageKind* ds_mux_get_msg_type(std::uint8_t octet);

// One whose type and length octets have been taken from its frame.
struct Message {
    Frame& frame;
    MessageType type;
    std::uint8_t length_octet;

    bool has_length(std::size_t count) const { return length_octet == (count << 1 | kLastOctet); }
    // No checksum covers a message in a UIH frame: a disturbed status may look like one without
    // values. But those of the status then stand where only another message may.
    bool has_no_value() const {
        std::uint8_t next;
        const bool is_last = dsm_peek_byte(frame.information, 0, &next) == 0;
        return has_length(0) && (is_last || ds_mux_get_msg_type(next) != nullptr);
    }
    bool take(std::span<std::uint8_t> values) const {
        return dsm_pullup_ext(&frame.information, values.data(), values.size()) == values.size();
    }

    // With these values, or else with `rest`, which it takes over.
    ds_mux_result answer(Bytes values = {}, dsm_item_type* rest = nullptr) const {
        std::uint8_t octets[10];
        ByteWriter out(octets);
        out.u8(type);
        out.u8(length_octet);
        out.bytes(values);
        if (!ds_mux_is_flow_enabled(0) ||
            dsm_pushdown_packed(&rest, octets, out.size(), frame_pool(0)) == 0) {
            dsm_free_packet(&rest);
            return kDsMuxFailed;
        }
        const bool as_command = frame.type == FrameType::kUih;
        return transmit_frame(
            ds_mux_util_fill_frame_info(0, frame.type, as_command, frame.poll_final), rest);
    }
};

using PnValues = std::array<std::uint8_t, 8>;
constexpr std::uint8_t kPnDlciBits = 0x3F;

ds_mux_result negotiate(const Message& message, const PnValues& values) {
    ByteReader in(values);
    Connection* connection = ds_mux_get_alloc_conn_ptr(in.u8() & kPnDlciBits);
    const std::uint8_t kinds = in.u8();
    const Connection::Parameters asked{.frame_type = std::uint8_t(kinds & 0x0F),
                                       .layer = Layer((kinds >> 4) + 1),
                                       .priority = in.u8(),
                                       .t1 = in.u8(),
                                       .n1 = in.le16(),
                                       .n2 = in.u8(),
                                       .k = in.u8()};
    if (connection == nullptr || connection->is_connected || asked.layer > kFragments ||
        ds_mux_util_data_frame_type(asked.frame_type) == FrameType::kNone) {
        return kDsMuxFailed;
    }
    const ds_mux_result result = message.answer(values);
    ds_mux_update_dlci_params(*connection, asked);
    return result;
}

ds_mux_result ds_mux_process_pn_msg_cmd(const Message& message) {
    PnValues values{};
    const bool is_whole = message.has_length(values.size()) && message.take(values);
    const ds_mux_result result = is_whole ? negotiate(message, values) : kDsMuxFailed;
    const std::uint8_t dlci = values[0] & kPnDlciBits;
    note_use(dlci);
    MSG(kMsgMedium, " ds_mux_process_pn_msg_cmd result %d dlci id %d ", result, dlci);
    ds_mux_logging_log_connection_status(dlci, kParametersAsked, "Result %d ", result);
    return result;
}

ds_mux_result ds_mux_process_pn_msg_resp(const Message& message) {
    PnValues values;
    if (!message.has_length(values.size()) || !message.take(values)) return kDsMuxFailed;
    Connection* connection = ds_mux_get_alloc_conn_ptr(values[0] & kPnDlciBits);
    if (connection == nullptr) return kDsMuxFailed;
    ds_mux_send_outstanding_msg(*connection, kPn);
    return kDsMuxOk;
}

ds_mux_result ds_mux_process_msc_msg_cmd(const Message& message) {
    if ((message.length_octet & kLastOctet) == 0) {
        MSG_ERROR(
            "msg_len should be 2 or 3 (dlci v24 [break]) => EA bit must be set, but it is 0 => it "
            "means len on 2 bytes!");
    }
    if (!message.has_length(2) && !message.has_length(3)) return kDsMuxFailed;
    std::array<std::uint8_t, 3> octets{};
    const auto values = std::span(octets).first(message.length_octet >> 1);
    if (!message.take(values)) return kDsMuxFailed;
    const std::uint8_t dlci = values[0] >> 2, status = values[1];
    if (dlci >= kDlcis) return kDsMuxFailed;

    note_use(dlci);
    ds_mux_logical_set_v24_from_host(dlci, status);
    const ds_mux_result result = message.answer(values);
    MSG(kMsgMedium, " ds_mux_process_msc_msg_cmd dlci id %d v24 signal byte %d len %d result %d",
        dlci, status, values.size(), result);
    ds_mux_logging_log_connection_status(dlci, kStatusReceived, "Result %d Signal byte %d", result,
                                         status);
    return result;
}

ds_mux_result ds_mux_process_msc_msg_resp(const Message& message) {
    if ((message.length_octet & kLastOctet) == 0) {
        MSG_ERROR(
            "msg_len should be 2 (dlci v24) => EA bit must be set, but it is 0 => it means len on "
            "2 bytes!");
    }
    std::array<std::uint8_t, 2> values{};
    const bool is_whole = message.has_length(values.size()) && message.take(values);
    const std::uint8_t dlci = values[0] >> 2;
    Connection* connection = is_whole ? ds_mux_get_dlci_conn_ptr(dlci) : nullptr;
    if (connection == nullptr) {
        MSG_ERROR("ds_mux_process_msc_msg_resp(): Error in processing MSC resp %d dlci_id %d",
                  kDsMuxFailed, dlci);
        return kDsMuxFailed;
    }
    ds_mux_send_outstanding_msg(*connection, kMsc);
    return kDsMuxOk;
}

ds_mux_result save_power(const Message& message) {
    if (!message.has_no_value()) return kDsMuxFailed;
    const ds_mux_result result = message.answer();
    if (result == kDsMuxOk) enter_power_save();
    return result;
}

ds_mux_result close_on_request(const Message& message) {
    if (!message.has_no_value()) return kDsMuxFailed;
    return message.answer() == kDsMuxOk ? close_down() : kDsMuxFailed;
}

ds_mux_result return_pattern(const Message& message) {
    const ds_mux_result result =
        message.answer({}, std::exchange(message.frame.information, nullptr));
    MSG(kMsgMedium, "ds_mux_process_rx_msgs_frames test command processing is done \n");
    return result;
}

template <auto Change>
ds_mux_result switch_flow(const Message& message) {
    if (!message.has_no_value()) return kDsMuxFailed;
    for (std::uint8_t dlci = 1; dlci < kDlcis; ++dlci) Change(dlci, kStoppedAll);
    return message.answer();
}

ds_mux_result ignore(const Message&) { return kDsMuxOk; }

// NSC, RPN, RLS and SNC fare as types that nobody knows.
struct MessageKind {
    MessageType type;
    ds_mux_result (*command)(const Message&);
    ds_mux_result (*response)(const Message&);
};
constexpr MessageKind kMessages[] = {
    {kPn, ds_mux_process_pn_msg_cmd, ds_mux_process_pn_msg_resp},
    {kPsc, save_power, ignore},
    {kCld, close_on_request, ignore},
    {kTest, return_pattern, ignore},
    {kFcOn, switch_flow<ds_mux_enable_flow_mask>, ignore},
    {kFcOff, switch_flow<ds_mux_disable_flow_mask>, ignore},
    {kMsc, ds_mux_process_msc_msg_cmd, ds_mux_process_msc_msg_resp},
};

const MessageKind* ds_mux_get_msg_type(std::uint8_t octet) {
    const auto* kind = std::ranges::find(kMessages, octet & ~kCommandBit, &MessageKind::type);
    return kind == std::end(kMessages) ? nullptr : kind;
}

ds_mux_result ds_mux_process_rx_msgs_frames(Frame& frame) {
    ds_mux_result result = kDsMuxOk;
    while (result == kDsMuxOk && frame.information != nullptr) {
        std::uint8_t head[2];
        if (dsm_pullup_ext(&frame.information, head, sizeof head) != sizeof head) break;
        const auto [type, length] = head;
        const MessageKind* kind = ds_mux_get_msg_type(type);
        if (kind == nullptr) return kDsMuxFailed;
        const auto process = (type & kCommandBit) != 0 ? kind->command : kind->response;
        result = process({frame, kind->type, length});
    }
    return result;
}

}  // namespace

ds_mux_result ds_mux_process_ctrl_frames(Frame& frame) {
    switch (frame.type) {
        case FrameType::kSabm:
            return ds_mux_process_sabm_cmd_frames(frame);
        case FrameType::kUa:
            return ds_mux_process_ua_resp_frames(frame);
        case FrameType::kDm:
            return ds_mux_process_dm_cmd_frames(frame);
        case FrameType::kDisc:
            return ds_mux_process_disc_cmd_frames(frame);
        default:
            return ds_mux_process_rx_msgs_frames(frame);
    }
}

}  // namespace ds_mux
