// Objects that a file holds compressed are read and written here as their plain bytes. All memory
// is the arena's: a reader's from the start, a writer's from the end.
#pragma once

#include <cstdint>
#include <span>

#include "m2m/fota/installer/codec.h"

namespace installer {

// The file behind a stream. A failure is left in the last error.
class FileAccess {
  public:
    [[nodiscard]] virtual bool kv_source_read(std::uint64_t position, Bytes out) = 0;
    [[nodiscard]] virtual bool kv_target_write(std::uint64_t position,
                                               std::span<const std::uint8_t> data) = 0;

  protected:
    ~FileAccess() = default;
};

struct Descriptor {
    static constexpr std::uint32_t kChunkIsPlain = 0x80000000, kChunkEnd = 0x3FFFFFFF;

    TypeWord type = {};
    std::uint32_t chunk_size = kOnePiece;
    std::uint64_t offset = 0;  // in the file
    std::uint32_t stored_size = 0, plain_size = 0;
    std::span<const std::uint32_t> chunk_ends = {};  // in the stored bytes

    bool is_plain() const { return type.type() == TypeWord::kStored; }
    bool is_chunked() const { return !is_plain() && chunk_size != kOnePiece; }
};

class ObjectReader {
  public:
    [[nodiscard]] bool data_stream_open(FileAccess& file, const Descriptor& object);
    [[nodiscard]] bool read(std::uint32_t position, Bytes out);

  private:
    struct CachedChunk;
    struct Inflater;

    bool open_chunks();
    bool open_inflaters();
    Bytes chunk_from(std::uint32_t position);  // these two are empty after a failure
    Bytes window_from(std::uint32_t position);
    bool load_chunk(std::uint32_t number, CachedChunk& place);
    Inflater* inflater_for(std::uint32_t position);
    bool read_c_data_and_decompress(Inflater& inflater);

    FileAccess* file_ = nullptr;
    Descriptor object_;
    Bytes stored_;
    Codec* codec_ = nullptr;
    std::span<CachedChunk> chunks_;
    std::span<Inflater> inflaters_, checkpoints_;
    std::uint32_t interval_ = 0;  // plain bytes between checkpoints
    std::uint32_t requests_ = 0;
};

class ObjectWriter {
  public:
    [[nodiscard]] bool data_stream_open(FileAccess& file, const Descriptor& object);
    [[nodiscard]] bool write(std::span<const std::uint8_t> data);  // appends
    // The object must have come out at its stored size.
    [[nodiscard]] bool stream_close();

  private:
    bool stream_flush();
    bool put(std::span<const std::uint8_t> stored);
    bool finish_chunk();
    bool run_deflate(int flush);

    FileAccess* file_ = nullptr;
    Descriptor object_;
    Codec codec_;
    Bytes plain_, stored_;
    std::uint32_t collected_ = 0, chunk_ = 0;
    std::uint32_t written_ = 0;  // stored bytes
};

}  // namespace installer
