// A region of a file that is rebuilt: a control block says how one object, which may be compressed,
// is made of another.
#pragma once

#include "m2m/fota/installer/file_io.h"
#include "m2m/fota/installer/stream.h"

namespace installer {

// Reads the region's part of `body`. Without a `file` that is all.
[[nodiscard]] bool rebuild_region(Stream& body, const Region& region, FileAccess* file,
                                  Bytes buffer);

}  // namespace installer
