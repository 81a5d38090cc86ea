/*
 * Owns the controller's BAM and a list of the connections that use it. A connection is first
 * allocated, which fills in its configuration and lists it, then its pipes are made, and from then
 * on they are enabled, disabled or reset singly or all together. Two flags, one for each
 * direction, remember what was last done to all pipes, so that repeated requests are filtered.
 * Taking down the last connection also ends the BAM, after which it can be initialised anew.
 */
#include <algorithm>
#include <array>
#include <span>
#include <utility>

#include "core/wiredconnectivity/hsusb/bam/bam.h"
#include "core/wiredconnectivity/hsusb/bam/engines.h"
#include "core/wiredconnectivity/hsusb/bus/bus.h"
#include "core/wiredconnectivity/hsusb/bus/phy.h"
#include "core/wiredconnectivity/hsusb/config/config.h"
#include "core/wiredconnectivity/hsusb/log/log.h"

using namespace hsu;

namespace {

// The pipe memory holds the FIFOs of the trace connection, which fill it. No other has any.
constexpr std::uint32_t kPipeMemory = 0x08627800;
constexpr std::uint32_t kPipeMemoryEnd = 0x08628000;
constexpr std::uint32_t kDataFifo = kPipeMemory;
constexpr std::uint32_t kDataFifoBytes = 1536;
// The data FIFO ends at 0x08627E00, where this one begins; its 512 bytes end at 0x08628000,
// exactly the end of the pipe memory. Neither can grow unless the other shrinks.
constexpr std::uint32_t kDescriptorFifo = kDataFifo + kDataFifoBytes;
constexpr std::uint32_t kDescriptorFifoBytes = 512;
static_assert(kDescriptorFifo + kDescriptorFifoBytes <= kPipeMemoryEnd);

struct {
    bam_device_config device = {
        .physical_base = kUsbBamBase, .interrupt = 175, .threshold = 6, .options = 0x3601};
    // Stays null on a platform without BAM support, which hsu_al_bam_reset relies on.
    bam_handle bam = nullptr;
    bam_info info{};
    bool is_initialised = false;
    // One place for each of the two ports that may connect. The entries belong to the ports'
    // drivers, so a connection must not go away while it is listed.
    std::array<hsu_bam_connection*, 2> list{};
    std::size_t count = 0;
    // These cover the whole list, not one connection. Enabling or disabling a single pipe does not
    // change them.
    bool uplink_is_enabled = false;
    bool downlink_is_enabled = false;
    hsu_bam_trace_connect connect_trace = nullptr;
} g;

std::span<hsu_bam_connection*> connections() { return std::span(g.list).first(g.count); }

// Null until the trace port's connection has been allocated, and again once it has been taken
// down.
hsu_bam_connection* trace_connection() {
    const auto all = connections();
    const auto found = std::ranges::find(all, kHsuTracePort, &hsu_bam_connection::port);
    return found != all.end() ? *found : nullptr;
}

void hsu_al_bam_utils_bam_notification_cb(std::uint32_t event) {
    if (event == kBamError)
        HSU_LOG(kFailures, "%s, bam_top_level_error, core_idx %u", kPrimaryCore);
    // Whatever the event is, it ends here; an error is only logged first.
    HSU_ASSERT(false);
}

void prepare_trace(hsu_bam_connection& connection) {
    // The whole configuration is replaced, so fields not named here fall back to their defaults.
    connection.config = {.direction = kBamPipeOut,
                         .descriptor_fifo = kDescriptorFifo,
                         .descriptor_fifo_size = kDescriptorFifoBytes,
                         .threshold = kThreshold,
                         .peer_base = kPeerBamBase,
                         .data_fifo = kDataFifo,
                         .data_fifo_size = kDataFifoBytes};
    connection.producer_index = kHsuNoPipe;
    connection.consumer_index = 0;
}

void connect_trace(hsu_bam_connection& connection) {
    // The far end sees the same FIFOs from the other side: its peer is this controller and its
    // direction is the opposite one. This copy dies with the function, so the hook must copy what
    // it keeps.
    bam_pipe_config far = connection.config;
    far.peer_base = kUsbBamBase;
    far.direction = kBamPipeIn;
    // The far end goes first, because the near pipe needs the index that it returns.
    HSU_ASSERT(g.connect_trace != nullptr && g.connect_trace(&far, &connection.peer_index) == 0);

    bam_pipe_config near = connection.config;
    near.peer_pipe = static_cast<std::uint16_t>(connection.peer_index);
    // The callback and its context are read here, so the driver must have set them before the
    // pipes are made.
    near.callback = connection.on_event;
    near.context = connection.context;
    connection.consumer_pipe = bam_pipe_init(g.bam, connection.consumer_index, &near, nullptr);
    HSU_ASSERT(connection.consumer_pipe != nullptr);
}

}  // namespace

