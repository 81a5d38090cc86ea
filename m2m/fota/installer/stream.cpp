#include "m2m/fota/installer/stream.h"

#include <lzma/LzmaDec.h>
#include <zlib.h>

#include <algorithm>
#include <functional>

#include "m2m/fota/installer/arena.h"
#include "platform/bytes/bytes.h"

namespace installer {
namespace {

constexpr std::uint32_t kInputSize = 8192;
constexpr std::uint32_t kLzmaHeadSize = 13;
constexpr std::uint8_t kLargestLzmaProperty = 224;
constexpr std::uint32_t kIndexedBlockSize = 4096;

ISzAlloc g_lzma_memory = {
    .Alloc = [](void*, std::size_t size) { return kv_arena_alloc_fixed(size); },
    .Free = [](void*, void*) {},
};

template <typename T>
T* make() {
    std::span<T> one;
    return allocate(&one, 1) ? one.data() : nullptr;
}

}  // namespace

// The decoder's dictionary is the stream's window, and is filled lap after lap.
struct Stream::Lzma {
    CLzmaDec decoder;
    std::uint32_t first_input, next_input;  // in the stored stream
    Bytes unread;

    void rewind() {
        LzmaDec_Init(&decoder);
        next_input = first_input;
        unread = {};
    }
};

struct Stream::Index {
    z_stream inflater;
    std::span<std::uint32_t> starts;  // of the blocks in the stored stream, and its end
    std::uint8_t block[kIndexedBlockSize];
};

bool Stream::open(const StreamPlace& place) { return open(place, false); }

bool Stream::open_whole(const StreamPlace& place) {
    return open(place, true) && (size_ == 0 || fill());
}

void Stream::open(std::span<const std::uint8_t> bytes) {
    *this = {};
    window_ = bytes;
    size_ = bytes.size();
}

bool Stream::open(const StreamPlace& place, bool is_whole) {
    *this = {};
    place_ = place;
    if (place.size <= place.kLongestUncoded && place.form != place.kOpenLzma)
        place_.form = place.kStored;
    const bool is_stored = place_.form == place.kStored;
    if (!allocate(&input_, is_stored && is_whole ? place.size : std::min(place.size, kInputSize))) {
        return false;
    }
    if (is_stored) size_ = place.size;
    return is_stored || (place.form == place.kIndexed ? open_indexed() : open_lzma(is_whole));
}

bool Stream::open_lzma(bool is_whole) {
    const bool is_open = place_.form == place_.kOpenLzma;
    const std::uint32_t head_size = is_open ? LZMA_PROPS_SIZE : kLzmaHeadSize;
    std::uint8_t head[kLzmaHeadSize] = {};
    if (place_.size < head_size) return fail(kBadFormat);
    if (!read_delta(place_.offset, {head, head_size})) return false;
    if (head[0] > kLargestLzmaProperty) return fail(kBadFormat);
    ByteReader in(head, sizeof head);
    in.skip(LZMA_PROPS_SIZE);
    size_ = is_open ? UINT32_MAX : in.le32();

    lzma_ = make<Lzma>();
    if (lzma_ == nullptr ||
        LzmaDec_AllocateProbs(&lzma_->decoder, head, LZMA_PROPS_SIZE, &g_lzma_memory) != SZ_OK) {
        return fail(kNoRam, "Kivra: Not enough RAM for initLzma\n");
    }
    CLzmaDec& decoder = lzma_->decoder;
    decoder.dicBufSize = is_whole ? size_ : std::min(size_, decoder.prop.dicSize);
    decoder.dic = static_cast<Byte*>(mal_allocate(decoder.dicBufSize));
    if (decoder.dic == nullptr) return fail(kNoRam, "Kivra: Not enough RAM for decompressZ\n");
    lzma_->first_input = head_size;
    lzma_->rewind();
    return true;
}

bool Stream::open_indexed() {
    Stream table;
    if (!table.open({place_.offset, place_.size})) return false;
    size_ = table.le32();
    const std::uint32_t blocks = pieces(size_, kIndexedBlockSize);
    if (blocks > table.left() / 2) return fail(kBadFormat);
    index_ = make<Index>();
    if (index_ == nullptr || !allocate(&index_->starts, blocks + 1)) return false;

    std::uint32_t start = table.position() + 2 * blocks;
    index_->starts[0] = start;
    for (std::uint32_t& end : index_->starts.subspan(1)) {
        const std::uint32_t length = table.le16();
        if (length > input_.size() || length > place_.size - start) return fail(kBadFormat);
        end = start += length;
    }
    z_stream& inflater = index_->inflater;
    inflater.zalloc = [](void*, uInt count, uInt size) {
        return kv_arena_alloc_fixed(count * size);
    };
    inflater.zfree = [](void*, void*) {};
    return ok() && (inflateInit2(&inflater, -MAX_WBITS) == Z_OK || fail(kNoRam));
}

bool Stream::fill() {
    if (!ok() || position_ >= size_) return fail(kBadFormat);
    if (lzma_ != nullptr) return fill_lzma();
    return index_ != nullptr ? fill_indexed() : fill_stored();
}

bool Stream::fill_stored() {
    const Bytes piece = input_.first(std::min(input_.size(), left()));
    if (!read_delta(place_.offset + position_, piece)) return false;
    window_start_ = position_;
    window_ = piece;
    return true;
}

bool Stream::fill_lzma() {
    CLzmaDec& decoder = lzma_->decoder;
    Bytes& unread = lzma_->unread;
    if (position_ < window_start_) {
        lzma_->rewind();
        window_start_ = 0;
    }
    window_ = {};
    while (position_ - window_start_ >= decoder.dicPos) {
        if (decoder.dicPos == decoder.dicBufSize) {
            window_start_ += decoder.dicPos;
            decoder.dicPos = 0;
        }
        const SizeT lap = std::min(decoder.dicBufSize, size_ - window_start_);
        while (decoder.dicPos < lap) {
            if (unread.empty()) {
                unread = input_.first(std::min(input_.size(), place_.size - lzma_->next_input));
                if (!read_delta(place_.offset + lzma_->next_input, unread)) return false;
                lzma_->next_input += unread.size();
            }
            const SizeT before = decoder.dicPos;
            SizeT used = unread.size();
            ELzmaStatus status;
            const SRes result =
                LzmaDec_DecodeToDic(&decoder, lap, unread.data(), &used, LZMA_FINISH_ANY, &status);
            const bool has_ended = used == 0 && decoder.dicPos == before;
            if (has_ended && place_.form == place_.kOpenLzma && position_ - window_start_ < before)
                break;
            if (result != SZ_OK || has_ended)
                return fail(kBadFormat, "fail in LzmaDec_DecodeToBuf\n");
            unread = unread.subspan(used);
        }
    }
    window_ = {decoder.dic, decoder.dicPos};
    return true;
}

bool Stream::fill_indexed() {
    const std::uint32_t number = position_ / kIndexedBlockSize;
    const std::uint32_t start = index_->starts[number];
    const Bytes packed = input_.first(index_->starts[number + 1] - start);
    if (!read_delta(place_.offset + start, packed)) return false;

    window_ = {};
    window_start_ = number * kIndexedBlockSize;
    const std::uint32_t size = std::min(kIndexedBlockSize, size_ - window_start_);
    z_stream& inflater = index_->inflater;
    inflateReset(&inflater);
    inflater.next_in = packed.data();
    inflater.avail_in = packed.size();
    inflater.next_out = index_->block;
    inflater.avail_out = size;
    if (inflate(&inflater, Z_FINISH) != Z_STREAM_END || inflater.avail_out != 0) {
        return fail(kBadFormat);
    }
    window_ = {index_->block, size};
    return true;
}

std::span<const std::uint8_t> Stream::take(std::uint32_t most) {
    if (position_ - window_start_ >= window_.size() && !fill()) return {};
    const auto rest = window_.subspan(position_ - window_start_);
    const auto taken = rest.first(std::min(rest.size(), most));
    position_ += taken.size();
    return taken;
}

bool Stream::skip(std::uint32_t count) {
    if (count > left()) return fail(kBadFormat);
    position_ += count;
    return true;
}

bool Stream::prove(std::uint64_t count) {
    if (count > size_) return fail(kBadFormat);
    if (place_.form == place_.kStored) return true;
    for (position_ = 0; position_ < count;) {
        if (take(count - position_).empty()) return false;
    }
    return true;
}

bool Stream::read(Bytes out) {
    while (!out.empty()) {
        const auto taken = take(out.size());
        if (taken.empty()) return false;
        std::ranges::copy(taken, out.begin());
        out = out.subspan(taken.size());
    }
    return true;
}

bool Stream::add_to(Bytes out) {
    while (!out.empty()) {
        const auto taken = take(out.size());
        if (taken.empty()) return false;
        std::ranges::transform(taken, out, out.begin(), std::plus<std::uint8_t>());
        out = out.subspan(taken.size());
    }
    return true;
}

std::uint16_t Stream::le16() {
    const std::uint16_t low = u8();
    return low | u8() << 8;
}

std::uint32_t Stream::le32() {
    const std::uint32_t low = le16();
    return low | std::uint32_t{le16()} << 16;
}

std::uint32_t Stream::u() {
    const std::uint8_t small = u8();
    return small != UINT8_MAX ? small : w();
}

std::int32_t Stream::z() {
    const std::uint32_t code = u();
    if (code == UINT32_MAX) return le32();
    return code % 2 == 0 ? code / 2 : ~(code / 2);
}

std::uint32_t Stream::w() {
    const std::uint16_t small = le16();
    return small != UINT16_MAX ? small : le32();
}

std::int64_t Stream::z64() {
    const std::uint32_t code = le32();
    if (code != UINT32_MAX) return code % 2 == 0 ? std::int64_t{code / 2} : -std::int64_t{code / 2};
    const std::uint64_t low = le32();
    return low | std::uint64_t{le32()} << 32;
}

}  // namespace installer
