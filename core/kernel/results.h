// Results of the Kron layer. 0 is success; calls that hand on the kernel's status say so.
#pragma once

inline constexpr int kKronOk = 0;
inline constexpr int kKronFailure = -1;
inline constexpr int kKronNoMemory = -3;
inline constexpr int kKronBadArgument = -4;
inline constexpr int kKronTimeout = -5;  // also: pipe full, pipe empty
inline constexpr int kKronKernelFailure = -7;
inline constexpr int kKronNoKey = -10;
inline constexpr int kKronKeyNotAllocated = -11;
inline constexpr int kKronJoinRefused = -12;
