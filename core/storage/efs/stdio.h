// Buffered streams over files: at most 32 at a time. What is written reaches the file when the
// buffer is full, at a flush or seek, at the close, and when the system goes down in order.
#pragma once

#include <cstdint>

struct efs_stream;

// Modes r, w and a, each with + for both ways; "b" is accepted.
efs_stream* efs_stdio_open(const char* path, const char* mode);
int efs_stdio_free();                      // how many more there can be
inline constexpr int kEfsKeptStreams = 4;  // customer modules leave as many to the firmware
int efs_stdio_close(efs_stream* stream);
// Whole items read or written: all that a call writes, or nothing, so that it can be written again.
std::uint32_t efs_stdio_read(void* buffer, std::uint32_t size, std::uint32_t count,
                             efs_stream* stream);
std::uint32_t efs_stdio_write(const void* data, std::uint32_t size, std::uint32_t count,
                              efs_stream* stream);
int efs_stdio_seek(efs_stream* stream, std::int32_t offset, int whence);
int efs_stdio_tell(efs_stream* stream);
int efs_stdio_flush(efs_stream* stream);  // null: all of them
int efs_stdio_fileno(efs_stream* stream);
