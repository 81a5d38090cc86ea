#include "m2m/m2mb/info/identity.h"

#include <algorithm>
#include <charconv>
#include <cstring>
#include <span>

#include "core/storage/efs/md5.h"
#include "m2m/m2mb/info/ico.h"
#include "m2m/m2mb/info/info.h"
#include "m2m/m2mb/info/items.h"
#include "m2m/m2mb/info/sw_hash.h"
#include "m2m/m2mb/trace/trace.h"
#include "platform/bytes/bytes.h"

TRACE_SOURCE("m2mb_info", TC_INFO);

namespace info {
namespace {

constexpr std::uint8_t kFirstWithImei = 3;  // version of the factory record

using Part = std::array<std::uint8_t, 8>;

template <typename T>
int read_item(ICO_ITEM item, T& out) {
    return ico_item_get(item, &out, sizeof out);
}

void add_hex(std::span<const std::uint8_t> bytes, Text& out) {
    constexpr char kDigits[] = "0123456789abcdef";
    for (const std::uint8_t byte : bytes) {
        out.add(kDigits[byte >> 4]);
        out.add(kDigits[byte & 0xF]);
    }
}

struct MaskedImei {
    std::uint8_t digits[kImeiDigits];
    std::uint8_t mask[kImeiDigits];
    std::uint8_t check[2];
};
static_assert(sizeof(MaskedImei) == 32);

bool CalcImeiFromIco(const MaskedImei& masked, Text& out) {
    if (masked.check[0] != 0x5A || masked.check[1] != 0xA5) {
        TRACE(ERROR, "CalcImeiFromIco - BAD CHECK WORDS");
        return false;
    }
    for (std::size_t i = 0; i < kImeiDigits; ++i) {
        const char digit = static_cast<char>(masked.digits[i] ^ masked.mask[i]);
        out.add(i == kImeiDigits - 1 && digit == '/' ? '0' : digit);
    }
    return true;
}

bool add_derived_id(Clients& clients, const Part& identifier, Text& out) {
    Text imei;
    if (!getSerialNumFactory(clients, imei)) return false;
    imei.add('\0');
    std::uint32_t value = 0;
    if (_m2mb_info_u24ToHex6(imei.view().data(), &value) != m2mb::kDone) return false;

    std::uint8_t block[11], once[32], twice[32], digest[16];
    ByteWriter writer(block);
    writer.bytes(identifier);
    writer.u8(static_cast<std::uint8_t>(value >> 16));
    writer.be16(static_cast<std::uint16_t>(value));
    if (_m2mb_info_sha256(block, sizeof block, once) != m2mb::kDone ||
        _m2mb_info_sha256(once, sizeof once, twice) != m2mb::kDone ||
        _m2mb_info_md5(twice, sizeof twice, digest) != m2mb::kDone) {
        return false;
    }
    add_hex(digest, out);
    return true;
}

// `count` digits, from the one at `first` on.
template <typename Number>
bool read_digits(const char* imei, std::size_t first, std::size_t count, Number* out) {
    const std::size_t end = first + count;
    if (imei == nullptr || out == nullptr || strnlen(imei, end) < end) return false;
    return std::from_chars(imei + first, imei + end, *out).ptr == imei + end;
}

// As much of the item as fits.
bool copy_item(M2MB_INFO_ITEM item, std::span<char> out) {
    M2MB_INFO_T* handle = nullptr;
    if (m2mb_info_init(&handle) != m2mb::kDone) return false;
    const char* text = nullptr;
    const bool is_read = m2mb_info_get(handle, item, &text) == m2mb::kDone;
    if (is_read) out[std::string_view(text).copy(out.data(), out.size() - 1)] = '\0';
    m2mb_info_deinit(handle);
    return is_read;
}

}  // namespace

bool getTidAndType(Clients& clients, Text& out) {
    Part identifier, stored;
    const bool has_record = read_item(ICO_IDENTIFIER, identifier) == ICO_OK;
    if (has_record && read_item(ICO_TERMINAL_ID, stored) == ICO_OK && stored != Part{}) {
        add_hex(stored, out);
        add_hex(identifier, out);
        out.add(",1");
        return true;
    }
    if (!has_record || !add_derived_id(clients, identifier, out)) {
        TRACE(ERROR, "getTidAndType - BAD POINTER");
        return false;
    }
    out.add(",0");
    return true;
}

bool getSerialNumFactory(Clients& clients, Text& out) {
    std::uint8_t version = 0;
    if (read_item(ICO_VERSION, version) != ICO_OK) return false;
    if (version < kFirstWithImei) {
        TRACE(DEBUG, "getSerialNumFactory - ICO old version");
        return getSerialNum(clients, out);
    }
    TRACE(DEBUG, "getSerialNumFactory - ICO new version");
    MaskedImei masked;
    if (read_item(ICO_MASKED_IMEI, masked) != ICO_OK) {
        TRACE(ERROR, "getSerialNumFactory - Something wrong happens");
        return false;
    }
    if (!CalcImeiFromIco(masked, out)) return getSerialNum(clients, out);
    return out.view().find_first_not_of("0123456789") == std::string_view::npos;
}

}  // namespace info

