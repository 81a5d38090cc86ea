#include "core/storage/efs/stdio.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <string_view>

#include "core/storage/efs/results.h"

// A buffer holds either what was read ahead, `begin` to `end`, or what is not written yet, 0 to
// `end`.
struct efs_stream {
    int file = 0;  // 0: free
    bool is_writing = false;
    std::uint32_t begin = 0;
    std::uint32_t end = 0;
    std::uint8_t buffer[1024];
};

namespace {

efs_stream g_streams[32];

bool is_open(const efs_stream* stream) {
    const bool found =
        std::any_of(std::begin(g_streams), std::end(g_streams),
                    [&](const auto& one) { return &one == stream && one.file != 0; });
    if (!found) efs_fail(fs_error::kBadDescriptor);
    return found;
}

// Brings the file to where the caller believes it to be, with an empty buffer.
bool settle(efs_stream& stream) {
    if (stream.is_writing) {
        if (stream.end != 0 && efs_write(stream.file, stream.buffer, stream.end) < 0) return false;
    } else if (stream.begin != stream.end) {
        const std::int32_t ahead = stream.end - stream.begin;
        if (efs_lseek(stream.file, -ahead, 1) < 0) return false;
    }
    stream.begin = stream.end = 0;
    stream.is_writing = false;
    return true;
}

std::uint32_t read_bytes(efs_stream& stream, std::uint8_t* to, std::uint32_t count) {
    if (stream.is_writing && !settle(stream)) return 0;
    std::uint32_t done = 0;
    while (done < count) {
        if (stream.begin == stream.end) {
            const int got = efs_read(stream.file, stream.buffer, sizeof stream.buffer);
            if (got <= 0) break;
            stream.begin = 0;
            stream.end = got;
        }
        const std::uint32_t taken = std::min(count - done, stream.end - stream.begin);
        std::memcpy(to + done, stream.buffer + stream.begin, taken);
        stream.begin += taken;
        done += taken;
    }
    return done;
}

// All or nothing: what finds no room can be written again, and a power cut leaves no half of it.
bool write_bytes(efs_stream& stream, const std::uint8_t* from, std::uint32_t count) {
    if (!stream.is_writing && !settle(stream)) return false;
    // Tells now, not at the close, that the stream cannot be written.
    if (efs_write(stream.file, nullptr, 0) < 0) return false;
    if (count > sizeof stream.buffer - stream.end && !settle(stream)) return false;
    if (count > sizeof stream.buffer) return efs_write(stream.file, from, count) >= 0;
    std::memcpy(stream.buffer + stream.end, from, count);
    stream.end += count;
    stream.is_writing = true;
    return true;
}

// The bytes of all items, or 0 with an error.
std::uint32_t byte_count(const void* buffer, std::uint32_t size, std::uint32_t count) {
    const std::uint64_t bytes = std::uint64_t{size} * count;
    if (bytes == 0) return 0;
    if (buffer != nullptr && bytes <= std::numeric_limits<std::int32_t>::max()) return bytes;
    efs_fail(fs_error::kBadArgument);
    return 0;
}

}  // namespace

efs_stream* efs_stdio_open(const char* path, const char* mode) {
    static constexpr struct {
        std::string_view text;
        std::uint32_t flags;
    } kModes[] = {
        {"r", kEfsRead},
        {"r+", kEfsReadWrite},
        {"w", kEfsWrite | kEfsCreate | kEfsTruncate},
        {"w+", kEfsReadWrite | kEfsCreate | kEfsTruncate},
        {"a", kEfsWrite | kEfsCreate | kEfsAppend},
        {"a+", kEfsReadWrite | kEfsCreate | kEfsAppend},
    };
    char text[4] = {};
    for (std::size_t i = 0, used = 0; mode != nullptr && mode[i] != '\0' && used < 3; ++i) {
        if (mode[i] != 'b') text[used++] = mode[i];
    }
    const auto found = std::find_if(std::begin(kModes), std::end(kModes),
                                    [&](const auto& row) { return row.text == text; });
    const auto free = std::find_if(std::begin(g_streams), std::end(g_streams),
                                   [](const efs_stream& one) { return one.file == 0; });
    if (found == std::end(kModes) || free == std::end(g_streams)) {
        efs_fail(found == std::end(kModes) ? fs_error::kBadArgument : fs_error::kTooManyOpen);
        return nullptr;
    }

    const int file = efs_open(path, found->flags, 0666);
    if (file < 0) return nullptr;
    free->file = file;
    free->is_writing = false;
    free->begin = free->end = 0;
    if ((found->flags & kEfsAppend) != 0) efs_lseek(file, 0, 2);
    return free;
}

int efs_stdio_free() { return std::ranges::count(g_streams, 0, &efs_stream::file); }

int efs_stdio_close(efs_stream* stream) {
    if (!is_open(stream)) return -1;
    const bool written = settle(*stream);
    efs_close(stream->file);
    stream->file = 0;
    return written ? 0 : -1;
}

std::uint32_t efs_stdio_read(void* buffer, std::uint32_t size, std::uint32_t count,
                             efs_stream* stream) {
    const std::uint32_t bytes = byte_count(buffer, size, count);
    if (bytes == 0 || !is_open(stream)) return 0;
    return read_bytes(*stream, static_cast<std::uint8_t*>(buffer), bytes) / size;
}

std::uint32_t efs_stdio_write(const void* data, std::uint32_t size, std::uint32_t count,
                              efs_stream* stream) {
    const std::uint32_t bytes = byte_count(data, size, count);
    if (bytes == 0 || !is_open(stream)) return 0;
    return write_bytes(*stream, static_cast<const std::uint8_t*>(data), bytes) ? count : 0;
}

int efs_stdio_seek(efs_stream* stream, std::int32_t offset, int whence) {
    if (!is_open(stream) || !settle(*stream)) return -1;
    return efs_lseek(stream->file, offset, whence) < 0 ? -1 : 0;
}

int efs_stdio_tell(efs_stream* stream) {
    if (!is_open(stream)) return -1;
    const int position = efs_lseek(stream->file, 0, 1);
    if (position < 0) return -1;
    const std::int32_t buffered = stream->end - stream->begin;
    return stream->is_writing ? position + buffered : position - buffered;
}

int efs_stdio_flush(efs_stream* stream) {
    if (stream != nullptr) return is_open(stream) && settle(*stream) ? 0 : -1;
    int result = 0;
    for (efs_stream& one : g_streams) {
        if (one.file != 0 && one.is_writing && !settle(one)) result = -1;
    }
    return result;
}

int efs_stdio_fileno(efs_stream* stream) { return is_open(stream) ? stream->file : -1; }
