/*
 * Runs zlib inside one fixed piece of memory and offers whole-buffer inflating and deflating
 * through a table of handlers. Each start calls `reset`, which forgets the former stream and hands
 * out the memory from its beginning again. So a codec carries one stream at a time, and `use` has
 * to come before the first start.
 */
#include "m2m/fota/installer/codec.h"

#include <algorithm>
#include <array>

namespace installer {
namespace {

// Zlib's own default. Another value would change the deflated bytes, and blocks would no longer
// come out as they were stored.
constexpr int kMemoryLevel = 8;
constexpr std::size_t kTypes = 13;

constexpr std::array<CodecHandlers, kTypes> kv_codec_tables_init() {
    std::array<CodecHandlers, kTypes> table{};
    table[TypeWord::kDeflate] = {&Codec::deflate_whole, &Codec::inflate_whole};
    return table;
}
constexpr auto kHandlers = kv_codec_tables_init();

}  // namespace

void Codec::reset() {
    free_ = ram_;
    stream = {};
    stream.opaque = this;
    stream.zfree = [](void*, void*) {};
    stream.zalloc = [](void* codec, uInt count, uInt size) -> void* {
        Bytes& free = static_cast<Codec*>(codec)->free_;
        // Rounds up to a multiple of 8 to keep the next allocation aligned: 13 bytes take 16. When
        // the memory runs out, zlib gets null and the start or copy fails.
        const std::size_t wanted = (count * size + 7) / 8 * 8;
        if (wanted > free.size()) return nullptr;
        free = free.subspan(wanted);
        return free.data() - wanted;
    };
}

bool Codec::start_inflate(TypeWord type) {
    reset();
    return inflateInit2(&stream, type.window_bits()) == Z_OK;
}

bool Codec::start_deflate(TypeWord type) {
    reset();
    return deflateInit2(&stream, type.level(), Z_DEFLATED, type.window_bits(), kMemoryLevel,
                        Z_DEFAULT_STRATEGY) == Z_OK;
}

bool Codec::become_copy_of(Codec& inflater) {
    reset();
    inflater.stream.opaque = this;  // the copy takes its memory, and its owner, from the original
    const bool is_copied = inflateCopy(&stream, &inflater.stream) == Z_OK;
    // Put back even if the copy failed, or `inflater` would later take its window from the memory
    // of this codec.
    inflater.stream.opaque = &inflater;
    return is_copied;
}

bool Codec::inflate_whole(TypeWord type, std::span<const std::uint8_t> in, Bytes out) {
    if (!start_inflate(type)) return false;
    feed(in);
    drain_to(out);
    return inflate(&stream, Z_FINISH) == Z_STREAM_END && stream.avail_out == 0;
}

bool Codec::deflate_whole(TypeWord type, std::span<const std::uint8_t> in, Bytes out) {
    if (!start_deflate(type)) return false;
    feed(in);
    drain_to(out);
    if (deflate(&stream, Z_FINISH) != Z_STREAM_END) {  // with no room left, it tells its end later
        std::uint8_t more;
        drain_to({&more, 1});
        if (deflate(&stream, Z_FINISH) != Z_STREAM_END) return false;
    }
    // The spare byte counts in `total_out`, so output that is one byte too long is refused here,
    // as is output that is too short.
    return stream.total_out == out.size();
}

void Codec::feed(std::span<const std::uint8_t> in) {
    stream.next_in = const_cast<std::uint8_t*>(in.data());
    stream.avail_in = in.size();
}

void Codec::drain_to(Bytes out) {
    stream.next_out = out.data();
    stream.avail_out = out.size();
}

const CodecHandlers* handlers_of(TypeWord type) {
    // The type has five bits and can be up to 31, so the bound has to be tested before the table
    // is read.
    const bool is_there = type.type() < kTypes && kHandlers[type.type()].decode != nullptr;
    return is_there ? &kHandlers[type.type()] : nullptr;
}

}  // namespace installer
