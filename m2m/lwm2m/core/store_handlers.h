// The handlers of objects whose values live in the context's store.
#pragma once

#include "m2m/lwm2m/model/definitions.h"

namespace lwm2m {

extern const ObjectHandlers kStoreObjectHandlers;
extern const ResourceHandlers kStoreResourceHandlers;

}  // namespace lwm2m
