// Between the sources of the library.
#pragma once

#include <cstddef>

#include "platform/secure/tabase/host.h"

namespace tabase {

const tabase_host& host();

// The random generator in the form that mbed TLS takes; the context means nothing.
int draw(void* context, unsigned char* out, std::size_t length);

void forget_secret();

}  // namespace tabase
