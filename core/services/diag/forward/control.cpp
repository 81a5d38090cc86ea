#include <utility>

#include "core/kernel/time_counts.h"
#include "core/services/diag/diagpkt/dispatch.h"
#include "core/services/diag/forward/forward.h"
#include "core/services/diag/forward/parts.h"
#include "core/services/diag/heaps/diag_heaps.h"
#include "core/services/diag/signals/diag_signals.h"
#include "core/services/msg/msg.h"
#include "platform/bytes/bytes.h"

namespace {

constexpr std::size_t kHeader = 8;
constexpr std::uint8_t kStopPercent = 95, kGoOnPercent = 30;
constexpr std::uint16_t kOwnFeatures = kDiagLinkHasPresets | kDiagLinkHasFrames;
constexpr std::uint8_t kAllMasks = kDiagEventMasks | kDiagLogMasks | kDiagMsgMasks;
constexpr std::uint8_t kPreset = 1;

diagcomm_io_conn& port = diagcomm_io_get(kDiagControl, kDiagPeripheralSide);
std::atomic<bool> connection_changed = false;

struct {
    std::atomic<std::uint16_t> features = 0;
    std::uint8_t presets = 1;
} peer;

// ---- Sending

// Followed by its bytes.
struct Pending {
    Pending* next;
    std::size_t length;
};
Pending* first_pending = nullptr;
Pending** last_pending = &first_pending;
std::atomic<bool> is_stopped = false;  // something is pending
std::uint32_t deferred = 0;            // internal signals that came meanwhile

std::array<std::uint8_t, 4096> gathered;
std::size_t gathered_size = 0;
std::atomic<std::uint8_t> pending_masks = 0;
std::atomic<bool> preset_is_due = false;  // behind the masks

dsm_pool_mgmt_type& pool() { return diagdsm_get(kDiagdsmCommand); }

// False when there are no items for it now.
bool transmit(diag_bytes bytes) {
    if (bytes.size() > std::size_t{pool().free_count} * pool().item_size) return false;
    dsm_item_type* packet = nullptr;
    dsm_pushdown_tail_ext(&packet, bytes.data(), bytes.size(), &pool());
    diagcomm_io_transmit(port, packet);
    return true;
}

void remove_first_pending() {
    diag_ctrl_heap_free(std::exchange(first_pending, first_pending->next));
    if (first_pending == nullptr) last_pending = &first_pending;
}

void diagcomm_ctrl_send_pending() {
    while (first_pending != nullptr) {
        const auto* bytes = reinterpret_cast<const std::uint8_t*>(first_pending + 1);
        if (!transmit({bytes, first_pending->length})) return;
        remove_first_pending();
    }
    is_stopped = false;
}

bool send_gathered() {
    const diag_bytes bytes(gathered.data(), std::exchange(gathered_size, 0));
    if (bytes.empty() || (!is_stopped && transmit(bytes))) return true;
    auto* kept = static_cast<Pending*>(diag_ctrl_heap_malloc(sizeof(Pending) + bytes.size()));
    if (kept == nullptr) {
        MSG(kMsgHigh, "no memory for %u bytes of control messages", bytes.size());
        return false;
    }
    *kept = {nullptr, bytes.size()};
    std::memcpy(kept + 1, bytes.data(), bytes.size());
    *std::exchange(last_pending, &kept->next) = kept;
    // The items may have come back just now.
    if (!is_stopped.exchange(true)) diag_set_internal_sigs(kDiagControlFlowOpen);
    return true;
}

// Whether the work of that internal signal can be done now.
bool may_send(std::uint32_t signal) {
    if (is_stopped) deferred |= signal;
    return !is_stopped && diagcomm_io_status(port);
}

// ---- Receiving

diag_link::Staging<8192> staging;
std::uint64_t staged_at = 0;
timer_type rest_timer;  // looks whether the rest of a message has come

// A modem that announces itself has started anew.
void take_features(ByteReader in) {
    ByteReader mask(in.bytes(in.le32()));
    const std::uint16_t features = mask.le16();
    if (!mask.ok()) return;
    peer.features = features;
    peer.presets = 1;
    diagpkt_peer_forget();
    diag_set_internal_sigs(kDiagSendFeatures | kDiagSendControlState);
    diagcomm_io_mask_update(kAllMasks);
}

void take_commands(ByteReader in) {
    const std::uint16_t kind = in.le16();
    const std::uint16_t subsystem = in.le16();
    while (in.ok() && in.left() >= 4) {
        const std::uint16_t first = in.le16();
        diagpkt_peer_reg(kind, subsystem, first, in.le16());
    }
}

void take_preset_count(ByteReader in) { peer.presets = in.u8() != 0; }

constexpr struct {
    diag_link_message id;
    void (*take)(ByteReader in);
} kMessages[] = {
    {kDiagLinkFeatures, take_features},
    {kDiagLinkCommands, take_commands},
    {kDiagLinkPresetCount, take_preset_count},
};

// After a length that cannot be, nothing says where the next message begins.
void take_staged() {
    while (staging.bytes().size() >= kHeader) {
        ByteReader in(staging.bytes());
        const std::uint32_t id = in.le32();
        const std::uint32_t length = in.le32();
        if (length > staging.kCapacity - kHeader) {
            MSG(kMsgHigh, "control message %u of %u bytes dropped", id, length);
            return staging.clear();
        }
        const diag_bytes data = in.bytes(length);
        if (!in.ok()) return;
        for (const auto& message : kMessages) {
            if (message.id == id) message.take(ByteReader(data));
        }
        staging.drop(kHeader + length);
    }
}

// The task may have been busy all the time, so this is only said when nothing more waits.
void drop_late_rest() {
    const std::uint64_t waited = kron_sysclock_get_ticks() - staged_at;
    if (waited >= diag_link::kRestMs * kKronCountsPerMs) staging.clear();
}

void forget_peer() {
    peer.features = 0;
    diagpkt_peer_forget();
    staging.clear();
    gathered_size = 0;
    while (first_pending != nullptr) remove_first_pending();
    is_stopped = false;
    deferred = 0;
}

}  // namespace

