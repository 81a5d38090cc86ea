// The objects that callers work with: the service, and the operations that it begins.
#pragma once

#include <cstdint>

#include "platform/secure/objects/objects.h"

namespace km {

// Every key of the service belongs to whom `credentials` names.
[[nodiscard]] int make_service(trix_object credentials, trix_object* service);

}  // namespace km

[[nodiscard]] int km_service_open(std::uint32_t uid, trix_object credentials, trix_object* service);
