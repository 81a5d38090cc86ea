#include "m2m/lwm2m/base/buffer.h"

#include <cstring>
#include <string_view>

#include "m2m/lwm2m/base/result.h"
#include "m2m/lwm2m/base/trace.h"
#include "m2m/m2mb/os/owned.h"

TRACE_SOURCE("lwm2m_utils", TC_LWM2M);

using namespace lwm2m;

std::uint8_t* lwm2m::copy_bytes(const void* data, std::size_t length) {
    if (length >= M2MB_OS_HEAP_SIZE) return nullptr;
    auto* copy = static_cast<std::uint8_t*>(m2mb_os_malloc(length + 1));
    if (copy == nullptr) return nullptr;
    data != nullptr ? std::memcpy(copy, data, length) : std::memset(copy, 0, length);
    copy[length] = 0;
    return copy;
}

int brant_lwm2m_utils_generic_free(Buffer* buffer) {
    if (buffer == nullptr) return kFailed;
    m2mb_os_free(buffer->data);
    *buffer = {};
    return 0;
}

int brant_lwm2m_utils_generic_resize(Buffer* buffer, std::uint32_t size) {
    if (buffer == nullptr || size > kBufferLimit) return kFailed;
    brant_lwm2m_utils_generic_free(buffer);
    if (size == 0) return 0;
    buffer->data = copy_bytes(nullptr, size);
    if (buffer->data == nullptr) return kFailed;
    buffer->length = size;
    return 0;
}

// The new content is made beside the old, which a failure therefore leaves whole.
int brant_lwm2m_utils_set_generic_data(Buffer* buffer, const void* data, std::uint32_t length,
                                       bool append) {
    if (buffer == nullptr || (data == nullptr && length != 0)) return kFailed;
    const std::uint32_t kept = append ? buffer->length : 0;
    Buffer next;
    if (length > kBufferLimit || brant_lwm2m_utils_generic_resize(&next, kept + length) != 0) {
        AGENT_TRACE(ERROR, kept != 0
                               ? "brant_lwm2m_utils_set_generic_data Error Resize Data of Copy"
                               : "brant_lwm2m_utils_set_generic_data Error Resize Data");
        AGENT_TRACE(ERROR, "brant_lwm2m_utils_set_generic_data Size  %d doesn't match %d",
                    buffer->length, kept + length);
        return kFailed;
    }
    if (kept != 0) std::memcpy(next.data, buffer->data, kept);
    if (length != 0) std::memcpy(next.data + kept, data, length);
    brant_lwm2m_utils_generic_free(buffer);
    *buffer = next;
    return 0;
}

int brant_lwm2m_utils_get_line(const Buffer* buffer, int number, Buffer* out) {
    if (buffer == nullptr || out == nullptr || number < 1) return kBadArgument;
    std::string_view rest(reinterpret_cast<const char*>(buffer->data), buffer->length);
    const char line_end = rest.find('\n') != rest.npos ? '\n' : '\r';
    for (; number > 1; --number) {
        const std::size_t end = rest.find(line_end);
        if (end == rest.npos) return kFailed;
        rest.remove_prefix(end + 1);
    }
    if (rest.empty()) return kFailed;
    std::string_view line = rest.substr(0, rest.find(line_end));
    if (line.ends_with('\r')) line.remove_suffix(1);
    return brant_lwm2m_utils_set_generic_data(out, line.data(), line.size(), false);
}
