/*
 * Copies IP packets into diagnostic log records, each holding at most 256 bytes of the packet.
 * `log_packet` puts the packet into a buffer of the log pool, and `dpl_log_chunks` then takes
 * pieces off the front of that copy until the last one is marked or a record fails. Without the
 * pool that `rmnet_create_log_pool` makes, packets are counted but not logged.
 */
#include <algorithm>
#include <cstring>

#include "core/memory/dsm/watermark.h"
#include "core/memory/heap.h"
#include "core/services/diag/log/log.h"
#include "dataservices/netmgr/rmnet/driver.h"
#include "dataservices/netmgr/rmnet/rmnet.h"
#include "dataservices/netservice/port/port.h"

namespace {

constexpr std::uint32_t kItemBytes = 5000;
constexpr std::uint32_t kAreaBytes = 50000;
constexpr std::uint32_t kChunkBytes = 256;
constexpr std::uint32_t kOwnHeaderBytes = 8;
constexpr std::uint16_t kLastChunk = 0x8000;
constexpr std::uint32_t kFirstInstance = 0x6F;

struct Pool {
    dsm_watermark_type queue;
    q_type items;
    dsm_pool_mgmt_type pool;
    bool is_made;
};
Pool receive_pool;
Pool log_pool;
std::uint32_t sent_count;
std::uint32_t received_count;

int create(Pool& made) {
    void* area = heap::malloc(kAreaBytes);
    if (area == nullptr) return net::kNoMemory;
    dsm_queue_init(&made.queue, kItemBytes, &made.items);
    dsm_init_pool(&made.pool, area, kAreaBytes, kItemBytes, 0, 0);
    made.is_made = true;
    return net::kOk;
}

bool log_chunk(dsm_item_type** packet, std::uint32_t size, std::uint32_t identifier,
               std::uint16_t sequence, std::uint16_t number) {
    auto* record = static_cast<std::uint8_t*>(
        log_alloc(kPacketLogCode, sizeof(log_header) + kOwnHeaderBytes + size));
    if (record == nullptr) return false;
    ByteWriter out(record + sizeof(log_header), kOwnHeaderBytes);
    out.le32(identifier);
    out.le16(sequence);
    out.le16(number);
    // The pull shortens the packet from its front, so the next call continues where this one
    // ended. When it yields less than `size`, the record is given up uncommitted.
    if (dsm_pullup_ext(packet, record + sizeof(log_header) + kOwnHeaderBytes, size) != size) {
        log_free(record);
        return false;
    }
    log_commit(record);
    return true;
}

}  // namespace

int rmnet_create_receive_pool() { return create(receive_pool); }
int rmnet_create_log_pool() { return create(log_pool); }

int dpl_log_chunks(dsm_item_type** packet, std::uint32_t length, std::uint32_t identifier,
                   std::uint16_t sequence) {
    std::uint16_t number = 0;
    // Strictly greater, so that a full last piece still gets the mark: 512 bytes make two records
    // numbered 0 and 0x8001, and no empty third.
    for (; length > kChunkBytes; length -= kChunkBytes) {
        if (!log_chunk(packet, kChunkBytes, identifier, sequence, number++)) return 0;
    }
    return log_chunk(packet, length, identifier, sequence, number | kLastChunk);
}

void rmnet::log_packet(Direction direction, int index, std::span<const std::uint8_t> packet) {
    const auto sequence =
        static_cast<std::uint16_t>((direction == Direction::kSent ? sent_count : received_count)++);
    if (log_status(kPacketLogCode) == 0 || !log_pool.is_made || packet.empty()) return;

    dsm_item_type* copy = dsm_new_buffer(&log_pool.pool);
    if (copy != nullptr && packet.size() <= copy->size) {
        std::memcpy(copy->data_ptr, packet.data(), packet.size());
        copy->used = static_cast<std::uint16_t>(packet.size());
        // Interface 1 gives 0x6F + 1 = 0x70 and so 0x01700100, which is written lowest byte first
        // as 00 01 70 01.
        const std::uint32_t identifier = 0x0100'0100 | (kFirstInstance + index) << 16;
        dpl_log_chunks(&copy, packet.size(), identifier, sequence);
    }
    // Reached after a failed record too, so what is left of the copy goes back to the pool.
    dsm_free_packet(&copy);
}