const char* _m2mb_info_getDerivedId() {
    static char identifier[33];
    return info::copy_item(M2MB_INFO_TERMINAL_ID, identifier) ? identifier : nullptr;
}

int _m2mb_info_getImeiText(char (&out)[16]) {
    return m2mb::done_if(info::copy_item(M2MB_INFO_FACTORY_IMEI, out));
}

int _m2mb_info_u24ToHex6(const char* imei, std::uint32_t* out) {
    return m2mb::done_if(info::read_digits(imei, 2, 6, out));
}

int _m2mb_info_u64ToText(const char* imei, std::uint64_t* out) {
    return m2mb::done_if(info::read_digits(imei, 0, info::kImeiDigits, out));
}

int _m2mb_info_getPairs(const char* imei, std::uint16_t (&out)[2][2]) {
    constexpr std::size_t kDigits = 3;
    for (std::size_t i = 0; i < 4; ++i) {
        if (!info::read_digits(imei, i * kDigits, kDigits, &out[i / 2][i % 2]))
            return m2mb::kFailed;
    }
    return m2mb::kDone;
}

int _m2mb_info_bothNotNull(const void* first, const void* second) {
    return m2mb::done_if(first != nullptr && second != nullptr);
}

int _m2mb_info_packAndHash(std::uint64_t number, std::uint16_t value, std::uint8_t (&out)[32]) {
    std::uint8_t block[9];
    ByteWriter writer(block);
    for (int shift = 48; shift >= 0; shift -= 8)
        writer.u8(static_cast<std::uint8_t>(number >> shift));
    writer.be16(value);
    return _m2mb_info_sha256(block, sizeof block, out);
}

int _m2mb_info_sha256(const void* data, std::uint32_t size, std::uint8_t (&out)[32]) {
    sw_hash_context* context = nullptr;
    if (sw_hash_init(&context, SW_HASH_SHA256) != SW_HASH_OK) return m2mb::kFailed;
    const sw_hash_descriptor input{const_cast<void*>(data), size};
    sw_hash_descriptor output{out, sizeof out};
    const bool is_taken = sw_hash_update(context, &input, 1) == SW_HASH_OK;
    return m2mb::done_if(sw_hash_final(context, &output) == SW_HASH_OK && is_taken);
}

int _m2mb_info_md5(const void* data, std::uint32_t size, std::uint8_t (&out)[16]) {
    if (data == nullptr) return m2mb::kFailed;
    efs_md5_context context;
    efs_md5_init(&context);
    efs_md5_update(&context, data, size);
    efs_md5_final(out, &context);
    return m2mb::kDone;
}