void diagcomm_ctrl_init() {
    diagcomm_io_init(kDiagControl, kDiagPeripheralSide, kDiagdsmControlReceive, kDiagdsmCommand);
    diagcomm_io_set_port(port, kDiagLinkControl);
    port.on_received = [] { diag_signal(kDiagControlEvent); };
    port.on_connection = [] {
        connection_changed = true;
        diag_signal(kDiagControlEvent);
    };
    osal_def_timer_grp(&rest_timer, &diag_thread, kDiagControlEvent);
    dsm_pool_set_free_cb(
        &pool(),
        [](void*, dsm_item_type*) {
            if (is_stopped) diag_set_internal_sigs(kDiagControlFlowOpen);
        },
        nullptr);
}

void diagcomm_ctrl_open() {
    if (!port.is_open() && diagcomm_io_open(port)) diagcomm_io_conn_changed(port);
}
void diagcomm_ctrl_close() { diagcomm_io_close(port); }

bool diagcomm_ctrl_peer_has(std::uint16_t feature) { return (peer.features & feature) != 0; }

void diagcomm_ctrl_rx() {
    if (connection_changed.exchange(false)) forget_peer();
    // One piece a turn: a flood holds up no request.
    if (!staging.fill(port)) return drop_late_rest();
    staged_at = kron_sysclock_get_ticks();
    take_staged();
    if (!staging.bytes().empty()) osal_set_timer(&rest_timer, diag_link::kRestMs);
    diag_set_internal_sigs(kDiagMoreControl);
}

bool diagcomm_ctrl_send_mult_pkt(diag_link_message id, diag_bytes data, bool now) {
    if (!diagcomm_io_status(port)) return false;
    if (kHeader + data.size() > gathered.size() - gathered_size && !send_gathered()) return false;
    ByteWriter out(gathered.data() + gathered_size, gathered.size() - gathered_size);
    out.le32(id);
    out.le32(data.size());
    out.bytes(data);
    if (!out.ok()) return false;
    gathered_size += out.size();
    return !now || send_gathered();
}

void diagcomm_ctrl_send_feature_mask() {
    std::uint8_t data[6];
    ByteWriter out(data);
    out.le32(sizeof kOwnFeatures);
    out.le16(kOwnFeatures);
    if (may_send(kDiagSendFeatures)) diagcomm_ctrl_send_mult_pkt(kDiagLinkFeatures, data, true);
}

void diagcomm_ctrl_flow_opened() {
    diagcomm_ctrl_send_pending();
    if (!is_stopped && deferred != 0) diag_set_internal_sigs(std::exchange(deferred, 0));
}

void diagcomm_ctrl_send_state() {
    constexpr std::uint8_t kState[] = {kStopPercent, kGoOnPercent};
    if (may_send(kDiagSendControlState)) diagcomm_ctrl_send_mult_pkt(kDiagLinkState, kState, true);
}

void diagcomm_ctrl_send_masks() {
    for (const std::uint8_t kind : {kDiagMsgMasks, kDiagLogMasks, kDiagEventMasks}) {
        if ((pending_masks & kind) == 0 || !may_send(kDiagSendMasks)) continue;
        pending_masks &= ~kind;
        if (diagcomm_ctrl_send_masks_of(kind, kPreset) && send_gathered()) continue;
        pending_masks |= kind;
        deferred |= kDiagSendMasks;
    }
    if (!preset_is_due || !may_send(kDiagSendMasks)) return;
    preset_is_due = false;
    if (peer.presets != 0) diagcomm_ctrl_send_mult_pkt(kDiagLinkPreset, {&kPreset, 1}, true);
}

void diagcomm_io_mask_update(std::uint8_t kinds) {
    pending_masks |= kinds;
    if (diagcomm_io_status(port)) diag_set_internal_sigs(kDiagSendMasks);
}

void diagcomm_ctrl_announce_preset() {
    if (!diagcomm_io_status(port)) return;
    if (!diagcomm_ctrl_peer_has(kDiagLinkHasPresets))
        return MSG(kMsgHigh, "the modem has no presets");
    preset_is_due = true;
    diagcomm_io_mask_update(kAllMasks);
}
