#include "dataservices/netmgr/util/ds_util.h"

#include <algorithm>
#include <array>
#include <bit>
#include <charconv>
#include <cstdarg>
#include <cstdio>
#include <string_view>

#include "core/memory/heap.h"
#include "core/services/msg/msg.h"

namespace {

constexpr std::size_t kTlvHeaderSize = 3;

std::uint32_t log_mask;
int log_level;

}  // namespace

void* ds_malloc(std::size_t size) { return heap::malloc(size); }

void ds_free(void* block) { heap::free(block); }

void ds_log_set_mask(const char* token) {
    const std::string_view name = token != nullptr ? token : "";
    if (name == "monix") {
        log_mask |= kDsLogMonix;
    } else if (name == "adb") {
        log_mask |= kDsLogAdb;
    } else if (name == "stdout") {
        log_mask |= kDsLogStdout;
    } else {
        MSG_TEXT(kMsgError, "ds_log_set_mask: %s token not recognized", name.data());
    }
}

std::uint32_t ds_log_get_mask() { return log_mask; }

void ds_format_log_msg(char* buffer, int size, const char* format, ...) {
    if (buffer == nullptr || size <= 0) {
        return MSG(kMsgError, "ds_format_log_msg: Bad Param buf_ptr:[%p], buf_size:%d", buffer,
                   size);
    }
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(buffer, size, format, arguments);
    va_end(arguments);
}

void ds_log_set_level(int level) { log_level = level; }

void ds_log_write(int level, int line, const char* format, ...) {
    if (level < log_level) return;
    char text[128];
    const int prefix = std::snprintf(text, sizeof text, "%d: ", line);
    std::va_list arguments;
    va_start(arguments, format);
    std::vsnprintf(text + prefix, sizeof text - prefix, format, arguments);
    va_end(arguments);
    MSG_TEXT(kMsgHigh, "%s", text);
}

int ds_get_num_bits_set_count(std::uint32_t value) { return std::popcount(value); }

int ds_mac_addr_pton(const char* text, std::span<std::uint8_t, 6> address) {
    if (text == nullptr || std::string_view(text).size() < kDsMacTextSize - 1) return -1;
    std::array<std::uint8_t, 6> bytes{};
    for (std::size_t i = 0; i < bytes.size(); ++i) {
        const char* field = text + 3 * i;
        if (i != 0 && field[-1] != ':' && field[-1] != '-') return -1;
        if (std::from_chars(field, field + 2, bytes[i], 16).ptr != field + 2) return -1;
    }
    if (bytes == std::array<std::uint8_t, 6>{}) return -1;
    std::ranges::copy(bytes, address.begin());
    return 0;
}

void ds_mac_addr_ntop(std::span<const std::uint8_t, 6> address,
                      std::span<char, kDsMacTextSize> text) {
    std::snprintf(text.data(), text.size(), "%02x:%02x:%02x:%02x:%02x:%02x", address[0], address[1],
                  address[2], address[3], address[4], address[5]);
}

int ds_get_device_address(const char* device, ds_device_address* out) {
    constexpr std::string_view kPrefix = "rmnet_data";
    constexpr unsigned kLastDevice = 15;
    constexpr std::uint32_t kMultiplexer = 5;  // the transport "rmnet0"
    if (device == nullptr || out == nullptr || !std::string_view(device).starts_with(kPrefix)) {
        return -1;
    }
    const unsigned number = device[kPrefix.size()] - '0';
    if (number > kLastDevice) {
        MSG_TEXT(kMsgError, "Invalid dev id [%s] passed", device);
        return -1;
    }
    *out = {kMultiplexer, 0, static_cast<std::uint8_t>(number + 1)};
    return 0;
}

int ds_write_tlv(ByteWriter& out, const ds_tlv& element) {
    const std::size_t length = element.value.size();
    if (!out.ok() || length > UINT16_MAX || out.left() < kTlvHeaderSize + length) return -1;
    out.u8(element.type);
    out.le16(static_cast<std::uint16_t>(length));
    out.bytes(element.value);
    return 0;
}

int ds_read_tlv(ByteReader& in, ds_tlv* element) {
    ByteReader ahead = in;
    const std::uint8_t type = ahead.u8();
    const auto value = ahead.bytes(ahead.le16());
    if (!ahead.ok()) return -1;
    *element = {type, value};
    in = ahead;
    return 0;
}
