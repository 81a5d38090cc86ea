#include "m2m/fota/make_package/delta_blocks.h"

#include <zlib.h>

#include <algorithm>
#include <optional>

#include "m2m/fota/make_package/delta_bytes.h"

namespace fota::delta {
namespace {

constexpr std::size_t kMostBlocks = 0xFFFF, kMostPatchedBytes = 8;
constexpr std::size_t kLargestBlock = 2 << 20;  // the module's RAM must hold four such
constexpr int kLevels[] = {6, 9, 1, 2, 3, 4, 5, 7, 8};

std::optional<std::string> inflated(std::string_view stored) {
    z_stream stream{};
    if (inflateInit2(&stream, -MAX_WBITS) != Z_OK) return {};
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(stored.data()));
    stream.avail_in = stored.size();
    std::string plain;
    int result = Z_OK;
    while (result == Z_OK && plain.size() < kLargestBlock) {
        Bytef piece[16384];
        stream.next_out = piece;
        stream.avail_out = sizeof piece;
        result = inflate(&stream, Z_NO_FLUSH);
        plain.append(piece, stream.next_out);
    }
    inflateEnd(&stream);
    return result == Z_STREAM_END && !plain.empty() ? std::optional(plain) : std::nullopt;
}

// The records that turn `made` into `stored`, if they are few.
std::optional<std::string> patches_for(std::string_view made, std::string_view stored,
                                       std::uint32_t position) {
    if (made.size() != stored.size()) return {};
    Output records;
    for (std::size_t at = 0, count = 0; at < made.size(); ++at) {
        if (made[at] == stored[at]) continue;
        if (++count > kMostPatchedBytes) return {};
        records.le32(position + at);
        records.le16(1);
        records.bytes += stored[at];
    }
    return records.bytes;
}

}  // namespace

OpenImage::OpenImage(std::string_view image, const std::vector<DeltaOptions::Range>& blocks) {
    std::uint32_t done = 0;
    for (const DeltaOptions::Range& place : blocks) {
        const std::string_view stored = image.substr(place.start, place.length);
        const auto plain = inflated(stored);
        if (!plain || blocks_.size() == kMostBlocks) continue;
        for (const int level : kLevels) {
            const auto patches = patches_for(deflated(*plain, level), stored, place.start);
            if (!patches) continue;
            bytes += image.substr(done, place.start - done);
            blocks_.push_back({place, {bytes.size(), plain->size()}, level});
            bytes += *plain;
            patches_ += *patches;
            done = place.start + place.length;
            break;
        }
    }
    bytes += image.substr(done);
}

OpenImage::Unit OpenImage::unit_at(std::uint32_t position, std::uint32_t sector_size) const {
    const auto end = [](DeltaOptions::Range range) { return range.start + range.length; };
    const auto next = std::ranges::upper_bound(blocks_, position, {},
                                               [&](const Block& block) { return end(block.open); });
    if (next != blocks_.end() && next->open.start <= position) {
        return {end(next->open) - position, next->stored.start / sector_size,
                (end(next->stored) - 1) / sector_size};
    }
    const std::uint32_t stored =
        next == blocks_.begin() ? position : position - end(next[-1].open) + end(next[-1].stored);
    const std::uint32_t to_block = next == blocks_.end() ? UINT32_MAX : next->open.start - position;
    return {std::min(to_block, sector_size - stored % sector_size), stored / sector_size,
            stored / sector_size};
}

std::string OpenImage::table() const {
    Output out;
    out.le16(blocks_.size());
    out.le32(0x7FFFFFFF);  // no chunks
    std::uint32_t end = 0;
    for (const Block& block : blocks_) {
        out.le16(block.level << 8 | 6);
        out.le32(block.stored.start - end);
        out.le32(0x80000000 | block.open.length);
        out.le32(block.stored.length);
        end = block.stored.start + block.stored.length;
    }
    out.le32(patches_.size());
    return out.bytes + patches_;
}

std::uint32_t OpenImage::ram() const {
    std::uint32_t open = 0, stored = 0;
    for (const Block& block : blocks_) {
        open = std::max(open, block.open.length);
        stored = std::max(stored, block.stored.length);
    }
    return open + stored + 64 * blocks_.size() + patches_.size();
}

}  // namespace fota::delta