// ---- One connection

int hsu_al_bam_init() {
    // The flag is set before the platform is asked, so without BAM support the first call already
    // returns 1 and later calls do the same.
    if (std::exchange(g.is_initialised, true) || !hsu_platform_get_info()->supports_bam) return 1;
    g.bam = bam_init(&g.device, hsu_al_bam_utils_bam_notification_cb);
    HSU_ASSERT(g.bam != nullptr);
    HSU_LOG(kBam, "%s, bam_init");
    HSU_ASSERT(bam_get_info(g.bam, &g.info) == 0);
    return 1;
}

int hsu_al_bam_allocate_pipes(hsu_bam_connection* connection) {
    HSU_LOG(kBam, "%s, connection 0x%08X", connection);
    // Live pipes are still using the configuration, so it is not written again.
    if (connection->producer_pipe != nullptr || connection->consumer_pipe != nullptr) return 1;
    HSU_ASSERT(connection->port == kHsuModemPort || connection->port == kHsuTracePort);
    if (connection->port == kHsuTracePort) prepare_trace(*connection);
    // A second entry for the same connection would have its pipe enabled and disabled twice by the
    // functions for all pipes.
    if (std::ranges::count(connections(), connection) != 0) return 1;
    HSU_ASSERT(g.count < g.list.size());
    g.list[g.count++] = connection;
    return 1;
}

void hsu_al_bam_init_pipes_for_ipa_and_bam(hsu_bam_connection* connection) {
    HSU_ASSERT(connection->port == kHsuModemPort || connection->port == kHsuTracePort);
    // The modem port passes through without getting a pipe.
    if (connection->port == kHsuTracePort) {
        connect_trace(*connection);
        HSU_LOG(kBam, "%s, dbgss, con_idx %u", connection->consumer_index);
    }
    // Both directions now count as enabled, so enable_all_pipes is filtered until a reset or
    // disable_all_pipe clears the flags.
    g.uplink_is_enabled = g.downlink_is_enabled = true;
}

void hsu_al_bam_pipe_enable(hsu_bam_connection* connection, bool uplink, bool downlink) {
    if (uplink && connection->producer_pipe != nullptr) {
        HSU_LOG(kBam, "%s, ul, producer_pipe 0x%08X", connection->producer_pipe);
        HSU_ASSERT(bam_pipe_enable(connection->producer_pipe) == 0);
    }
    if (downlink && connection->consumer_pipe != nullptr) {
        HSU_LOG(kBam, "%s, dl, consumer_pipe 0x%08X", connection->consumer_pipe);
        HSU_ASSERT(bam_pipe_enable(connection->consumer_pipe) == 0);
    }
}

void hsu_al_bam_pipe_disable(hsu_bam_connection* connection, bool uplink, bool downlink) {
    if (uplink && connection->producer_pipe != nullptr) {
        HSU_LOG(kBam, "%s, ul, producer_pipe 0x%08X", connection->producer_pipe);
        HSU_ASSERT(bam_pipe_disable(connection->producer_pipe) == 0);
    }
    if (downlink && connection->consumer_pipe != nullptr) {
        // The wake-up interrupt goes before the pipe does. Enabling the pipe does not bring it
        // back; the caller has to register again.
        hsu_al_bam_unregister_wakeup_event(connection);
        HSU_LOG(kBam, "%s, dl, consumer_pipe 0x%08X", connection->consumer_pipe);
        HSU_ASSERT(bam_pipe_disable(connection->consumer_pipe) == 0);
    }
}

void hsu_al_bam_pipe_disable_and_deinit(hsu_bam_connection* connection) {
    // The name is captured because __func__ inside the lambda would name the lambda's own
    // operator.
    const auto step = [name = __func__](int (*operation)(bam_pipe_handle), bam_pipe_handle pipe,
                                        const char* line) {
        if (pipe == nullptr) return;
        log_line(Log::kBam, line, name, pipe);
        HSU_ASSERT(operation(pipe) == 0);
    };
    // The connection gives up its handles first, so it already counts as having no pipes. Both
    // pipes are then disabled before either is deinitialised.
    const bam_pipe_handle producer = std::exchange(connection->producer_pipe, nullptr);
    const bam_pipe_handle consumer = std::exchange(connection->consumer_pipe, nullptr);
    step(bam_pipe_disable, producer, "%s, disable, producer_pipe 0x%08X");
    step(bam_pipe_disable, consumer, "%s, disable, consumer_pipe 0x%08X");
    step(bam_pipe_deinit, producer, "%s, deinit, producer_pipe 0x%08X");
    step(bam_pipe_deinit, consumer, "%s, deinit, consumer_pipe 0x%08X");

    // What remove returns is the leftover tail, whose size is the number of entries taken out.
    // With two listed, removing the first moves the second down and leaves a tail of 1, so the
    // count becomes 1. A connection that is not listed gives 0.
    g.count -= std::ranges::remove(connections(), connection).size();
    if (g.count != 0) return;
    HSU_ASSERT(bam_deinit(std::exchange(g.bam, nullptr), 1) == 0);
    HSU_LOG(kBam, "%s, deinit, all_pipes_deallocated");
    // Lets hsu_al_bam_init start the BAM again for the next connection.
    g.is_initialised = false;
}

