// One response at a time is with the core, as a flat copy; its packet is held until the host has
// fetched it. The others wait in the user's transmit queue.
#include <algorithm>
#include <utility>

#include "core/wiredconnectivity/hsusb/bus/bus.h"
#include "core/wiredconnectivity/hsusb/ecm/instance.h"
#include "core/wiredconnectivity/hsusb/os/buffers.h"
#include "core/wiredconnectivity/hsusb/os/records.h"
#include "core/wiredconnectivity/hsusb/os/task.h"
#include "platform/bytes/bytes.h"

namespace hsu::ecm {
namespace {

constexpr std::uint32_t kNoControlEvent = 53;
constexpr std::uint32_t kItemsLeft = 16;  // of a pool that all drivers use, whatever the host sends

std::array<std::uint8_t, 8192> response;
dsm_item_type* held = nullptr;
bool is_pending = false;  // `held` must be sent again
bool is_scheduled = false;
std::uint32_t sequence = 0;

void log_command(std::span<const std::uint8_t> command) {
    std::array<std::uint8_t, 20> first{};
    std::copy_n(command.begin(), std::min(command.size(), first.size()), first.begin());
    ByteReader in(first);
    const std::uint32_t words[] = {in.be32(), in.be32(), in.be32(), in.be32(), in.be32()};
    log_line(Log::kNetwork0, "DATA size %u, 0x%08X, 0x%08X, 0x%08X, 0x%08X, 0x%08X", command.size(),
             words[0], words[1], words[2], words[3], words[4]);
}

dsm_item_type* item_for(std::size_t size) {
    for (dsm_pool_mgmt_type* pool : {&dsm_small_pool, &dsm_large_pool}) {
        const bool suits = size <= pool->item_size || pool == &dsm_large_pool;
        if (suits && pool->free_count > kItemsLeft) return dsm_new_buffer(pool);
    }
    return nullptr;
}

void hsu_al_ecm_forward_control_rx_to_app(dsm_item_type* packet) {
    if (const sio_receive_callback receive = g.control.rx_func) return receive(packet);
    const GiantLock lock;  // a close lets go of the queue
    sio_deliver(g.control, packet);
}

// False: it was dropped for its length.
bool hsu_al_ecm_send_encap_response(dsm_item_type* packet) {
    if (dsm_length_packet(packet) > response.size()) {
        ++g.statistics.dropped;
        dsm_free_packet(&packet);
        return false;
    }
    held = packet;
    if (!g.is_enabled) {
        ++g.statistics.responses_deferred;
        return is_pending = true;
    }
    const std::size_t length = copy_from_chain(response, packet);
    const int result = cdc_send_encap_response(g.function, std::span(response).first(length));
    HSU_ASSERT(result == kUsbOk || result == kUsbSuspended);
    if (result == kUsbSuspended) {
        ++g.statistics.responses_discarded;
        drop_responses();
    }
    return true;
}

void hsu_al_ecm_transmit_pending_control_pkt() {
    if (g.control.tx_queue == nullptr) return;
    if (!cdc_is_ready(g.function)) {
        ++g.statistics.core_busy;
        return ECM_LOG("%s, cdc_not_ready");
    }
    for (;;) {
        dsm_item_type* packet = std::exchange(is_pending, false) ? std::exchange(held, nullptr)
                                                                 : dsm_dequeue(g.control.tx_queue);
        if (packet == nullptr) return;
        ECM_LOG("%s, app_field %u", packet->app_field);
        if (hsu_al_ecm_send_encap_response(packet)) return;
    }
}

}  // namespace

void init_control() {
    set_delivery(Inbox::kNetworkControl, {hsu_al_ecm_forward_control_rx_to_app});
}

int hsu_al_ecm_encap_command_cb(std::span<const std::uint8_t> command) {
    if (!g.is_configured()) return kUsbOk;
    dsm_item_type* item = item_for(command.size());
    if (item == nullptr) {
        ++g.statistics.commands_without_item;
        return kUsbNoMemory;
    }
    if (command.empty() || !copy_to_chain(item, command)) {
        ++g.statistics.dropped;
        dsm_free_packet(&item);
        return kUsbInvalid;
    }
    ECM_LOG("%s, enqueu_dsm_chain_to_CTRL_RX_WRMQ, dsm_chain 0x%08X, handle 0x%08X", item, &g);
    log_command(command);
    post(Inbox::kNetworkControl, item);
    return kUsbOk;
}

void hsu_al_ecm_control_transmit(sio_port_id, dsm_item_type* packet) {
    const GiantLock lock;
    // The stream may have been closed while the caller waited for the lock.
    if (g.control.tx_queue == nullptr) return dsm_free_packet(&packet);
    HSU_ASSERT(g.function != nullptr);
    packet->app_field = sequence++;
    packet->app_ptr = nullptr;
    ECM_LOG("%s, app_field %u", packet->app_field);
    if ((g.capabilities & kWithoutControl) != 0) {
        count_event(kNoControlEvent);
        return dsm_free_packet(&packet);
    }
    if (!g.is_configured() || (g.ignores_dtr_drop && !g.is_enabled)) {
        return dsm_free_packet(&packet);
    }
    if (!cdc_is_ready(g.function)) {
        dsm_enqueue(g.control.tx_queue, &packet);
        ++g.statistics.notices_resent;
        cdc_resend_response_available(g.function);
        return;
    }
    if (!g.is_enabled) {
        ++g.statistics.responses_queued;
        return dsm_enqueue(g.control.tx_queue, &packet);
    }
    if (hsu_bus_mode_get(kPrimaryCore) == hsu_bus_mode::kSuspended) {
        ECM_LOG("%s, hsu_bus_mode_suspend, context_handle 0x%08X", &g);
    }
    if (held == nullptr && dsm_is_wm_empty(g.control.tx_queue) != 0) {
        hsu_al_ecm_send_encap_response(packet);
        return;
    }
    dsm_enqueue(g.control.tx_queue, &packet);
    schedule_responses();
}

void hsu_al_ecm_encap_resp_comp_cb(int status) {
    HSU_ASSERT(status >= kCdcError && status <= kCdcCancelled);
    if (status == kCdcError) ++g.statistics.response_errors;
    if (status != kCdcDone) {
        is_pending = held != nullptr;
        return schedule_responses();
    }
    ECM_LOG("%s");
    dsm_free_packet(&held);
    hsu_al_ecm_transmit_pending_control_pkt();
}

void schedule_responses() {
    if (!g.is_configured() || is_scheduled) return;
    constexpr auto kRun = [](void*) {
        is_scheduled = false;
        hsu_al_ecm_transmit_pending_control_pkt();
    };
    is_scheduled = hsu_al_task_enqueue_cmd(kRun, nullptr);
}

void drop_responses() {
    dsm_free_packet(&held);
    is_pending = false;
    if (g.control.tx_queue != nullptr) dsm_empty_queue(g.control.tx_queue);
}

}  // namespace hsu::ecm
