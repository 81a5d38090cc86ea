#include "m2m/lwm2m/services/appdata.h"

#include "m2m/lwm2m/base/base.h"

using namespace lwm2m;

namespace {

Buffer g_buffers[kAppDataInstances][2];  // under the common mutex

Buffer* buffer_of(int instance, int direction) {
    const bool exists = instance >= 0 && instance < kAppDataInstances &&
                        (direction == kUplink || direction == kDownlink);
    return exists ? &g_buffers[instance][direction] : nullptr;
}

}  // namespace

int brant_lwm2m_utils_appdata_get(Buffer* out, int instance, int direction) {
    const Buffer* buffer = buffer_of(instance, direction);
    if (out == nullptr || buffer == nullptr) return kFailed;
    const Guard guard(brant_lwm2m_common_mutex());
    if (!guard || buffer->length == 0) return kFailed;
    return brant_lwm2m_utils_set_generic_data(out, buffer->data, buffer->length, false);
}

int brant_lwm2m_utils_appdata_set(int direction, const void* data, std::size_t length,
                                  int instance) {
    Buffer* buffer = buffer_of(instance, direction);
    if (buffer == nullptr || length > kAppDataLimit) return kFailed;
    const Guard guard(brant_lwm2m_common_mutex());
    if (!guard) return kFailed;
    return length == 0 ? brant_lwm2m_utils_generic_free(buffer)
                       : brant_lwm2m_utils_set_generic_data(buffer, data, length, false);
}
