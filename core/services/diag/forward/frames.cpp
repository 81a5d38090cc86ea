// The data and the command channel. Their packets reach the host in the framing that it speaks, in
// buffers of their own that end with a whole packet. Data waits for a host, and then holds back the
// modem; a response whose host has gone is dropped.
#include <algorithm>
#include <utility>

#include "core/debugtools/err.h"
#include "core/kernel/time_counts.h"
#include "core/services/diag/diagbuf/encoder.h"
#include "core/services/diag/diagcomm/diagcomm.h"
#include "core/services/diag/diagpkt/dispatch.h"
#include "core/services/diag/forward/forward.h"
#include "core/services/diag/forward/parts.h"
#include "core/services/diag/signals/diag_signals.h"
#include "core/services/msg/msg.h"
#include "platform/bytes/bytes.h"

namespace {

constexpr std::size_t kHeader = 4;
constexpr std::size_t kLongestPacket = 8192;
constexpr std::uint32_t kRestSignal = 0x100;

// The modem is held back below the first mark until the second one is reached.
constexpr std::uint32_t kFlowOffLevel = 10, kFlowOffItems = 3;
constexpr std::uint32_t kFlowOnLevel = 6, kFlowOnItems = 5;
constexpr std::uint8_t kPeripheralPort = 0;

timer_type rest_timer;

// False for messages, events and logs, which may gather. Anything else is somebody's answer.
bool diagcomm_smd_is_passthrough(std::uint8_t command) {
    constexpr std::uint8_t kStreamed[] = {16, 31, 96, 121, 125, 126, 146};
    return std::ranges::count(kStreamed, command) == 0;
}

class Channel {
  public:
    Channel(diagcomm_channel channel, diagbuf_lane lane)
        : port(diagcomm_io_get(channel, kDiagPeripheralSide)), encoder_(lane) {}

    // Whether it has sent one.
    bool forward_one() {
        if (!encoder_.busy() && !begin_next()) {
            encoder_.flush();
            return false;
        }
        if (!encoder_.encode()) return false;
        if (diagcomm_smd_is_passthrough(packet_.pieces()[0][0])) encoder_.flush();
        staging_.drop(kHeader + packet_.size() + 1);
        return true;
    }

    void drop_all() {
        encoder_.drop();
        do {
            staging_.clear();
        } while (staging_.fill(port));
    }

    diagcomm_io_conn& port;

  private:
    // What is no frame is skipped byte by byte, so the frames behind a damaged one are found.
    bool begin_next() {
        for (;;) {
            ByteReader in(staging_.bytes());
            const bool has_flag = in.u8() == kDiagLinkFlag;
            const bool has_version = in.u8() == kDiagLinkVersion;
            const std::size_t length = in.le16();
            const bool is_noise =
                in.ok() && !(has_flag && has_version && length - 1 < kLongestPacket);
            const diag_bytes payload = in.bytes(length);
            const bool has_end = in.u8() == kDiagLinkFlag;
            if (!is_noise && has_end) return begin(payload);
            if (!is_noise && !in.ok()) {
                if (take_more()) continue;
                if (staging_.bytes().empty() || !rest_is_late()) return false;
            }
            staging_.drop(1);
        }
    }

    bool begin(diag_bytes payload) {
        packet_.clear();
        packet_.add(payload.data(), payload.size());
        encoder_.begin(packet_);
        return true;
    }

    bool take_more() {
        if (!staging_.fill(port)) return false;
        staged_at_ = kron_sysclock_get_ticks();
        return true;
    }

    bool rest_is_late() const {
        const std::uint64_t waited_ms = (kron_sysclock_get_ticks() - staged_at_) / kKronCountsPerMs;
        if (waited_ms >= diag_link::kRestMs) return true;
        osal_set_timer(&rest_timer, diag_link::kRestMs);
        return false;
    }

