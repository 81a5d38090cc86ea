// keyrix, the trusted application that keeps keys. A key leaves it only as a blob that nobody else
// can open.
//
// The loader reads configuration.cpp and calls the one entry, which starts the application
// (entry.cpp). A caller opens the service (service.cpp); that checks an invocation's arguments and
// hands them to a handler of `requests`. The handler opens the `blob`, asks `authorisation`, and
// lets `aes`, `hmac`, `rsa` or `ec` work on the key's `context`. Open operations wait in `handles`.
// All cryptography is the secure world's library, called through `services`.
//
// The secure world delivers one invocation at a time, so nothing here is locked. Nothing here may
// have a dynamic initialiser or a static destructor: they would run when the image is mapped.
#pragma once

#include <cstdint>

#include "keymaster/services/services.h"
#include "platform/secure/objects/objects.h"

// Operation 0 takes the start object and the memory space, and gives the started application.
KM_EXPORT std::int32_t CElfFile_invoke(void* context, std::uint32_t op, trix_arg* args,
                                       trix_counts counts);

// Puts a `void (*)()` into the table that runs at the start, or backwards at the shutdown.
#define KM_CONSTRUCTOR [[gnu::used, gnu::section("km_constructors")]]
#define KM_DESTRUCTOR [[gnu::used, gnu::section("km_destructors")]]
