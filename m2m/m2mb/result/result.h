// What most calls of the module API answer. Where a header speaks of 1, 0 and -1, these are meant.
#pragma once

namespace m2mb {

inline constexpr int kDone = 1;
inline constexpr int kFailed = 0;
inline constexpr int kInvalid = -1;  // an argument that can never be right

constexpr int done_if(bool success) { return success ? kDone : kFailed; }

// Devices ("/dev/...") answer in another way: a handle, a count or `kDeviceOk`, else
// `kDeviceError`.
inline constexpr int kDeviceOk = 0;
inline constexpr int kDeviceError = -1;

}  // namespace m2mb
