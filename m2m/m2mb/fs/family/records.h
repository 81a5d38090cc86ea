// Requests of customer modules. The response's word is the call's result.
#pragma once

#include <array>

#include "m2m/m2mb/rm/records.h"

// What stands at each place is the call's matter, see below. The last two may be cut off.
struct M2MB_FS_REQUEST_T {
    std::uint16_t size;
    std::uint16_t unused;
    std::uint32_t stream;  // or directory, as the module knows it
    std::uint32_t words[5];
};
static_assert(offsetof(M2MB_FS_REQUEST_T, words) == 8);

// Where a call's further arguments stand in `words`, in the order of its declaration in fs.h.
struct M2MB_FS_CALL_T {
    std::uint16_t size;
    std::uint8_t places[3];
};

enum M2MB_FS_SUBFUNCTION : std::uint16_t {
    M2MB_FS_FOPEN,
    M2MB_FS_FREAD,
    M2MB_FS_FWRITE,
    M2MB_FS_FCLOSE,
    M2MB_FS_FSEEK,
    M2MB_FS_FTELL,
    M2MB_FS_FFLUSH,
    M2MB_FS_FILENO,
    M2MB_FS_FGETC,
    M2MB_FS_FGETS,
    M2MB_FS_FPUTC,
    M2MB_FS_FPUTS,
    M2MB_FS_RENAME,
    M2MB_FS_REMOVE,
    M2MB_FS_OPEN,
    M2MB_FS_READ,
    M2MB_FS_WRITE,
    M2MB_FS_CLOSE,
    M2MB_FS_LSEEK,
    M2MB_FS_STAT,
    M2MB_FS_FSTAT,
    M2MB_FS_UNLINK,
    M2MB_FS_TRUNCATE,
    M2MB_FS_MKDIR,
    M2MB_FS_RMDIR,
    M2MB_FS_OPENDIR,
    M2MB_FS_READDIR,  // the response's word is the entry's address, then 0 at the end
    M2MB_FS_CLOSEDIR,
    M2MB_FS_STATVFS,
    M2MB_FS_GET_ERRNO,
    M2MB_FS_SUBFUNCTIONS,
};

inline constexpr std::array<M2MB_FS_CALL_T, M2MB_FS_SUBFUNCTIONS> M2MB_FS_CALLS = {{
    {24, {1, 3}},                                                           // path, mode
    {24, {1, 2, 3}},                                                        // buffer, size, count
    {24, {1, 2, 3}}, {8, {}},      {16, {0, 1}},                            // offset, origin
    {8, {}},         {8, {}},      {8, {}},         {8, {}}, {16, {1, 0}},  // buffer, size
    {12, {0}},                                                              // character
    {16, {1}},                                                              // text
    {24, {1, 3}},                                                           // from, to
    {16, {1}},                                                              // path
    {22, {1, 2, 3}},                                                        // path, flags, mode
    {20, {0, 2, 1}},                                 // descriptor, buffer, size
    {20, {0, 2, 1}}, {12, {0}},    {20, {0, 1, 2}},  // descriptor, offset, origin
    {28, {1, 4}},                                    // path, out
    {28, {2, 4}},                                    // descriptor, out
    {16, {1}},       {20, {1, 2}},                   // path, length
    {18, {1, 2}},                                    // path, mode
    {16, {1}},       {16, {1}},    {8, {}},         {8, {}}, {24, {1, 3}},  // path, out
    {8, {}},
}};
