#include "core/services/diag/log/log.h"

#include <cstring>

#include "core/services/diag/diagbuf/diagbuf.h"
#include "core/services/msg/msg.h"
#include "core/services/time/time.h"
#include "platform/bytes/bytes.h"

namespace {

constexpr std::uint8_t kCommand = 16;
constexpr std::uint32_t kPacketHead = 4;  // command, 0, the record's length
constexpr std::uint16_t kTimeChangeCode = 0x15A8;

std::uint8_t* packet_of(void* record) { return static_cast<std::uint8_t*>(record) - kPacketHead; }

log_header header_of(const void* record) {
    log_header header;
    std::memcpy(&header, record, sizeof header);
    return header;
}

void set_length(void* record, std::uint32_t length) {
    const auto value = static_cast<std::uint16_t>(length);
    ByteWriter(packet_of(record) + 2, 2).le16(value);
    ByteWriter(record, 2).le16(value);
}

void send_time_change(const std::uint8_t* body, std::uint32_t size) {
    void* record = log_alloc(kTimeChangeCode, sizeof(log_header) + size);
    if (record == nullptr) return;
    std::memcpy(static_cast<log_header*>(record) + 1, body, size);
    log_commit(record);
}

}  // namespace

void* log_alloc(std::uint16_t code, std::uint32_t length) {
    return log_alloc_ext(code, length, 0, nullptr);
}

void* log_alloc_ext(std::uint16_t code, std::uint32_t length, std::uint32_t version,
                    const std::uint32_t* parameter) {
    if (version > 1 || (version == 1 && parameter == nullptr)) return nullptr;
    if (length <= sizeof(log_header) || length > kLogLongest) {
        MSG(kMsgHigh, "a log packet of %u bytes, %u at most", kPacketHead + length,
            kPacketHead + kLogLongest);
        return nullptr;
    }
    const std::uint8_t streams = log_status(code);
    if (streams == 0) return nullptr;
    void* packet = diagbuf_alloc_ext(kCommand, kPacketHead + length, 0, kDiagbufLog, version,
                                     version == 1 ? *parameter : 0);
    if (packet == nullptr) return nullptr;
    diagbuf_set_stream(packet, streams);

    ByteWriter out(packet, kPacketHead + sizeof(log_header));
    out.u8(kCommand);
    out.u8(0);
    out.le16(static_cast<std::uint16_t>(length));
    out.le16(static_cast<std::uint16_t>(length));
    out.le16(code);
    out.le64(time_get_ts());
    return static_cast<std::uint8_t*>(packet) + kPacketHead;
}

void log_set_timestamp(void* record) {
    const std::uint64_t now = time_get_ts();
    std::memcpy(&static_cast<log_header*>(record)->time, &now, sizeof now);
}

void log_shorten(void* record, std::uint32_t length) {
    if (length < sizeof(log_header) || length >= header_of(record).length) return;
    set_length(record, length);
    diagbuf_shorten(packet_of(record), kPacketHead + length);
}

void log_commit(void* record) { diagbuf_commit(packet_of(record)); }

void log_free(void* record) {
    diagbuf_shorten(packet_of(record), 0);
    diagbuf_commit(packet_of(record));
}

int log_submit(const void* record) { return log_submit_ext(record, 0, nullptr); }

int log_submit_ext(const void* record, std::uint32_t version, const std::uint32_t* parameter) {
    const log_header header = header_of(record);
    void* copy = log_alloc_ext(header.code, header.length, version, parameter);
    if (copy == nullptr) return 0;
    std::memcpy(copy, record, header.length);
    log_commit(copy);
    return 1;
}

void log_init() { time_outlet.log_change = send_time_change; }
