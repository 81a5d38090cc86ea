// The file requests of customer modules. Their arguments are those of the calls in dxi_fs.h.
#pragma once

#include <cstdint>

#include "core/kernel/dxi/dxi.h"

enum : std::uint32_t {
    kDxiFsOpenWithMode = dxi::kFileIds.first,
    kDxiFsOpen,
    kDxiFsRead,
    kDxiFsWrite,
    kDxiFsClose,
    kDxiFsSeek,
    kDxiFsStat,
    kDxiFsStatWithHandle,
    kDxiFsStatvfs,
    kDxiFsMkDir,
    kDxiFsRmDir,
    kDxiFsUnlink,
    kDxiFsRename,
    kDxiFsIterOpen,
    kDxiFsIterNext,
    kDxiFsIterClose,
};

// A module reaches only what the registry of protected paths allows, and by descriptor or iterator
// only what it opened itself; that is closed at its end.
extern const kron_dxi_handler dxi_fs_request;