    diag_link::Staging<16384> staging_;
    std::uint64_t staged_at_ = 0;
    diagbuf_encoder encoder_;
    diagbuf_packet packet_;
};

Channel data(kDiagData, kDiagbufForwarded);
Channel command(kDiagCommand, kDiagbufForwardedResponses);
std::atomic<bool> data_may_come = true;

// ---- The task

void follow_flow() {
    static bool is_on = true;
    const bool wanted = data_may_come;
    if (std::exchange(is_on, wanted) == wanted) return;
    diagcomm_io_ioctl(data.port, wanted ? kSioInboundFlowOn : kSioInboundFlowOff, nullptr);
    if (!wanted) diagcomm_report_drops(0, kPeripheralPort);
}

bool diagcomm_cmd_process_rx() {
    if (diagbuf_get_port()->connected() && diagcomm_ctrl_peer_has(kDiagLinkHasFrames)) {
        return command.forward_one();
    }
    command.drop_all();
    return false;
}

bool diagcomm_smd_process() { return diagbuf_get_port()->connected() && data.forward_one(); }

void diag_fwd_task(void*) {
    osal_wait_start_sig(&diag_fwd_thread);
    if (osal_def_timer(&rest_timer, &diag_fwd_thread, kRestSignal) != 0) {
        ERR_FATAL("diag", __LINE__, 0, 0, 0);
    }
    constexpr std::uint32_t kAll =
        kDiagFwdFlow | kDiagFwdCommand | kDiagFwdHost | kDiagFwdData | kRestSignal;
    for (;;) {
        osal_reset_sigs(&diag_fwd_thread, kAll);
        diagcomm_sio_drop_forwarded();
        follow_flow();
        while (diagcomm_cmd_process_rx()) continue;
        // Responses get their turn again after a buffer's worth of data at the latest.
        int left = 64;
        while (left != 0 && diagcomm_smd_process()) --left;
        if (left != 0) osal_thread_wait(&diag_fwd_thread, kAll);
    }
}

// ---- The start

template <bool kOn>
void set_flow(dsm_pool_mgmt_type*, std::int8_t, std::uint32_t) {
    if (data_may_come.exchange(kOn) != kOn) diag_fwd_signal(kDiagFwdFlow);
}

void diagcomm_smd_init() {
    diagcomm_io_init(kDiagData, kDiagPeripheralSide, kDiagdsmPeripheral, kDiagdsmPeripheral);
    diagcomm_io_set_port(data.port, kDiagLinkData);
    data.port.on_received = data.port.on_connection = [] { diag_fwd_signal(kDiagFwdData); };
    dsm_pool_mgmt_type* pool = &diagdsm_get(kDiagdsmPeripheral);
    dsm_reg_mem_event_level(pool, kFlowOffLevel, kFlowOffItems);
    dsm_reg_mem_event_level(pool, kFlowOnLevel, kFlowOnItems);
    dsm_reg_mem_event_cb(pool, kFlowOffLevel, false, set_flow<false>);
    dsm_reg_mem_event_cb(pool, kFlowOnLevel, true, set_flow<true>);
}

void diagcomm_cmd_init() {
    diagcomm_io_init(kDiagCommand, kDiagPeripheralSide, kDiagdsmCommandReceive,
                     kDiagdsmCommandTransmit);
    diagcomm_io_set_port(command.port, kDiagLinkCommand);
    command.port.on_received = [] { diag_fwd_signal(kDiagFwdCommand); };
}

void open(diagcomm_io_conn& port) {
    if (port.is_open()) return;
    if (diagcomm_io_open(port)) return diagcomm_io_conn_changed(port);
    MSG(kMsgMedium, "the modem has no channel 0x%04X", port.record.port_id);
}

// The kinds of masks that a command of the host is about.
std::uint8_t masks_of(std::uint16_t subsystem, std::uint16_t code) {
    constexpr struct {
        std::uint16_t subsystem, code;
        diag_mask_kind kind;
    } kCommands[] = {
        {kDiagNone, 125, kDiagMsgMasks},   {kDiagNone, 115, kDiagLogMasks},
        {kDiagNone, 96, kDiagEventMasks},  {kDiagNone, 129, kDiagEventMasks},
        {kDiagNone, 130, kDiagEventMasks}, {18, 96, kDiagEventMasks},
        {18, 97, kDiagMsgMasks},           {18, 98, kDiagLogMasks},
    };
    for (const auto& row : kCommands) {
        if (row.subsystem == subsystem && row.code == code) return row.kind;
    }
    return 0;
}

}  // namespace

bool diagcomm_cmd_send(const void* request, std::size_t length) {
    dsm_pool_mgmt_type* pool = &diagdsm_get(kDiagdsmCommandTransmit);
    if (length > kLongestPacket || kHeader + length + 1 > pool->free_count * pool->item_size) {
        MSG(kMsgHigh, "no room for a request of %u bytes to the modem", length);
        return false;
    }
    std::uint8_t header[kHeader];
    ByteWriter out(header);
    out.u8(kDiagLinkFlag);
    out.u8(kDiagLinkVersion);
    out.le16(static_cast<std::uint16_t>(length));
    dsm_item_type* frame = nullptr;
    dsm_pushdown_tail_ext(&frame, header, kHeader, pool);
    dsm_pushdown_tail_ext(&frame, request, length, pool);
    dsm_pushdown_tail_ext(&frame, &kDiagLinkFlag, 1, pool);
    return diagcomm_io_transmit(command.port, frame) == 0;
}

void diag_fwd_init() {
    diagcomm_smd_init();
    diagcomm_ctrl_init();
    diagcomm_cmd_init();
    diagpkt_set_peer({.forward = diagcomm_cmd_send,
                      .served_everywhere = [](std::uint16_t subsystem, std::uint16_t code) {
                          diagcomm_io_mask_update(masks_of(subsystem, code));
                      }});
    const osal_thread_params task{
        .stack_size = 16384,
        .entry = diag_fwd_task,
        .argument = nullptr,
        .name = "diag_fwd_task",
        .priority = static_cast<std::uint32_t>(osal_get_task_pri()) + 1,
        .task_name = "DIAG_FWD_TASK",
        .reserved = {},
    };
    if (osal_create_thread(&diag_fwd_thread, &task) != 0) ERR_FATAL("diag", __LINE__, 0, 0, 0);
}

void diag_fwd_open() {
    diagcomm_ctrl_open();
    open(data.port);
    open(command.port);
}

void diag_fwd_close() {
    diagcomm_ctrl_close();
    diagcomm_io_close(command.port);
}
