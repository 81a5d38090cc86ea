#include <algorithm>

#include "dataservices/netservice/port/port.h"

net_q rcvdq;

void net_q_put(net_q* queue, net_pkt* packet) {
    packet->next = nullptr;
    (queue->tail != nullptr ? queue->tail->next : queue->head) = packet;
    queue->tail = packet;
    queue->high_water = std::max(queue->high_water, ++queue->length);
}

net_pkt* net_q_get(net_q* queue) { return net_q_del(queue, queue->head); }

net_pkt* net_q_del(net_q* queue, net_pkt* packet) {
    net_pkt* before = nullptr;
    net_pkt** link = &queue->head;
    while (*link != nullptr && *link != packet) {
        before = *link;
        link = &before->next;
    }
    if (*link == nullptr) return nullptr;

    *link = packet->next;
    packet->next = nullptr;
    if (queue->tail == packet) queue->tail = before;
    queue->low_water = std::min(queue->low_water, --queue->length);
    return packet;
}

namespace net {

void queue_received(net_pkt* packet) {
    {
        const Locked lock(kReceivedLock);
        net_q_put(&rcvdq, packet);
    }
    wake(Signal::kNetmain);
}

void loop_back(net_pkt* packet, std::uint16_t type) {
    packet->type = type;
    packet->flags = kPacketLooped;
    packet->multicast_options = nullptr;
    packet->ip_options = nullptr;
    queue_received(packet);
}

void free_all(net_q& queue) {
    while (net_pkt* packet = net_q_get(&queue)) pk_free(packet);
}

}  // namespace net
