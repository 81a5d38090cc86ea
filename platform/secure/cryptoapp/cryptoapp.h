// The trusted application that computes for the module API's cryptography and secure storage. Its
// records are described in platform/secure/icrypto.
//
//   entry.cpp     what the loader sees, and the service
//   commands.cpp  the table of commands, and the log of those that failed
//   contexts.h    what a context of each kind holds; digests, ciphers, rsa and ecc work on them
//   blobs.cpp     keys on their way out and back, sealed with a key of the device
//   storage.cpp   the tagged command: records and crypto buffers
#pragma once

#include "platform/secure/objects/objects.h"

extern "C" std::int32_t CElfFile_invoke(void* context, std::uint32_t op, trix_arg* args,
                                        trix_counts counts);
