#include "dataservices/iot_app/lwm2m/service/copier.h"

#include "core/kernel/dxi/module_access.h"

IOTAPP_LOG_SOURCE("dxi_lwm2m");

namespace lwm2m_service {
namespace {

constexpr int kDeepest = 4;  // object, instance, resource, resource instance
// Of the heap, for one request. It also ends the walk along a ring.
constexpr std::uint32_t kMostFromModule = 64 * 1024;

}  // namespace

Copier Copier::from_calling_module() { return {{dxi_calling_module(), std::nullopt}, {}, 0}; }

Copier Copier::for_application(const lwm2m_app_ctx& application) {
    return {{}, memory_of(application), application.handle};
}

Copier::~Copier() {
    while (made_ != nullptr) {
        to_.release(made_->block);
        lwm2m_free(std::exchange(made_, made_->next));
    }
}

int Copier::hand_over() {
    while (result_ == 0 && made_ != nullptr) lwm2m_free(std::exchange(made_, made_->next));
    return result_;
}

std::uint8_t* Copier::bytes(const std::uint8_t* from, std::uint32_t length) {
    return length != 0 ? static_cast<std::uint8_t*>(block(from, length)) : nullptr;
}

lwm2m_value* Copier::values(const lwm2m_value* from, std::uint32_t count, bool is_discover) {
    return from != nullptr ? array(from, count, 1, is_discover) : nullptr;
}

lwm2m_data* Copier::objects(const lwm2m_data* from) {
    return list<lwm2m_data>(from, kToTheEnd,
                            [this](const lwm2m_data& in, lwm2m_data& to) { fill_object(in, to); });
}

lwm2m_write_attributes* Copier::attributes(const lwm2m_write_attributes* from) {
    return list<lwm2m_write_attributes>(from, kToTheEnd, [](const auto& in, auto& to) { to = in; });
}

std::nullptr_t Copier::fail(int result) {
    if (result_ == 0) result_ = result;
    return nullptr;
}

void* Copier::allocate(std::uint32_t size, const void* content) {
    if (result_ != 0) return nullptr;
    if (from_.is_pool() && size > kMostFromModule - size_) return fail(LWM2M_BAD_PARAMETER);
    size_ += size;
    if (!to_.is_there()) {
        return fail(REFUSE(LWM2M_BAD_PARAMETER,
                           "User space pool pointer is invalid for handle[0x%x]", handle_));
    }
    auto* const made = static_cast<Made*>(lwm2m_malloc(sizeof(Made)));
    void* const copy = made != nullptr ? to_.allocate(size, content) : nullptr;
    if (copy != nullptr) return (*made = {std::exchange(made_, made), copy}).block;
    lwm2m_free(made);
    if (to_.is_pool()) {
        SERVICE_LOG(ERROR, "User space memory allocation failure for handle[0x%x]", handle_);
    } else {
        SERVICE_LOG(ERROR, "Memory allocation failure for handle[0x%x]", handle_);
    }
    return fail(LWM2M_NO_MEMORY);
}

void* Copier::block(const void* from, std::uint32_t size) {
    if (!from_.is_pool()) return from != nullptr ? allocate(size, from) : fail(LWM2M_BAD_PARAMETER);
    // The check comes last: the module may give its memory up while the heap is asked.
    void* const copy = allocate(size, nullptr);
    if (copy == nullptr || !from_.holds(from, size)) return fail(LWM2M_BAD_PARAMETER);
    return std::memcpy(copy, from, size);
}

void Copier::write(void* to, const void* content, std::uint32_t size) {
    if (!to_.is_pool()) {
        std::memcpy(to, content, size);
    } else if (!to_.write(to, content, size)) {
        fail(LWM2M_BAD_PARAMETER);
    }
}

// Replaces what the record points to by copies.
void Copier::deepen(lwm2m_value& value, int depth, bool is_discover) {
    auto& [length, content] = value.value.buffer;
    auto& [count, children] = value.value.children;
    if (value.has_buffer()) content = bytes(content, length);
    const bool is_dimension =
        is_discover && value.type == LWM2M_TYPE_MULTIPLE_RESOURCE && children == nullptr;
    if (value.is_container() && !is_dimension)
        children = array(children, count, depth + 1, is_discover);
}

lwm2m_value* Copier::array(const lwm2m_value* from, std::uint32_t count, int depth,
                           bool is_discover) {
    if (count == 0) return nullptr;
    if (depth > kDeepest || count > UINT16_MAX) return fail(LWM2M_BAD_PARAMETER);
    auto* const copy = static_cast<lwm2m_value*>(allocate(count * sizeof *from, nullptr));
    for (std::uint32_t index = 0; index < count; ++index) {
        std::optional<lwm2m_value> value = read(from + index);
        if (!value) return nullptr;
        deepen(*value, depth, is_discover);
        write(copy + index, &*value, sizeof *value);
    }
    return copy;
}

lwm2m_resource_info* Copier::resources(const lwm2m_resource_info* from, std::uint32_t count) {
    return list<lwm2m_resource_info>(from, count, [this](const auto& in, lwm2m_resource_info& to) {
        lwm2m_value value = lwm2m_client::as_value(in);
        deepen(value, kDeepest - 1, false);
        to = lwm2m_client::as_resource(value);
    });
}

}  // namespace lwm2m_service
