// The record of each DLCI: its parameters, its flow control, and the commands that the module
// sends.
#include "dataservices/tethering/cmux/internal.h"
#include "dataservices/tethering/cmux/pools.h"

namespace ds_mux {
namespace {

constexpr std::uint8_t kLowestPriority = 63;
// T2 is kept in this unit; its default of 30 makes 300 ms between repeats.
constexpr std::uint32_t kTimerUnitMs = 10;

// Indexed by DLCI; an empty place means that there is no record. Pointers to a record end with
// ds_mux_disconnect_dlci().
std::array<std::optional<Connection>, kDlcis> connections;

// ---- Commands

ds_mux_result ds_mux_io_transmit_msg_cmd(const Connection& connection) {
    // The command travels on channel 0, so that channel's flow decides, not the flow of the
    // channel it describes.
    if (!ds_mux_is_flow_enabled(0)) {
        MSG(kMsgMedium, "ds_mux_io_transmit_msg_cmd DLCI 0 is flow controlled");
        return kDsMuxFlowControlled;
    }
    // For DLCI 1 this gives e3 05 07 and the status: a length of 2 is 2 << 1 | 1, and the address
    // is 1 << 2 | 2 | 1. The caller must have set outstanding.
    const std::uint8_t octets[] = {kMsc | kCommandBit, 2 << 1 | kLastOctet,
                                   std::uint8_t(connection.dlci << 2 | kCommandBit | kLastOctet),
                                   *connection.outstanding};
    dsm_item_type* message = nullptr;
    if (dsm_pushdown_packed(&message, octets, sizeof octets, frame_pool(0)) == 0) {
        MSG_ERROR("ds_mux_prepare_and_send_msc_message unable to allocate DSM item");
        return kDsMuxFailed;
    }
    return transmit_frame(ds_mux_util_init_frame_info(0, FrameType::kUih), message);
}

// What is refused goes out when DLCI 0 may send again.
void send_outstanding(Connection& connection) {
    if (ds_mux_io_transmit_msg_cmd(connection) == kDsMuxFlowControlled) return;
    // Reached after a failure as well, such as a lack of items. That counts as a try, and the
    // timeout sends the command again.
    connection.response_timer.start(connection.t2 * kTimerUnitMs);
    ++connection.retry_count;
}

void send_next(Connection& connection) {
    // At most one status per channel is under way. Answered or given up, the old one is dropped
    // before the next is taken; with none pending, outstanding stays empty and the timer off.
    connection.outstanding.reset();
    connection.response_timer.stop();
    connection.retry_count = 0;
    std::uint8_t status;
    if (connection.pending.peek({&status, 1}) == 0) return;
    connection.pending.drop(1);
    connection.outstanding = status;
    send_outstanding(connection);
}

void ds_mux_t2_timer_cb(Signal, std::uint32_t dlci) {
    Connection* connection = find_connection(dlci);
    if (connection == nullptr || !connection->is_connected || !connection->outstanding) {
        return MSG_ERROR("ds_mux_t2_timer_cb invalid DLCI conn %x state ", err_word(connection));
    }
    // The first sending already counts, so N2 of 3 allows four in all: timeouts at counts 1, 2 and
    // 3 repeat the command, and the one at 4 goes on to the next status. An N2 of 255 takes the
    // count to 256, more than an octet holds.
    if (connection->retry_count <= connection->parameters.n2) return send_outstanding(*connection);
    MSG_ERROR("ds_mux_t2_timer_cb unable to recv msg ack from host %d", dlci);
    send_next(*connection);
}

// ---- Flow

void ds_mux_dlci_0_flow_enabled() {
    for (auto& connection : connections) {
        // DLCI 0 has no response timer and sends no status of its own. For the others, an
        // unanswered command is sent again, which counts as a try, and a channel without one turns
        // to its pending states.
        if (!connection || connection->dlci == 0) continue;
        connection->outstanding ? send_outstanding(*connection) : send_next(*connection);
    }
}

void ds_mux_dlci_n_flow_enabled(std::uint8_t dlci) {
    const dsm_watermark_type* queue = transmit_queue(dlci);
    // The data is not sent from here; the signal's handler does that later in the task.
    if (queue != nullptr && !dsm_is_wm_empty(queue)) set_signal(signal_of(kTransmitSignal, dlci));
}

// ---- Records

struct SignalUse {
    Signal first;
    SignalHandler handler;
};
constexpr SignalUse kSignals[] = {{kTransmitSignal, ds_mux_io_dlci_tx_sig_hdlr},
                                  {kResponseTimerSignal, ds_mux_t2_timer_cb}};

bool ds_mux_inititialize_dlci_conn(Connection& connection, std::uint8_t dlci) {
    const ds_mux_config* given = ds_mux_get_cmux_params();
    // While idle there is no configuration, and the plain defaults serve.
    const ds_mux_config config = given != nullptr ? *given : ds_mux_config{};
    connection.dlci = dlci;
    connection.t2 = config.response_timer_T2;
    ds_mux_update_dlci_params(
        connection, {config.subset, kPlain, kLowestPriority, config.response_timer_T1,
                     config.frame_size_N1, config.re_transmissions_N2, config.window_size_k});
    if (!has_port(dlci)) return true;

    // Comes before the queue and the signals, so a failure leaves nothing to undo but the record
    // itself, which the caller resets.
    if (!connection.response_timer.hbx_bridge_timer_create(signal_of(kResponseTimerSignal, dlci))) {
        return false;
    }
    q_init(&connection.unframed);
    for (const auto& [first, handler] : kSignals) {
        ds_mux_set_sig_handler(signal_of(first, dlci), handler, dlci);
        ds_mux_enable_sig(signal_of(first, dlci));
    }
    return true;
}

// Meant for channels with a port, as DLCI 0 never gets a timer or a queue. Packets are freed
// before the queue that links them is destroyed.
void ds_mux_de_inititialize_dlci_conn(Connection& connection) {
    connection.response_timer.remove();
    dsm_free_packet(&connection.reassembly);
    dsm_free_packet(&connection.begun);
    while (auto* packet = static_cast<dsm_item_type*>(q_get(&connection.unframed))) {
        dsm_free_packet(&packet);
    }
    q_destroy(&connection.unframed);
}

}  // namespace

Connection* ds_mux_get_alloc_conn_ptr(std::uint8_t dlci) {
    if (dlci >= kDlcis) {
        MSG_ERROR("ds_mux_get_alloc_conn_ptr Invalid DLCI ID %d", dlci);
        return nullptr;
    }
    auto& place = connections[dlci];
    // A record that cannot be set up is removed at once, so the lookup below returns null rather
    // than a half-made one.
    if (!place && !ds_mux_inititialize_dlci_conn(place.emplace(), dlci)) place.reset();
    return find_connection(dlci);
}

Connection* ds_mux_get_dlci_conn_ptr(std::uint8_t dlci) {
    if (dlci >= kDlcis) {
        MSG_ERROR("ds_mux_get_dlci_conn_ptr invalid dlci_id %d dlci conn %x", dlci, 0);
    } else if (!connections[dlci]) {
        MSG(kMsgMedium, "ds_mux_get_dlci_conn_ptr unable to find dlci_id %d", dlci);
    }
    return find_connection(dlci);
}

Connection* find_connection(std::uint8_t dlci) {
    return dlci < kDlcis && connections[dlci] ? &*connections[dlci] : nullptr;
}

void ds_mux_update_dlci_params(Connection& connection, const Connection::Parameters& to) {
    MSG(kMsgMedium,
        "ds_mux_update_dlci_params frame type %d cl type %d priority %d T1 %d N1 %d N2 %d ",
        to.frame_type, to.layer, to.priority, to.t1, to.n1, to.n2);
    connection.parameters = to;
}

void ds_mux_disconnect_dlci(Connection& connection) {
    // Copied because the reference points into the array and is dead after the reset at the end.
    // Callers must not use theirs afterwards either.
    const std::uint8_t dlci = connection.dlci;
    if (has_port(dlci)) {
        ds_mux_logical_notify_disconneted_dlci(dlci);
        ds_mux_de_inititialize_dlci_conn(connection);
        for (const SignalUse& use : kSignals) ds_mux_disable_sig(signal_of(use.first, dlci));
    }
    connections[dlci].reset();
}

void note_use(std::uint8_t dlci) {
    if (Connection* connection = find_connection(dlci)) connection->has_been_used = true;
}

bool ds_mux_is_dlci0_connected() { return connections[0] && connections[0]->is_connected; }

Layer ds_mux_get_cl_type(std::uint8_t dlci) {
    const Connection* connection = find_connection(dlci);
    // Without a record, received data is taken to begin with a status octet.
    return connection != nullptr ? connection->parameters.layer : kWithStatus;
}

void ds_mux_enable_flow_mask(std::uint8_t dlci, std::uint32_t bits) {
    Connection* connection = find_connection(dlci);
    // Each bit is a separate reason to stop, and sending resumes when the last is gone: with 1 and
    // 2 set, clearing 1 changes nothing yet.
    if (connection == nullptr || (connection->flow_mask &= ~bits) != 0) return;
    dlci == 0 ? ds_mux_dlci_0_flow_enabled() : ds_mux_dlci_n_flow_enabled(dlci);
}

void ds_mux_disable_flow_mask(std::uint8_t dlci, std::uint32_t bits) {
    Connection* connection = find_connection(dlci);
    if (connection == nullptr) return;
    connection->flow_mask |= bits;
    MSG(kMsgMedium, "ds_mux_disable_flow_mask dlci_id %d fc_msk  %x current flow mask %x", dlci,
        bits, connection->flow_mask);
}

bool ds_mux_is_flow_enabled(std::uint8_t dlci) {
    const Connection* connection = find_connection(dlci);
    // A channel without a record counts as stopped.
    return connection != nullptr && connection->flow_mask == 0;
}

void ds_mux_prepare_and_send_msc_message(std::uint8_t dlci, std::uint8_t lines) {
    Connection* connection = find_connection(dlci);
    // A status for an unconnected channel is dropped, not kept for later.
    if (connection == nullptr || !connection->is_connected) {
        return MSG(kMsgMedium, "ds_mux_prepare_and_send_msc_message DLCI CONN ptr is %x ",
                   err_word(connection));
    }
    const std::uint8_t status = lines | kLastOctet;
    // A host that never answers misses old states of the lines, but not the last.
    if (connection->pending.room() == 0) connection->pending.drop(1);
    connection->pending.write({&status, 1});
    // With a command still unanswered the new status waits in pending, until the answer comes or
    // the retries run out.
    if (!connection->outstanding) send_next(*connection);
    MSG(kMsgMedium, "ds_mux_prepare_and_send_msc_message signal byte %d ", status);
}

void ds_mux_send_outstanding_msg(Connection& connection, MessageType answered) {
    // Another type of answer does not settle a status that is under way; it merely starts the next
    // if none is.
    if (!connection.outstanding || answered == kMsc) send_next(connection);
}

}  // namespace ds_mux
