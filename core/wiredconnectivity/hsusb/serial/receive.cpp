#include <utility>

#include "core/kernel/memory/memory.h"
#include "core/wiredconnectivity/hsusb/log/log.h"
#include "core/wiredconnectivity/hsusb/os/buffers.h"
#include "core/wiredconnectivity/hsusb/os/os.h"
#include "core/wiredconnectivity/hsusb/os/records.h"
#include "core/wiredconnectivity/hsusb/serial/port.h"
#include "platform/bytes/bytes.h"

namespace hsu {
namespace {

// A host that sends nothing but short packets must leave the processor to others now and then.
constexpr std::uint32_t kShortPacket = 64;
constexpr std::uint32_t kMostShortPackets = 5;
constexpr std::uint32_t kThrottleMs = 5;

void invalidate(const void* buffer, std::uint32_t size) {
    kron_mem_cache_clean(buffer, size, CacheOperation::kInvalidate, Cache::kData);
}

void log_ser4_packet(std::span<const std::uint8_t> packet) {
    HSU_LOG(kSer4, "%s, ser4_recieved_from_ap, size %u", packet.size());
    if (packet.size() != 16) return;
    ByteReader in(packet);
    const std::uint32_t words[] = {in.be32(), in.be32(), in.be32(), in.be32()};
    log_line(Log::kSer4, "DATA size %u, 0x%08X, 0x%08X, 0x%08X, 0x%08X", packet.size(), words[0],
             words[1], words[2], words[3]);
}

SerialPort& port_of(const dsm_item_type* chain) {
    return *static_cast<SerialPort*>(chain->app_ptr);
}

}  // namespace

void SerialPort::set_up_read() {
    if (!is_active() || is_bypassed_ || !takes_data_ || reading_ != nullptr) return;
    if (hsu_timer_is_running(throttle_timer_)) return;
    if (short_packets_ >= kMostShortPackets) {
        HSU_LOG(kData, "%s, DUN throttle, cnt %u", std::exchange(short_packets_, 0));
        return hsu_timer_set(&throttle_timer_, kThrottleMs);
    }
    if (!is_enabled_) return;
    reading_ = allocate_chain(setup_.pool, read_size_);
    if (reading_ == nullptr) return wait_for_pool();
    waits_for_pool_ = false;
    invalidate(reading_->data_ptr, read_size_);
    if (cdc_read(function_, reading_->data_ptr, read_size_) != kUsbOk) dsm_free_packet(&reading_);
}

void SerialPort::wait_for_pool() {
    waits_for_pool_ = true;
    HSU_LOG(kData, "%s, dsm_pool_not_available, dsm_pool_id %u", setup_.pool);
    arm_resume_timer();  // a user's pool does not tell when it has items again
}

void SerialPort::pool_refilled() {
    if (waits_for_pool_) set_up_read();
}

void SerialPort::on_throttle_timer() {
    HSU_LOG(kData, "%s, DUN throttle");
    set_up_read();
}

void SerialPort::set_inbound_flow(bool on) {
    if (std::exchange(takes_data_, on) || !on) return;
    post(Inbox::kAcm, nullptr);
    const auto read = std::exchange(buffered_, {});
    read ? take_read(*read) : set_up_read();
}

void SerialPort::read_done(const cdc_completion& read) {
    const InContext context(Context::kRead);
    if (read.status == kCdcCancelled || is_closing_) {
        ++statistics_.cancelled;
        dsm_free_packet(&reading_);
        return release_reference();
    }
    if (takes_data_) return take_read(read);
    buffered_ = read;
}

void SerialPort::take_read(const cdc_completion& read) {
    HSU_ASSERT(read.status == kCdcDone || read.status == kCdcError);
    dsm_item_type* item = std::exchange(reading_, nullptr);
    item->used = read.status == kCdcDone ? read.size : 0;
    ++(read.status == kCdcDone ? statistics_.reads : statistics_.read_errors);
    statistics_.received_bytes += item->used;
    if (item->used == 0) {
        ++statistics_.empty_reads;
    } else {
        invalidate(item->data_ptr, item->used);
        on_received(*item);
    }
    note_packet({item->data_ptr, item->used});
    post_received(item);
    set_up_read();
}

void SerialPort::note_packet(std::span<const std::uint8_t> packet) {
    if (code_ == Function::SER4) log_ser4_packet(packet);
    if (code_ == Function::MDM && !packet.empty()) capture_modem_data(Direction::kReceive, packet);
    if (!is_modem_port()) return;
    if (!packet.empty() && packet.size() < kShortPacket) {
        HSU_LOG(kData, "%s, DUN throttle+, cnt:%u sz:%u", ++short_packets_, packet.size());
    } else if (short_packets_ != 0) {
        HSU_LOG(kData, "%s, DUN throttle-, cnt:%u sz:%u", --short_packets_, packet.size());
    }
}

void SerialPort::post_received(dsm_item_type* chain) {
    if (chain->used == 0) return dsm_free_packet(&chain);
    if (record_.rx_func == nullptr && record_.rx_queue == nullptr) {
        HSU_LOG(kData, "%s, no_rx_cb_and_no_rx_wmq, package_drop, data_ptr 0x%08X", chain);
        ++statistics_.dropped_received;
        return dsm_free_packet(&chain);
    }
    chain->app_ptr = this;
    chain->app_field = opens_;  // whoever opens the port next must not get it
    post(is_modem_port() ? Inbox::kAcm : Inbox::kSerial, chain);
}

bool SerialPort::is_taken(const dsm_item_type* chain) { return port_of(chain).takes_data_; }

void SerialPort::hsu_al_ser_base_forward_rx_to_app(dsm_item_type* chain) {
    SerialPort& port = port_of(chain);
    const auto is_current = [&] { return chain->app_field == port.opens_; };
    if (is_current() && port.record_.rx_func != nullptr) return port.record_.rx_func(chain);
    const GiantLock lock;  // a close lets go of the queue
    if (is_current() && port.record_.rx_queue != nullptr) {
        return dsm_enqueue(port.record_.rx_queue, &chain);
    }
    HSU_LOG(kFailures, "%s, hsu_status_error, data_ptr 0x%08X", chain);
    ++port.statistics_.dropped_received;
    dsm_free_packet(&chain);
}

}  // namespace hsu
