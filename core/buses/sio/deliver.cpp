/*
 * Hands received packets to the receiver that the stream's record names, and measures its room.
 */
#include "core/buses/sio/sio.h"

void sio_deliver(const sio_open_type& record, dsm_item_type* packet) {
    if (record.rx_func != nullptr) return record.rx_func(packet);
    if (record.rx_queue != nullptr) return dsm_enqueue(record.rx_queue, &packet);
    dsm_free_packet(&packet);
}

std::uint32_t sio_receive_room(const sio_open_type& record) {
    if (record.rx_func != nullptr || record.rx_queue == nullptr) return UINT32_MAX;
    const std::uint32_t limit = record.rx_queue->do_not_exceed;
    const std::uint32_t waiting = dsm_queue_cnt(record.rx_queue);
    // Never wraps below zero: with a limit of 100, 30 waiting leave 70 and 120 leave 0.
    return waiting < limit ? limit - waiting : 0;
}
