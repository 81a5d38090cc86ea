#include <algorithm>
#include <cstdlib>
#include <new>

#include "core/buses/rdm/rdm.h"
#include "core/buses/smd_sio/smd_sio.h"
#include "core/buses/vsd/vsd.h"
#include "core/debugtools/err.h"
#include "core/kernel/rcinit/rcinit.h"
#include "core/memory/heap.h"
#include "core/services/timer/timer.h"
#include "core/storage/efs/efs.h"
#include "dataservices/tethering/cmux/cmux.h"
#include "dataservices/tethering/hbx_bridge/internal.h"

using namespace hbx;

hbx_bridge_hooks hbx_bridge_above;
std::uint32_t hbx::hbx_bridge_dne_wm_level;

namespace {

constexpr char kLevelFile[] = "/datatx/hbx_bridge_dne_wm_config";
constexpr std::uint32_t kUsualLevel = 30720;

constexpr std::uint32_t kCommandBit = 1;
constexpr int kCommandsBetweenPauses = 30;
constexpr std::uint32_t kPauseUs = 200;

q_type commands;

void hbx_bridge_enqueue_cmd(hbx_bridge_cmd* command) { q_put(&commands, &command->link); }

void run(const hbx_bridge_cmd& command) {
    const std::uint32_t index = command.index;
    const auto side_of = [&](CommandId modems) {
        return command.id == modems ? Side::kModem : Side::kHost;
    };
    switch (command.id) {
        case kOpen:
            return hbx_bridge_sio_open(command.port);
        case kClose:
            if (command.port == 0) return void(hbx_bridge_clear_port(index));
            return hbx_bridge_sio_close(command.port);
        case kFromModem:
        case kFromHost:
            return hbx_bridge_sio_forward(index, side_of(kFromModem), command.item);
        case kModemDtr:
        case kHostDtr:
            return hbx_bridge_sio_set_dtr(index, side_of(kModemDtr));
        case kModemCd:
            return hbx_bridge_sio_set_cd(index);
        case kModemRi:
            return hbx_bridge_sio_set_ri(index);
        case kModemTakesMore:
        case kModemIsFull:
            return hbx_bridge_set_flow_ctl(index, Side::kHost, command.id == kModemTakesMore);
        case kHostTakesMore:
        case kHostIsFull:
            return hbx_bridge_set_flow_ctl(index, Side::kModem, command.id == kHostTakesMore);
        case kAtCommand:
            return hbx_bridge_process_at_cmds(index);
        case kAtAnswered:
            return hbx_bridge_post_process_at_cmd(index);
        case kChannelFromModem:
            return hbx_bridge_ds_mux_sio_forward(index, command.item);
        case kChannelTakesMore:
        case kChannelIsFull:
            return hbx_bridge_ds_mux_set_flow_ctl(index, Side::kHost,
                                                  command.id == kChannelTakesMore);
        case kChannelModemDtr:
            return hbx_bridge_ds_mux_sio_set_dtr(index);
        case kChannelModemCd:
        case kChannelHostCd:
            return hbx_bridge_ds_mux_sio_set_cd(index, side_of(kChannelModemCd));
        case kChannelModemRi:
        case kChannelHostRi:
            return hbx_bridge_ds_mux_sio_set_ri(index, side_of(kChannelModemRi));
        case kChannelClosed:
            return hbx_bridge_ds_mux_sio_close(index);
        case kAtServiceUp:
            return register_at_commands();
        case kRtsOff:
        case kRtsOn:
            return sio_bridge_rts_forward(index, command.id == kRtsOn);
    }
    MSG_ERROR("Command ID Range check failed");
}

// The rest comes after the multiplexer's signals, which a busy port would else keep waiting.
void drain_commands() {
    for (int i = 0; i < kCommandsBetweenPauses; ++i) {
        const heap::Ptr<hbx_bridge_cmd> command{static_cast<hbx_bridge_cmd*>(q_get(&commands))};
        if (command == nullptr) return;
        run(*command);
    }
    timer_sleep(kPauseUs, units::kMicroseconds, true);
    kron_signal_set(&ds_mux_signal(), kCommandBit);
}

void register_with_mapper() {
    for (const rdm_service service : {kRdmBridge, kRdmCmux}) {
        rdm_register_func_ext(
            service, [](sio_port_id port, std::uint32_t) { post(kOpen, 0, port); },
            [](sio_port_id port, std::uint32_t) { post(kClose, 0, port); }, 0);
    }
    for (const rdm_device device : {kRdmUsbModem1, kRdmUsbModem2, kRdmUart1, kRdmUart2}) {
        rdm_set_compatible(kRdmBridge, device);
    }
}

void hbx_bridge_set_dne_wm_level() {
    char text[256] = "";
    if (const int file = efs_open(kLevelFile, kEfsRead); file >= 0) {
        efs_read(file, text, sizeof text - 1);
        efs_close(file);
    }
    const long level = std::strtol(text, nullptr, 10);
    hbx_bridge_dne_wm_level = level > 0 ? level : kUsualLevel;
    if (level > 0) {
        MSG(kMsgHigh, "hbx_bridge_set_dne_wm_level : hbx_bridge_dne_wm_level %u",
            hbx_bridge_dne_wm_level);
    } else {
        MSG(kMsgHigh, "hbx_bridge_set_dne_wm_level : default hbx_bridge_dne_wm_level %u",
            hbx_bridge_dne_wm_level);
    }
}

}  // namespace

