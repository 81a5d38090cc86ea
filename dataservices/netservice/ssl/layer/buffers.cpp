#include "dataservices/netservice/ssl/layer/inner.h"

using namespace ssl;

void* ssl_buf_alloc(std::uint32_t length, std::uint32_t flags) {
    if ((flags & kPacketBuffer) == 0) return net_calloc(length);
    if ((flags & kSharedBuffer) != 0 || length > UINT32_MAX - kHeaderRoom) return nullptr;
    net_pkt* packet = pk_alloc(kHeaderRoom + length);
    if (packet != nullptr) packet->data += kHeaderRoom;
    return packet;
}

void ssl_buf_free(void* buffer, std::uint32_t flags) {
    (flags & kPacketBuffer) != 0 ? pk_free(static_cast<net_pkt*>(buffer)) : net_free(buffer);
}

int ssl_buf_copy_in(void* buffer, std::uint32_t offset, const void* data, std::uint32_t length,
                    std::uint32_t flags) {
    if (buffer == nullptr || data == nullptr) return kFailed;
    if ((flags & kPacketBuffer) == 0) {
        net_memcpy(static_cast<std::uint8_t*>(buffer) + offset, data, length);
        return length;
    }
    if ((flags & kSharedBuffer) != 0) return kFailed;
    return net_pkt_copy_in(static_cast<net_pkt*>(buffer), offset, data, length);
}
