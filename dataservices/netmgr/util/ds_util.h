// Small helpers of the data services. Those with an `int` result answer 0 or -1.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

#include "platform/bytes/bytes.h"

void* ds_malloc(std::size_t size);
void ds_free(void* block);

// ---- Logging

enum : std::uint32_t { kDsLogMonix = 1, kDsLogAdb = 2, kDsLogStdout = 4 };
// Adds the bit of "monix", "adb" or "stdout". The bits are only kept: all lines go to diagnostics.
void ds_log_set_mask(const char* token);
std::uint32_t ds_log_get_mask();

[[gnu::format(printf, 3, 4)]] void ds_format_log_msg(char* buffer, int size, const char* format,
                                                     ...);

// Lines below that level are dropped; 0 at first.
void ds_log_set_level(int level);
[[gnu::format(printf, 3, 4)]] void ds_log_write(int level, int line, const char* format, ...);

// ---- Numbers and names

int ds_get_num_bits_set_count(std::uint32_t value);

// "02:1a:2B:3c:4d:5e", also with '-'. The address of zeros is refused.
inline constexpr std::size_t kDsMacTextSize = 18;
int ds_mac_addr_pton(const char* text, std::span<std::uint8_t, 6> address);
void ds_mac_addr_ntop(std::span<const std::uint8_t, 6> address,
                      std::span<char, kDsMacTextSize> text);

// Where the modem finds the data of a device such as "rmnet_data2".
struct ds_device_address {
    std::uint32_t endpoint_type;
    std::uint32_t endpoint_interface;
    std::uint8_t mux_id;
};
int ds_get_device_address(const char* device, ds_device_address* out);

// ---- Elements {type u8, length u16 little-endian, value}. One that does not fit moves nothing.

struct ds_tlv {
    std::uint8_t type;
    std::span<const std::uint8_t> value;
};
int ds_write_tlv(ByteWriter& out, const ds_tlv& element);
int ds_read_tlv(ByteReader& in, ds_tlv* element);
