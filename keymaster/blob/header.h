// The first 319 bytes of a blob: its format, the key's id and its characteristics.
#pragma once

#include "keymaster/context/context.h"
#include "platform/bytes/bytes.h"

namespace km {

// The magic "DKMK", a zero, and the major and minor version.
using Format = std::array<std::uint32_t, 4>;
inline constexpr Format kFormat = {0x4B4D4B44, 0, 2, 3};

void write_header(ByteWriter& out, const KeyContext& context);
// False when a list is longer than its room.
[[nodiscard]] bool read_header(ByteReader& in, Format& format, KeyContext& context);

}  // namespace km
