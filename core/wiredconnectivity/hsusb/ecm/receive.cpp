// A record is free, then with the core, then in the adaptation task's inbox, then with the stack or
// the modem. The next batch is read when all eight are free again.
#include <utility>

#include "core/wiredconnectivity/hsusb/ecm/instance.h"
#include "core/wiredconnectivity/hsusb/os/memory.h"
#include "core/wiredconnectivity/hsusb/os/records.h"
#include "core/wiredconnectivity/hsusb/os/task.h"
#include "platform/bytes/bytes.h"

namespace hsu::ecm {
namespace {

constexpr std::uint32_t kBatch = 8;
constexpr std::uint32_t kReadSetting = 8;
constexpr std::uint32_t kBufferBytes = 2048;
constexpr std::uint32_t kPacketBytes = 512;

std::array<rb_record, kBatch> records;
std::array<dsm_item_type, kBatch> tickets;  // stand for the records in the inbox
std::size_t position = 0;                   // the record that the core fills next

// Looking at one record is enough: rb_queue_init gives all of them a buffer or none, and
// rb_free_buffers clears them all.
bool has_buffers() { return records[0].buffer != nullptr; }

std::uint32_t headroom() { return g.is_local() ? 0 : kBamDmuxHeadroom; }

// A whole number of packets. A local instance reads 2048 bytes; a headroom of 1 to 512 bytes
// leaves 3 packets, 1536 bytes.
std::uint32_t read_length() { return (kBufferBytes - headroom()) / kPacketBytes * kPacketBytes; }

void mark_all(bool is_free) {
    for (rb_record& record : records) record.is_free = is_free;
}

// While the function is configured the next batch is read, otherwise the buffers are freed.
// Without buffers there is nothing to do, so a second stop does no harm.
void go_on_when_all_are_back() {
    if (!has_buffers() || !rb_all_are_free(records.data())) return;
    g.is_configured() ? hsu_al_ecm_setup_read() : rb_free_buffers(records.data());
}

void release(rb_record& record) {
    record.is_free = 1;
    go_on_when_all_are_back();
}

// On success the record stays taken; hsu_al_ecm_rx_buffer_release finds it again by the address of
// its buffer.
void pass_to_modem(rb_record& record) {
    const std::int32_t result = bam_dmux_tx(g.modem, record.buffer, record.buffer, record.used);
    if (result == kBamDmuxOk) return;
    ++g.statistics.dropped;
    if (result != kBamDmuxFull) return release(record);
    // Not release(): once all records were free it would read the next batch, although the modem
    // has no room. enable_inbound_flow does that later.
    ECM_LOG("%s, Flow disabled ");
    g.takes_frames = false;
    record.is_free = 1;
}

void hsu_al_ecm_forward_rx_to_app(dsm_item_type* ticket) {
    // The distance from the start of the array is the index: ticket 3 stands for record 3.
    rb_record& record = records[ticket - tickets.data()];
    const bool is_wanted = g.is_enabled && g.is_configured();
    if (is_wanted && g.is_local()) return g.local_receive(record.buffer, record.used);
    const GiantLock lock;
    if (is_wanted) return pass_to_modem(record);
    g.is_local() ? ECM_LOG("%s,  rx_func_ptr_std is NULL or instance is disabled ")
                 : ECM_LOG("%s,  rx_func_ptr or dmux handle is NULL or instance is disabled ");
    release(record);
}

// False: the record is not delivered.
bool hsu_al_ecm_rx_done_forward_to_app(std::size_t index) {
    rb_record& record = records[index];
    if (record.used == 0) {
        ++g.statistics.empty_frames;
        ECM_LOG("%s, zero length rb 0x%X", &record);
        return false;
    }
    g.statistics.received_bytes += record.used;
    // A frame that fills the read may go on beyond it, so it counts as cut. For a local instance
    // 2047 bytes pass and 2048 are dropped.
    const bool is_whole = record.used < read_length();
    const bool has_taker = g.is_local() ? g.local_receive != nullptr : g.modem != nullptr;
    if (!has_taker) ECM_LOG("%s, No Rx callback AND no Rx Q. Packet dropped rb 0x%X ", &record);
    if (!is_whole || !has_taker) {
        ++g.statistics.dropped;
        return false;
    }
    post(Inbox::kNetworkData, &tickets[index]);
    return true;
}

// The records become free but nothing is read here; enable_inbound_flow starts the next batch.
void hsu_al_ecm_rx_done_with_flow_disabled(std::size_t count) {
    g.statistics.dropped += count;
    while (count-- != 0) records[position++].is_free = 1;
}

}  // namespace

void init_receiving() { set_delivery(Inbox::kNetworkData, {hsu_al_ecm_forward_rx_to_app}); }

void start_receiving() {
    // Buffers may still be there from before a stop, while the stack or the modem holds one. The
    // read below then does nothing, and the last release starts it.
    if (!has_buffers()) HSU_ASSERT(rb_queue_init(records.data(), kBufferBytes, kBatch, true) != 0);
    if (g.is_local()) g.takes_frames = true;
    if (g.takes_frames) hsu_al_ecm_setup_read();
}

// The state must have left kConfigured by now. Otherwise the last record to come back would start
// a read instead of freeing the buffers.
void stop_receiving() {
    if (g.is_enabled) cdc_abort_read(g.function);
    go_on_when_all_are_back();
}

void hsu_al_ecm_setup_read() {
    if (!g.is_enabled || !g.is_configured()) return;
    if (!rb_all_are_free(records.data())) return ECM_LOG("%s, No free rb's");
    std::array<void*, kBatch> addresses;
    std::array<std::uint32_t, kBatch> lengths;
    lengths.fill(read_length());
    for (std::size_t i = 0; i < kBatch; ++i) {
        if (!g.is_local()) ByteWriter(records[i].buffer, headroom()).le32(kBamDmuxHeadroomMark);
        addresses[i] = static_cast<std::uint8_t*>(records[i].buffer) + headroom();
    }
    // Set before the read is handed over, so that completions find the position and the marks of
    // their own batch.
    position = 0;
    mark_all(false);
    const int result =
        cdc_read_multiple(g.function, addresses.data(), lengths.data(), kBatch, kReadSetting);
    if (result == kUsbOk) return ECM_LOG("%s, Rx buffer submitted");
    // The bus is suspended and the read was not taken. With all records free again, a later call
    // can repeat it.
    mark_all(true);
    HSU_ASSERT(result == kUsbSuspended);
}

void enable_inbound_flow() {
    ECM_LOG("%s,  flow_status %u ", g.takes_frames);
    // The flag is set even while the function is disabled; start_receiving then reads without
    // waiting for another call.
    if (std::exchange(g.takes_frames, true) || !g.is_enabled) return;
    ECM_LOG("%s,  setup UL ");
    hsu_al_ecm_setup_read();
}

void hsu_al_ecm_rx_done(std::span<const cdc_completion> reads) {
    const InContext context(Context::kRead);
    HSU_ASSERT(position + reads.size() <= kBatch);
    if (reads.back().status == kCdcCancelled) {
        for (std::size_t i = 0; i < reads.size(); ++i) records[position++].is_free = 1;
        // Not from here: the core may be about to disable the function.
        hsu_al_task_enqueue_cmd([](void*) { go_on_when_all_are_back(); }, nullptr);
        return;
    }
    if (!g.takes_frames) return hsu_al_ecm_rx_done_with_flow_disabled(reads.size());
    for (const cdc_completion& read : reads) {
        const std::size_t index = position++;
        records[index].used = read.size;
        if (read.status != kCdcDone) ++g.statistics.receive_errors;
        if (read.status != kCdcDone || !hsu_al_ecm_rx_done_forward_to_app(index)) {
            records[index].is_free = 1;
        }
    }
    ++g.statistics.read_batches;
    // A batch may complete in parts, say 3 reads and then 5, and the next one is due at 8. If a
    // frame is still held by then, hsu_al_ecm_setup_read does nothing and the last release starts
    // the batch.
    if (position != kBatch) return;
    ECM_LOG("%s, cur rb is NULL, req_num %u", reads.size());
    hsu_al_ecm_setup_read();
}

void hsu_al_ecm_rx_buffer_release(void* buffer) {
    const GiantLock lock;
    if (rb_record* record = rb_find_buffer(records.data(), buffer)) release(*record);
}

}  // namespace hsu::ecm
