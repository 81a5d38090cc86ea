#include "m2m/fota/installer/data_stream.h"

#include <algorithm>

#include "m2m/fota/installer/arena.h"

namespace installer {
namespace {

constexpr std::uint32_t kStep = 4096;
constexpr std::uint32_t kCachedChunks = 50;
constexpr std::int32_t kPinned = INT32_MAX;
constexpr std::uint32_t kLargestKeptWhole = 0x280000;
constexpr std::uint32_t kWindowSize = 0x40000, kInflaters = 10, kMostCheckpoints = 40;

struct Chunk {
    std::uint32_t start, size, plain_size;
    bool is_plain;
};

Chunk chunk_of(const Descriptor& object, std::uint32_t number) {
    const std::uint32_t start = number == 0 ? 0 : object.chunk_ends[number - 1] & object.kChunkEnd;
    const std::uint32_t end = object.chunk_ends[number];
    return {start, (end & object.kChunkEnd) - start,
            std::min(object.chunk_size, object.plain_size - number * object.chunk_size),
            (end & object.kChunkIsPlain) != 0};
}

// Answers the size of its largest stored chunk in `largest`.
bool check_object(const Descriptor& object, std::uint32_t* largest) {
    if (handlers_of(object.type) == nullptr || object.type.level() > Z_BEST_COMPRESSION) {
        return fail(kGeneralFailure, "data_stream_open failed to decompress %d bytes\n",
                    object.stored_size);
    }
    *largest = 0;
    if (!object.is_chunked()) return true;
    if (object.chunk_size == 0 ||
        object.chunk_ends.size() != pieces(object.plain_size, object.chunk_size)) {
        return fail(kBadFormat);
    }
    for (std::uint32_t number = 0; number < object.chunk_ends.size(); ++number) {
        const Chunk chunk = chunk_of(object, number);
        if (chunk.size > object.stored_size - chunk.start ||
            (chunk.is_plain && chunk.size != chunk.plain_size)) {
            return fail(kBadFormat);
        }
        *largest = std::max(*largest, chunk.size);
    }
    return true;
}

bool give_ram(Codec& codec) {
    Bytes ram;
    if (!allocate(&ram, Codec::kInflateRam)) return false;
    codec.use(ram);
    return true;
}

}  // namespace

// ---- Reading

struct ObjectReader::CachedChunk {
    std::uint32_t number = UINT32_MAX;
    std::int32_t age = 0;
    Bytes room;
};

// A checkpoint is one without a window.
struct ObjectReader::Inflater {
    Codec codec;
    bool is_started;
    Bytes window, input;
    std::uint32_t begin, end;  // of the plain bytes in the window
    std::uint32_t last_request;

