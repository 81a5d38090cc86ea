// A module's ids of secure objects as `trix_object`, so that a service's own calls work on them.
// Such an object has one reference: it cannot be retained, nor be passed as an argument.
#pragma once

#include <cstdint>

#include "platform/secure/objects/objects.h"

namespace module {

trix::Ref open_secure_service(std::uint32_t service);  // null after a failure

}  // namespace module