bool hbx::try_post(const hbx_bridge_cmd& command) {
    void* block = heap::malloc(sizeof command);
    if (block == nullptr) return false;
    hbx_bridge_enqueue_cmd(new (block) hbx_bridge_cmd(command));
    kron_signal_set(&ds_mux_signal(), kCommandBit);
    return true;
}

void hbx::post(CommandId id, std::uint32_t index, sio_port_id port) {
    if (try_post({.id = id, .index = index, .port = port})) return;
    MSG_ERROR("Cannot obtain command buffer. Assert");
    ERR_FATAL("hbx_bridge", __LINE__, id, index, port);
}

void hbx::post_data(CommandId id, std::uint32_t index, dsm_item_type* item) {
    if (try_post({.id = id, .index = index, .item = item})) return;
    MSG_ERROR("Cannot obtain command buffer");
    dsm_free_packet(&item);
}

void hbx_bridge() {
    const hbx_bridge_hooks& above = hbx_bridge_above;
    if (above.ico_get_hw_variant != nullptr) {
        MSG(kMsgHigh, "hardware variant %d", above.ico_get_hw_variant());
    }
    if (above.fota_stat_boot_check != nullptr) above.fota_stat_boot_check();

    // The signal and the queue come first: whoever gets a callback may call it at once.
    ds_mux_powerup();
    q_init(&commands);
    hbx_bridge_set_dne_wm_level();
    register_with_mapper();
    m2m_vsd_connect_bridge({hbx_bridge_sio_find_port, hbx_bridge_sio_save_stream,
                            hbx_bridge_app_smd_to_idx, hbx_bridge_idx_to_modem_smd});
    await_at_service();
}

void hbx_bridge_task() {
    rcinit_task_ready();
    ds_mux_task_init();
    ds_mux_ext_sio_init(sio_register_driver);
    start_peripheral_thread();

    kron_signal_t* signal = &ds_mux_signal();
    for (;;) {
        const std::uint32_t received =
            kron_signal_wait(signal, ds_mux_enabled_signals() | kCommandBit, 0);
        if ((received & kCommandBit) != 0) {
            kron_signal_clear(signal, kCommandBit);
            drain_commands();
        }
        ds_mux_handle_signals(kron_signal_get(signal));
    }
}