    bool take_over(Inflater& other) {
        is_started = codec.become_copy_of(other.codec);
        codec.feed({});
        begin = end = other.end;
        return is_started || fail(kGeneralFailure);
    }
};

bool ObjectReader::data_stream_open(FileAccess& file, const Descriptor& object) {
    file_ = &file;
    object_ = object;
    if (object.is_plain()) return true;
    std::uint32_t largest;
    if (!check_object(object, &largest)) return false;
    return object.is_chunked() ? allocate(&stored_, largest) && open_chunks() : open_inflaters();
}

bool ObjectReader::open_chunks() {
    const std::uint32_t count = object_.chunk_ends.size();
    std::span<Codec> codec;
    if (!allocate(&codec, 1) || !give_ram(codec[0]) ||
        !allocate(&chunks_, std::min(count, kCachedChunks))) {
        return false;
    }
    codec_ = codec.data();
    for (CachedChunk& chunk : chunks_) {
        if (!allocate(&chunk.room, std::min(object_.chunk_size, object_.plain_size))) return false;
    }
    if (count == 0 || count >= kCachedChunks) return true;
    chunks_.back().age = kPinned;
    return load_chunk(count - 1, chunks_.back());
}

bool ObjectReader::open_inflaters() {
    const std::uint32_t size = object_.plain_size;
    const bool is_kept_whole = size <= kLargestKeptWhole;
    interval_ = std::max(kWindowSize, size / kMostCheckpoints);
    if (!allocate(&inflaters_, is_kept_whole ? 1 : kInflaters) ||
        !allocate(&checkpoints_,
                  is_kept_whole ? 0 : std::min(size / interval_ + 1, kMostCheckpoints))) {
        return false;
    }
    for (Inflater& inflater : inflaters_) {
        if (!give_ram(inflater.codec) ||
            !allocate(&inflater.window, is_kept_whole ? size : kWindowSize) ||
            !allocate(&inflater.input, std::min(object_.stored_size, kStep))) {
            return false;
        }
    }
    return std::ranges::all_of(checkpoints_, [](Inflater& each) { return give_ram(each.codec); });
}

bool ObjectReader::read(std::uint32_t position, Bytes out) {
    if (position > object_.plain_size || out.size() > object_.plain_size - position) {
        return fail(kBadFormat);
    }
    if (object_.is_plain()) return file_->kv_source_read(object_.offset + position, out);
    while (!out.empty()) {
        const Bytes have = object_.is_chunked() ? chunk_from(position) : window_from(position);
        if (have.empty()) return false;
        const std::size_t size = std::min(have.size(), out.size());
        std::ranges::copy(have.first(size), out.begin());
        out = out.subspan(size);
        position += size;
    }
    return true;
}

Bytes ObjectReader::chunk_from(std::uint32_t position) {
    const std::uint32_t number = position / object_.chunk_size;
    for (CachedChunk& chunk : chunks_) {
        if (chunk.age != kPinned && chunk.age != INT32_MIN) --chunk.age;
    }
    auto place = std::ranges::find(chunks_, number, &CachedChunk::number);
    if (place == chunks_.end()) {
        place = std::ranges::min_element(chunks_, {}, &CachedChunk::age);
        if (!load_chunk(number, *place)) return {};
    }
    place->age = std::max<std::int32_t>(place->age, kCachedChunks);
    return place->room.first(chunk_of(object_, number).plain_size)
        .subspan(position % object_.chunk_size);
}

bool ObjectReader::load_chunk(std::uint32_t number, CachedChunk& place) {
    const Chunk chunk = chunk_of(object_, number);
    const Bytes plain = place.room.first(chunk.plain_size);
    const Bytes stored = chunk.is_plain ? plain : stored_.first(chunk.size);
    place.number = number;
    if (!file_->kv_source_read(object_.offset + chunk.start, stored)) {
        return fail(kGeneralFailure, "data_stream_open failed to read %d bytes\n", chunk.size);
    }
    return chunk.is_plain ||
           (codec_->*handlers_of(object_.type)->decode)(object_.type, stored, plain) ||
           fail(kGeneralFailure, "data_stream_open failed to decompress %d bytes\n", chunk.size);
}

Bytes ObjectReader::window_from(std::uint32_t position) {
    Inflater* const inflater = inflater_for(position);
    if (inflater == nullptr) return {};
    inflater->last_request = ++requests_;
    while (position >= inflater->end) {
        if (!read_c_data_and_decompress(*inflater)) return {};
    }
    return inflater->window.subspan(position - inflater->begin, inflater->end - position);
}

// The one that has the position, else the nearest before it, else the one that was idle longest.
ObjectReader::Inflater* ObjectReader::inflater_for(std::uint32_t position) {
    const auto nearest = [=](std::span<Inflater> all) {
        Inflater* best = nullptr;
        for (Inflater& each : all) {
            if (!each.is_started || each.begin > position) continue;
            if (best == nullptr || each.end > best->end) best = &each;
        }
        return best;
    };
    Inflater* const running = nearest(inflaters_);
    Inflater* const checkpoint = nearest(checkpoints_);
    if (running != nullptr && (checkpoint == nullptr || running->end >= checkpoint->end)) {
        return running;
    }
    Inflater& idle = *std::ranges::min_element(inflaters_, {}, &Inflater::last_request);
    if (checkpoint != nullptr) return idle.take_over(*checkpoint) ? &idle : nullptr;
    idle.is_started = idle.codec.start_inflate(object_.type) || fail(kGeneralFailure);
    return idle.is_started ? &idle : nullptr;
}

// Fills the window with what comes next, up to the next checkpoint.
bool ObjectReader::read_c_data_and_decompress(Inflater& inflater) {
    const std::uint32_t passed = inflater.end / interval_;
    if (inflater.end % interval_ == 0 && passed < checkpoints_.size() &&
        !checkpoints_[passed].is_started && !checkpoints_[passed].take_over(inflater)) {
        return false;
    }
    std::uint32_t size = std::min(inflater.window.size(), object_.plain_size - inflater.end);
    if (!checkpoints_.empty()) size = std::min(size, interval_ - inflater.end % interval_);

    z_stream& stream = inflater.codec.stream;
    inflater.codec.drain_to(inflater.window.first(size));
    while (stream.avail_out != 0) {
        if (stream.avail_in == 0) {
            const Bytes input = inflater.input.first(std::min<std::size_t>(
                inflater.input.size(), object_.stored_size - stream.total_in));
            if (!file_->kv_source_read(object_.offset + stream.total_in, input)) return false;
            inflater.codec.feed(input);
        }
        if (inflate(&stream, Z_NO_FLUSH) != Z_OK && stream.avail_out != 0) {
            return fail(kGeneralFailure, "read_c_data_and_decompress error reading 0x%x bytes\n",
                        size);
        }
    }
    inflater.begin = inflater.end;
    inflater.end += size;
    return true;
}

// ---- Writing

bool ObjectWriter::data_stream_open(FileAccess& file, const Descriptor& object) {
    file_ = &file;
    object_ = object;
    if (object.is_plain()) return true;
    std::uint32_t largest;
    Bytes ram;
    if (!check_object(object, &largest) || !allocate_buffer(&ram, Codec::kDeflateRam)) return false;
    codec_.use(ram);
    if (object.is_chunked()) {
        return allocate_buffer(&stored_, largest) &&
               allocate_buffer(&plain_, std::min(object.plain_size, object.chunk_size));
    }
    return allocate_buffer(&stored_, kStep) &&
           (codec_.start_deflate(object.type) || fail(kGeneralFailure));
}

bool ObjectWriter::write(std::span<const std::uint8_t> data) {
    if (object_.is_plain()) return put(data);
    if (!object_.is_chunked()) {
        codec_.feed(data);
        return data.empty() || run_deflate(Z_NO_FLUSH);
    }
    while (!data.empty()) {
        if (chunk_ == object_.chunk_ends.size()) return fail(kGeneralFailure);
        const std::uint32_t room = chunk_of(object_, chunk_).plain_size - collected_;
        const std::uint32_t size = std::min(room, data.size());
        std::ranges::copy(data.first(size), plain_.begin() + collected_);
        collected_ += size;
        data = data.subspan(size);
        if (size == room && !finish_chunk()) return false;
    }
    return true;
}

bool ObjectWriter::stream_close() {
    return stream_flush() && (written_ == object_.stored_size ||
                              fail(kGeneralFailure, "Kivra: Error stream_close c_sz 0x%x != 0x%x\n",
                                   object_.stored_size, written_));
}

bool ObjectWriter::stream_flush() {
    return object_.is_plain() || object_.is_chunked() || run_deflate(Z_FINISH);
}

// Nothing is written beyond the object: other bytes of the file lie there.
bool ObjectWriter::put(std::span<const std::uint8_t> stored) {
    if (stored.size() > object_.stored_size - written_) {
        return fail(kGeneralFailure, "Kivra: Error stream_flush c_pos > c_sz 0x%x 0x%x\n",
                    written_ + stored.size(), object_.stored_size);
    }
    written_ += stored.size();
    return file_->kv_target_write(object_.offset + written_ - stored.size(), stored);
}

bool ObjectWriter::finish_chunk() {
    const Chunk chunk = chunk_of(object_, chunk_++);
    const Bytes plain = plain_.first(chunk.plain_size), stored = stored_.first(chunk.size);
    collected_ = 0;
    if (chunk.is_plain) return put(plain);
    return (codec_.*handlers_of(object_.type)->encode)(object_.type, plain, stored)
               ? put(stored)
               : fail(kGeneralFailure);
}

bool ObjectWriter::run_deflate(int flush) {
    z_stream& stream = codec_.stream;
    for (;;) {
        codec_.drain_to(stored_);
        const int result = deflate(&stream, flush);
        if (result == Z_STREAM_ERROR) return fail(kGeneralFailure);
        if (!put(stored_.first(stored_.size() - stream.avail_out))) return false;
        if (result == Z_STREAM_END || stream.avail_out != 0) return true;
    }
}

}  // namespace installer
