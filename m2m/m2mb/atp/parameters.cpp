#include "m2m/m2mb/atp/parameters.h"

#include <cstring>
#include <new>

#include "m2m/m2mb/os/owned.h"

namespace {

std::uint8_t* copy(const void* value, std::uint32_t size) {
    void* block = m2mb_os_malloc(size);
    if (block != nullptr) std::memcpy(block, value, size);
    return static_cast<std::uint8_t*>(block);
}

}  // namespace

M2MB_OS_MTX_T* parameters_mutex;
AtpParameter* parameters;

bool parameter_name_fits(const char* name) {
    if (name == nullptr) return false;
    const std::size_t length = ::strnlen(name, kLongestParameterName + 1);
    return length >= 1 && length <= kLongestParameterName && std::strchr(name, '/') == nullptr;
}

bool parameter_name_is_base(const char* name) {
    return std::strcmp(name, "Eset") == 0 || std::strcmp(name, "nKset") == 0;
}

std::uint16_t parameter_flags(const char* name, std::uint32_t flags) {
    const std::uint32_t base = parameter_name_is_base(name) ? M2MB_ATP_PARAM_BASE : 0;
    return (flags & ~M2MB_ATP_PARAM_BASE) | base;
}

AtpParameter* parameter_find(const char* name) {
    AtpParameter* parameter = parameters;
    while (parameter != nullptr && std::strcmp(parameter->name, name) != 0) {
        parameter = parameter->next;
    }
    return parameter;
}

AtpParameter* parameter_add(const char* name, std::uint32_t flags, const void* default_value,
                            std::uint32_t size) {
    auto added = m2mb::make<AtpParameter>();
    if (added == nullptr) return nullptr;
    added->default_value = copy(default_value, size);
    if (added->default_value == nullptr) return nullptr;
    std::strcpy(added->name, name);
    added->flags = parameter_flags(name, flags);
    added->size = size;
    added->next = parameters;
    return parameters = added.release();
}

void parameter_remove(AtpParameter* parameter) {
    AtpParameter** place = &parameters;
    while (*place != parameter) place = &(*place)->next;
    *place = parameter->next;
    m2mb_os_free(parameter->default_value);
    for (std::uint8_t* value : parameter->current) {
        if (value != nullptr) m2mb_os_free(value);
    }
    m2mb_os_free(parameter);
}

bool parameter_set(AtpParameter& parameter, std::uint32_t instance, const void* value) {
    std::uint8_t*& current = parameter.current[instance];
    if (current == nullptr) {
        current = copy(value, parameter.size);
        return current != nullptr;
    }
    std::memcpy(current, value, parameter.size);
    return true;
}