void hsu_al_bam_register_wakeup_event(hsu_bam_connection* connection) {
    // The event arrives through the callback that connect_trace gave to the pipe.
    bam_pipe_setirqmode(connection->consumer_pipe, 1, kBamWakeUpOptions);
    HSU_LOG(kBam, "%s, bam_pipe_setirqmode_reg_wakeup, consumer_pipe 0x%08X",
            connection->consumer_pipe);
}

void hsu_al_bam_unregister_wakeup_event(hsu_bam_connection* connection) {
    bam_pipe_setirqmode(connection->consumer_pipe, 0, 0);
    HSU_LOG(kBam, "%s, consumer_pipe 0x%08X", connection->consumer_pipe);
}

void hsu_al_bam_dbm_ep_init(const hsu_bam_connection* connection) {
    if (connection != nullptr) core_dbm_ep_init(kPrimaryCore, connection->consumer_index);
}

void hsu_al_bam_dbm_ep_reset(const hsu_bam_connection* connection) {
    if (connection != nullptr) core_dbm_ep_reset(kPrimaryCore, connection->consumer_index);
}

// The bus may be suspended by the time an event is served; its resume comes here again.
bool hsu_al_bam_start_endless_transfer(hsu_bam_connection* connection) {
    if (connection == nullptr) return false;
    const int result = cdc_sps_read_write_infinite(connection->function, connection->producer_index,
                                                   true, connection->consumer_index, true);
    // A suspended bus is an expected answer and leaves the transfer marked as not running, so that
    // a resume tries again. Any other failure is fatal.
    HSU_ASSERT(result == kUsbOk || result == kUsbSuspended);
    return connection->is_running = result == kUsbOk;
}

void hsu_al_bam_stop_endless_transfer(hsu_bam_connection* connection) {
    if (connection == nullptr) return;
    cdc_sps_stop_infinite(connection->function, connection->consumer_index);
    connection->is_running = false;
}

// ---- All connections

void hsu_al_bam_reset() {
    if (g.bam == nullptr) return;
    // The reset leaves the pipes disabled, and with the flags still set the next enable_all_pipes
    // would be filtered and leave them so.
    g.uplink_is_enabled = g.downlink_is_enabled = false;
    // The PHY's side of the BAM is off while the engine resets, and comes back only afterwards.
    hsu_phy_utils_disable_BAM(kPrimaryCore);
    HSU_ASSERT(bam_reset(g.bam) == 0);
    HSU_LOG(kBam, "%s");
    hsu_phy_utils_enable_BAM(kPrimaryCore);
}

void hsu_al_bam_utils_enable_all_pipes(bool uplink, bool downlink) {
    // The flag is exchanged only if the direction is asked for. With both flags clear, a call for
    // the uplink alone sets that flag and enables its pipes, and leaves the downlink and its flag
    // untouched.
    if (uplink && std::exchange(g.uplink_is_enabled, true)) {
        HSU_LOG(kBam, "%s, filtered, rst_bam, enable_all_ul_pipe");
    } else if (uplink) {
        HSU_LOG(kBam, "%s, rst_bam, enable_all_ul_pipe");
        for (hsu_bam_connection* one : connections()) hsu_al_bam_pipe_enable(one, true, false);
    }
    if (downlink && std::exchange(g.downlink_is_enabled, true)) {
        HSU_LOG(kBam, "%s, filtered, rst_bam, enable_all_dl_pipe");
    } else if (downlink) {
        HSU_LOG(kBam, "%s, rst_bam, enable_all_dl_pipe");
        for (hsu_bam_connection* one : connections()) hsu_al_bam_pipe_enable(one, false, true);
    }
}

