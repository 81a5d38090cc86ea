// The diagnostic tool's way to the files: subsystem 62. Requests and answers start behind the
// 4-byte header of a subsystem command; numbers are 32 bits, little-endian, paths end with a zero
// or with the request. An answer is an error number, 0 for none, and then the data:
//
//     code  request                    data
//     0     flags, mode, path          descriptor
//     1     descriptor
//     2     descriptor, offset, count  bytes, at most 1024
//     3     descriptor, offset, bytes  count
//     4     path                       (removes the file)
//     5     path                       (makes the directory)
//     6     path                       (removes the directory)
//     7     path                       status record, 44 bytes
//     8     path                       directory handle
//     9     directory handle           kind (1 file, 2 directory, 0 end), name
//     10    directory handle
#pragma once

#include <cstdint>
#include <span>

inline constexpr std::uint16_t kFsDiagSubsystem = 62;
inline constexpr std::size_t kFsDiagLongestAnswer = 4 + 1024;

using fs_diag_request = std::span<const std::uint8_t>;
// Writes the answer and returns its length. `answer` has room for the longest one.
using fs_diag_handler = std::size_t (*)(fs_diag_request request, std::span<std::uint8_t> answer);

struct fs_diag_row {
    std::uint16_t code;
    fs_diag_handler handler;  // null: the code belongs to the subsystem, and is a bad command
};

// All codes of the subsystem, in the order of their registration.
extern const fs_diag_row kFsDiagRows[51];

void fs_diag_close_all();  // files and directories of a tool that has gone

// While it is locked every handler refuses.
void fs_diag_set_lock(bool (*is_locked)());

// Start-up row: brings the commands to the diagnostic service. That starts in group 1, after the
// files.
void efs_rcinit_group_3_func();
