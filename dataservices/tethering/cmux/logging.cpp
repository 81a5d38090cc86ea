// Log packets for the host's diagnostic tool.
#include <algorithm>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <string_view>

#include "core/services/diag/log/log.h"
#include "dataservices/tethering/cmux/internal.h"
#include "platform/bytes/bytes.h"

namespace ds_mux {
namespace {

constexpr std::uint16_t kLogConnection = 6593;
constexpr std::uint32_t kMostOctets = 100;
constexpr std::size_t kNameSize = 16;
constexpr std::size_t kLongestStatus = 99;

constexpr std::string_view kChannels[kDlcis] = {"DLCI0 CHANNEL ", "PCX INTERNAL ", "MSGR ",
                                                "DPM DATA PATH "};
constexpr std::string_view kEvents[] = {
    "PORT OPEN REQ",  "PORT CLOSE REQ", "CONN REQ SEND",  "CONN REQ RECV", "CONNECTED",
    "PN REQ SEND",    "PN REQ RECV",    "MSC REQ SENT",   "MSC REQ RECV",  "PWR SAVEREQ SENT",
    "PWR SAVE STATE", "WAKEUP REQUEST", "WAKEUP RESPOND", "WOKEUP STATE",  "FLOW ENABLE",
    "FLOW DISABLE",   "PWR SAVE RSP",
};

void submit(std::uint16_t code, Bytes head, dsm_item_type* packet) {
    if (log_status(code) == 0) return;
    std::uint32_t offset = 0, count = std::min(dsm_length_packet(packet), kMostOctets);
    void* record = log_alloc(code, sizeof(log_header) + head.size() + count);
    if (record == nullptr) return;
    std::uint8_t* content = static_cast<std::uint8_t*>(record) + sizeof(log_header);
    dsm_seek_extract(&packet, &offset, std::ranges::copy(head, content).out, &count);
    log_commit(record);
}

void put_name(ByteWriter& out, std::string_view name) {
    out.text(name);
    for (std::size_t i = name.size(); i < kNameSize; ++i) out.u8(0);
}

}  // namespace

void log_physical(LogCode code, dsm_item_type* packet) {
    constexpr std::uint8_t kHead[] = {0};
    submit(code, kHead, packet);
}

void log_logical(LogCode code, std::uint8_t dlci, dsm_item_type* packet) {
    const std::uint8_t head[] = {0, 0, dlci, 5, 0, 0, 0};
    submit(code, head, packet);
}

void ds_mux_logging_log_connection_status(std::uint8_t dlci, LogEvent event, const char* format,
                                          ...) {
    constexpr std::uint8_t kVersion = 1;
    if (dlci >= kDlcis || event >= std::size(kEvents)) return;
    char text[65];
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text, sizeof text, format, arguments);
    va_end(arguments);

    std::uint8_t content[kLongestStatus];
    static_assert(2 + 2 * kNameSize + sizeof text <= sizeof content);
    ByteWriter out(content);
    out.u8(kVersion);
    out.u8(dlci);
    put_name(out, kChannels[dlci]);
    put_name(out, kEvents[event]);
    out.text(text);
    out.u8(0);
    submit(kLogConnection, out.written(), nullptr);
}

}  // namespace ds_mux