void hsu_al_bam_utils_disable_all_pipe(bool uplink, bool downlink) {
    // Unlike in enabling, the filtered line is also logged for a direction that was not asked for.
    if (uplink && std::exchange(g.uplink_is_enabled, false)) {
        for (hsu_bam_connection* one : connections()) hsu_al_bam_pipe_disable(one, true, false);
    } else {
        HSU_LOG(kBam, "%s, filtered, ul");
    }
    if (downlink && std::exchange(g.downlink_is_enabled, false)) {
        for (hsu_bam_connection* one : connections()) hsu_al_bam_pipe_disable(one, false, true);
    } else {
        HSU_LOG(kBam, "%s, filtered, dl");
    }
}

void hsu_al_bam_utils_reset_and_enable(bool uplink, bool downlink) {
    HSU_ASSERT(uplink && downlink);
    // The reset clears the direction flags, so the enabling below takes effect. Without
    // connections there is nothing to reset, and only the flags are set.
    if (g.count != 0) hsu_al_bam_reset();
    hsu_al_bam_utils_enable_all_pipes(uplink, downlink);
}

int hsu_al_bam_utils_are_DL_pipes_empty() {
    for (std::size_t i = 0; i < g.count; ++i) {
        const hsu_bam_connection& one = *g.list[i];
        if (one.consumer_pipe == nullptr) continue;
        // A trace connection with a pipe always gives 0 here, whatever the pipe holds. A list with
        // only the modem port, which has no pipe, gives 1.
        if (one.port == kHsuTracePort) {
            HSU_LOG(kBam, "%s, tigger_remote_wakeup_for_dbgss, connection_index %u", i);
        } else if (bam_pipe_isempty(one.consumer_pipe) != 0) {
            continue;
        }
        HSU_LOG(kBam, "%s, false_log, connection_index %u", i);
        return 0;
    }
    HSU_LOG(kBam, "%s, true_log, connection_index %u", g.count);
    return 1;
}

void hsu_al_bam_utils_print_all_pipe() {
    std::uint32_t consumers = 0, producers = 0;
    for (std::size_t i = 0; i < g.count; ++i) {
        // A bit stands for a place in the list, not for a pipe index: data waiting in the second
        // connection's consumer pipe gives 0x2. Places shift when an earlier connection is
        // removed.
        if (bam_pipe_isempty(g.list[i]->consumer_pipe) == 0) consumers |= 1u << i;
        if (bam_pipe_isempty(g.list[i]->producer_pipe) == 0) producers |= 1u << i;
    }
    HSU_LOG(kBam,
            "%s, consumer_pipe_not_empty_bitfield 0x%08X, producer_pipe_not_empty_bitfield 0x%08X",
            consumers, producers);
}

void hsu_al_bam_utils_peer_all_pipe_enable() {
    if (trace_connection() == nullptr) return;
    HSU_LOG(kBam, "%s, dbgss_bam_pipe_enable");
    // The result is ignored: the connection is listed before the peer has a pipe, and until then
    // this returns 1.
    hsu_al_bam_peer_pipe_enable();
}

void hsu_al_bam_utils_peer_all_pipe_disable() {
    if (trace_connection() == nullptr) return;
    HSU_LOG(kBam, "%s, dbgss_bam_pipe_disable");
    hsu_al_bam_peer_pipe_disable();
}

void hsu_al_bam_enable_read_write_infinite_dbgss_bam_ep() {
    hsu_bam_connection* trace = trace_connection();
    if (trace == nullptr) return;
    if (!trace->is_in_bam_mode) return HSU_LOG(kBam, "%s, not_bam_mode");
    // Configuring and resuming both come here, so this keeps a running transfer from being started
    // twice.
    if (trace->is_running) return HSU_LOG(kBam, "%s, already_done");
    if (!trace->is_enabled) return HSU_LOG(kBam, "%s, instance_not_enabled");
    if (hsu_al_bam_start_endless_transfer(trace)) HSU_LOG(kBam, "%s");
}

void hsu_al_bam_utils_start_all_transfers() {
    for (hsu_bam_connection* one : connections()) {
        // Only the pipe index is tested, not the BAM mode or whether a transfer already runs, as
        // the function for the trace port does.
        if (one->consumer_index != kHsuNoPipe) hsu_al_bam_start_endless_transfer(one);
    }
}

void hsu_al_bam_utils_stop_all_transfers() {
    for (hsu_bam_connection* one : connections()) {
        if (one->consumer_index != kHsuNoPipe) hsu_al_bam_stop_endless_transfer(one);
    }
}

// There is one hook, and a later call replaces it. With null, making the trace pipes ends in the
// assertion of connect_trace.
void hsu_al_bam_register_trace_connect(hsu_bam_trace_connect connect) { g.connect_trace = connect; }
