// From the objects to a tree of values, and between such a tree and a payload.
#pragma once

#include <cstdint>
#include <span>

#include "m2m/lwm2m/core/endpoints.h"
#include "m2m/lwm2m/core/operations.h"
#include "m2m/lwm2m/model/node.h"

namespace lwm2m {

// Which resources a tree takes. Executable ones are never in an instance's.
enum class Access : std::uint8_t {
    kReadable = 1,
    kWritable = 2,
    kReadableAndWritable = 3,
    kAny = 5,  // all, but an instance leaves out those that are write-only
};

}  // namespace lwm2m

// Answers a `Result`; only with `kOk` there is a tree. A management server never gets a value that
// it may not read.
int tree_builder_build_path(lwm2m::NodePtr* out, Lwm2mCoreContext* context, lwm2m::Requester origin,
                            const lwm2m::Path& path, lwm2m::Access access);

// Answers the length, or what the serialiser failed with. Where the accepted format cannot carry
// the tree, the default format is tried, then the fallback; `*format` is the last of them.
int SerialiseOIR(const Lwm2mCoreContext* context, const Lwm2mPathNode* tree, int accepted,
                 const lwm2m::Path& path, int* format, std::span<std::uint8_t> buffer);
// Answers the bytes used, -2 for a format that is not known, or another negative number.
int Lwm2mCore_Deserialise(lwm2m::NodePtr* out, int format, const Lwm2mCoreContext* context,
                          const lwm2m::Path& path, std::span<const std::uint8_t> payload);

// The formats lie in the application context; without one they are plain text and TLV, and cannot
// be set. For a format that is not known the fallback becomes the default.
int Lwm2mCore_SetDefaultContentType(Lwm2mCoreContext* context, int format);
int Lwm2mCore_GetDefaultContentType(const Lwm2mCoreContext* context);
int Lwm2mCore_GetFallbackContentType(const Lwm2mCoreContext* context);
