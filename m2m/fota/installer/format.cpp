#include "m2m/fota/installer/format.h"

#include <bit>
#include <cstdio>

#include "m2m/fota/installer/arena.h"
#include "platform/bytes/bytes.h"

namespace installer {
namespace {

constexpr std::uint32_t kMostBuffers = 10000;
constexpr std::uint32_t kUnusedRange = UINT32_MAX;
constexpr std::uint8_t kIndexedCoding = 255;

constexpr struct {
    std::uint32_t type;
    const char* name;
} kCompressionNames[] = {
    {1, "lzo"},
    {4, "core"},
    {6, "pkzip"},
    {7, "squashfs"},
    {8, "zImage"},
    {11, "lzma"},
    {12, "yaffs2"},
    {14, "lz4"},
    {16, "viva"},
    {17, "readfilecvecs"},
    {18, "romfsreadfilecvecs"},
    {19, "xz"},
};

const char* kv_compression_type_name(std::uint32_t type, std::span<char> room) {
    for (const auto& row : kCompressionNames) {
        if (row.type == type) return row.name;
    }
    std::snprintf(room.data(), room.size(), "%u", type);
    return room.data();
}

Header short_form(const kv_delta_header& stored) {
    Header header{};
    header.delta_sig = stored.delta_sig;
    header.delta_size = -stored.delta_size;
    header.numBuffers = header.dwNumOfDeltas = 1;
    header.sector_size = 0x10000;
    header.ram_size = 0x20000;
    header.length = Header::kShortSize;
    return header;
}

bool read_excluded(ByteReader& in, Section* section) {
    std::span<Range> ranges;
    if (!allocate(&ranges, section->dwNumOfExcludes)) return false;
    std::size_t count = 0;
    std::uint32_t end = 0;
    for (std::size_t i = 0; i < ranges.size(); ++i) {
        const std::uint32_t old_start = in.le32(), new_start = in.le32(), length = in.le32();
        if (old_start != new_start) return fail(kBadFormat);
        if (old_start == kUnusedRange || length == 0) continue;
        if (old_start < end || length > UINT32_MAX - old_start) return fail(kBadFormat);
        end = old_start + length;
        ranges[count++] = {old_start, end};
    }
    section->excluded = {ranges.first(count)};
    return true;
}

bool kv_section_streams_open(ByteReader& in, std::uint64_t start, Section* section) {
    const std::uint8_t coding = in.u8();
    for (int number = 0; number < kStreamCount; ++number) {
        StreamPlace& place = section->streams[number];
        const bool is_indexed = coding == kIndexedCoding && number <= kDiffStream;
        place.form = coding == 0 ? place.kStored : is_indexed ? place.kIndexed : place.kLzma;
        place.offset = section->offset + start;
        place.size = in.le32();
        start += place.size;
    }
    return start <= section->delta_size || fail(kBadFormat);
}

}  // namespace

bool decode_header(std::span<const std::uint8_t, Header::kSize> bytes, Header* out) {
    ByteReader in(bytes);
    kv_delta_header::Words words;
    for (std::uint32_t& word : words) word = in.le32();
    const auto record = std::bit_cast<kv_delta_header>(words);
    *out = record.scout_ver == 0 ? short_form(record) : Header{record,    in.le32(), in.le32(),
                                                               in.le32(), in.le32(), Header::kSize};
    if (out->numBuffers > kMostBuffers) return fail(kTooManyBuffers);
    vcmG.run_flags = (vcmG.run_flags & kDeviceBits) | out->flags;
    vcmG.delta_flags |= out->runtype_flags;
    return true;
}

bool read_header(std::uint64_t offset, Header* out) {
    std::uint8_t bytes[Header::kSize];
    return read_delta(offset, bytes) && decode_header(bytes, out);
}

std::uint32_t Excluded::head() const {
    std::uint32_t length = 0;
    for (const Range& range : ranges) {
        if (range.begin == length) length = range.end;
    }
    return length;
}

std::uint32_t Excluded::trimmed(std::uint32_t size) const {
    for (auto range = ranges.rbegin(); range != ranges.rend(); ++range) {
        if (range->end == size) size = range->begin;
    }
    return size;
}

bool read_tail(Section* section) {
    const std::uint32_t stream_sizes = kStreamCount + (is_set(kReverseDelta) ? 1 : 0);
    const std::uint64_t size = 12ull * section->dwNumOfExcludes +
                               2ull * section->numInternalBuffers + 1 + 4 * stream_sizes;
    if (section->numInternalBuffers > kMostBuffers) return fail(kTooManyBuffers);
    if (Header::kSize + size > section->delta_size) return fail(kBadFormat);
    Bytes tail;
    if (!allocate(&tail, size) || !read_delta(section->offset + Header::kSize, tail)) return false;

    ByteReader in(tail);
    if (!read_excluded(in, section)) return false;
    if (!allocate(&section->internal_buffers, section->numInternalBuffers)) return false;
    for (std::uint16_t& sector : section->internal_buffers) sector = in.le16();
    return kv_section_streams_open(in, Header::kSize + size, section);
}

bool kv_section_trimmed_overlap(const Section& section) {
    const Excluded& excluded = section.excluded;
    return excluded.head() <
           std::min(excluded.trimmed(section.old_size), excluded.trimmed(section.new_size));
}

void trace_compression_type(std::uint32_t type) {
    char number[12];
    trace_if(kVerbose, "Kivra: compress update type is %s\n",
             kv_compression_type_name(type, number));
}

}  // namespace installer
