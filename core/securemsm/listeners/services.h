// Between the sources of the listeners.
#pragma once

#include <cstdint>
#include <span>

#include "platform/bytes/bytes.h"

namespace listeners {

inline constexpr int kFailed = -1;
inline constexpr std::uint32_t kPathSize = 256;

// Each gets the request behind its command id, and the response with that id written. What they
// write, zeros included, is the response.
bool serve_file_command(std::uint32_t command, ByteReader& in, ByteWriter& out);  // false: the last
bool serve_gp_command(std::uint32_t command, ByteReader& in, ByteWriter& out);

// The text in a field of that size; null when it has no end there.
const char* take_text(ByteReader& in, std::uint32_t size = kPathSize);

// ---- The secure world's numbers and those of the file service

std::uint32_t dxi_flags(std::uint32_t flags);
std::uint32_t dxi_permissions(std::uint32_t mode);
std::int32_t posix_error(int result);

// Until all is moved, nothing moves or it fails; the file service's result.
int read_all(std::int32_t file, std::span<std::uint8_t> buffer, std::uint32_t* done);
int write_all(std::int32_t file, std::span<const std::uint8_t> data, std::uint32_t* done);

// ---- Trees; the file service's result

int mkdir_h(const char* path);  // with all that is missing above it
int rmdir_h(const char* path);  // with all that is in it
bool is_directory(const char* path);

struct Ownership {
    int user, group;  // -1: as it is
    int mode;
};
// Of everything that lies exactly `depth` levels below the path.
int change_ownership(const char* path, std::uint32_t depth, const Ownership& wanted);

}  // namespace listeners
