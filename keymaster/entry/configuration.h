#pragma once

#include "platform/secure/tabase/tabase.h"

namespace km {

// All of the start record but its two objects.
tabase_start_record describe_application();

}  // namespace km
