#include "m2m/fota/make_package/delta_bytes.h"

#include <lzma/LzmaEnc.h>
#include <zlib.h>

#include <algorithm>
#include <cstdlib>

namespace fota::delta {
namespace {

constexpr std::size_t kShortestCoded = 20;  // a reader takes anything shorter for stored
constexpr std::size_t kIndexedBlock = 4096;

const Byte* as_bytes(std::string_view text) { return reinterpret_cast<const Byte*>(text.data()); }
Byte* room_in(std::string& text) { return reinterpret_cast<Byte*>(text.data()); }

std::string as_lzma(std::string_view data) {
    ISzAlloc memory = {[](void*, std::size_t size) { return std::malloc(size); },
                       [](void*, void* block) { std::free(block); }};
    CLzmaEncProps settings;
    LzmaEncProps_Init(&settings);
    settings.dictSize = std::clamp<std::uint32_t>(data.size(), 4096, kLargestDictionary);

    Output head{std::string(LZMA_PROPS_SIZE, '\0')};
    std::string body(data.size() + data.size() / 3 + 128, '\0');
    SizeT head_size = LZMA_PROPS_SIZE, size = body.size();
    if (LzmaEncode(room_in(body), &size, as_bytes(data), data.size(), &settings,
                   room_in(head.bytes), &head_size, 0, nullptr, &memory, &memory) != SZ_OK) {
        std::abort();
    }
    head.le32(data.size());
    head.le32(0);
    return head.bytes + body.substr(0, size);
}

std::string as_indexed(std::string_view data) {
    Output index;
    std::string blocks;
    index.le32(data.size());
    for (std::size_t at = 0; at < data.size(); at += kIndexedBlock) {
        const std::string block = deflated(data.substr(at, kIndexedBlock), Z_BEST_COMPRESSION);
        index.le16(block.size());
        blocks += block;
    }
    return index.bytes + blocks;
}

}  // namespace

void Output::le16(std::uint16_t value) {
    bytes += static_cast<char>(value);
    bytes += static_cast<char>(value >> 8);
}

void Output::le32(std::uint32_t value) {
    le16(value);
    le16(value >> 16);
}

void Output::u(std::uint32_t value) {
    bytes += static_cast<char>(std::min(value, 0xFFu));
    if (value >= 0xFF) le16(std::min(value, 0xFFFFu));
    if (value >= 0xFFFF) le32(value);
}

void Output::z(std::int32_t value) { u(value >= 0 ? 2u * value : 2u * -value - 1); }

void Output::z64(std::int64_t value) {
    if (std::llabs(value) < INT32_MAX) return le32(value >= 0 ? 2 * value : 1 - 2 * value);
    le32(UINT32_MAX);
    le32(value);
    le32(value >> 32);
}

std::uint32_t crc(std::string_view bytes, std::uint32_t seed) {
    return bytes.empty() ? seed : crc32(seed, as_bytes(bytes), bytes.size());
}

std::string deflated(std::string_view data, int level) {
    z_stream stream{};
    if (deflateInit2(&stream, level, Z_DEFLATED, -MAX_WBITS, 8, Z_DEFAULT_STRATEGY) != Z_OK) {
        std::abort();
    }
    std::string packed(deflateBound(&stream, data.size()), '\0');
    stream.next_in = const_cast<Byte*>(as_bytes(data));
    stream.avail_in = data.size();
    stream.next_out = room_in(packed);
    stream.avail_out = packed.size();
    if (deflate(&stream, Z_FINISH) != Z_STREAM_END) std::abort();
    packed.resize(stream.total_out);
    deflateEnd(&stream);
    return packed;
}

std::string coded(std::string_view data, DeltaOptions::Coding coding) {
    if (coding == DeltaOptions::kStored || data.size() < kShortestCoded) return std::string(data);
    std::string stream = coding == DeltaOptions::kLzma ? as_lzma(data) : as_indexed(data);
    stream.resize(std::max(stream.size(), kShortestCoded));
    return stream;
}

}  // namespace fota::delta
