/*
 * Translates the secure world's flags, permissions and errors to and from the file service's
 * numbers, and moves whole buffers through calls that may do only part of the work. Flags and
 * errors go through small tables, permissions through a loop over bits. Reads and writes share one
 * loop and differ only in the call handed to it.
 */
#include "core/securemsm/listeners/services.h"

#include <algorithm>

#include "core/storage/dxi_fs/dxi_fs.h"

namespace listeners {
namespace {

constexpr struct {
    std::uint32_t posix, dxi;
} kFlags[] = {{0x1, kDxiWrite},      {0x2, kDxiReadWrite},  {0x40, kDxiCreate},
              {0x80, kDxiExclusive}, {0x200, kDxiTruncate}, {0x400, kDxiAppend}};

constexpr struct {
    int result, error;
} kErrors[] = {
    {0, 0},          {-2, 5},       {-3, 6},         {-6, 16},        {-7, 2},
    {-9, 1110},      {-12, 17},     {-150001, 1},    {-150002, 9},    {-150003, 13},
    {-150004, 18},   {-150005, 19}, {-150006, 20},   {-150007, 21},   {-150008, 24},
    {-150009, 26},   {-150010, 28}, {-150011, 29},   {-150012, 1036}, {-150013, 1039},
    {-150014, 1040}, {-150015, 4},  {-150016, 1116}, {-150017, 1122}, {-150018, 0x8000},
};

// An empty span makes no call and gives 0. So does a call that moves nothing without failing: of
// 100 bytes, 60 and then 0 moved gives 0 with *done at 60, so compare *done with the size.
template <typename Byte, typename Move>
int move_all(Move move, std::int32_t file, std::span<Byte> bytes, std::uint32_t* done) {
    for (*done = 0; *done < bytes.size();) {
        std::uint32_t moved = 0;
        const int result = move(file, &bytes[*done], bytes.size() - *done, &moved);
        if (result != 0 || moved == 0) return result;
        *done += moved;
    }
    return 0;
}

}  // namespace

const char* take_text(ByteReader& in, std::uint32_t size) {
    const auto field = in.bytes(size);
    // The search ends with the field, so text that fills it without a zero gives null instead of
    // running on.
    const bool ends = std::ranges::find(field, 0) != field.end();
    return ends ? reinterpret_cast<const char*>(field.data()) : nullptr;
}

std::uint32_t dxi_flags(std::uint32_t flags) {
    std::uint32_t translated = 0;
    // Bits without a row are dropped: 0x41 becomes kDxiWrite | kDxiCreate.
    for (const auto& flag : kFlags) translated |= (flags & flag.posix) != 0 ? flag.dxi : 0;
    return translated;
}

// The same nine bits, the other way round.
std::uint32_t dxi_permissions(std::uint32_t mode) {
    std::uint32_t permissions = 0;
    // Owner read, the highest of the nine, becomes bit 0: 0640 has bits 0, 1 and 3 set and gives
    // 0x0b.
    for (int bit = 0; bit < 9; ++bit) permissions |= (mode & 0400 >> bit) != 0 ? 1u << bit : 0;
    return permissions;
}

std::int32_t posix_error(int result) {
    for (const auto& row : kErrors) {
        if (row.result == result) return row.error;
    }
    // Success has its own row, so only an unlisted result ends here.
    return kFailed;
}

int read_all(std::int32_t file, std::span<std::uint8_t> buffer, std::uint32_t* done) {
    return move_all(dxi_FS_Read, file, buffer, done);
}

int write_all(std::int32_t file, std::span<const std::uint8_t> data, std::uint32_t* done) {
    return move_all(dxi_FS_Write, file, data, done);
}

}  // namespace listeners
