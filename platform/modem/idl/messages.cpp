#include <cstring>

#include "platform/modem/idl/coding.h"

namespace pcx_idl {

const Message* Service::find(std::uint32_t kind, std::uint32_t message) const {
    for (const Message& candidate : messages) {
        if (candidate.id == message && candidate.kind == kind) return &candidate;
    }
    return nullptr;
}

namespace {

// Of the values without tag and length.
std::uint32_t most_bytes(std::span<const Field> fields) {
    std::uint32_t most = 0;
    for (const Field& field : fields) {
        constexpr std::uint32_t kTagAndLength = 3;
        constexpr std::uint32_t kCount = 2;
        if (field.presence != Presence::kInGroup) most += kTagAndLength;
        const std::uint32_t one = field.value == Value::kGroup  ? most_bytes(field.group)
                                  : field.value == Value::kText ? field.size - 1 + kCount
                                                                : field.size;
        most += kCount + field.most * one;
    }
    return most;
}

// Null also when the structure's size is not the described one.
const Message* find(pcx_service_object service, std::uint32_t kind, std::uint32_t message,
                    const void* structure, std::uint32_t size) {
    if (service == nullptr) return nullptr;
    const Message* found = service->find(kind, message);
    if (found == nullptr || found->size != size) return nullptr;
    return size != 0 && structure == nullptr ? nullptr : found;
}

}  // namespace
}  // namespace pcx_idl

std::int32_t pcx_idl_get_message_c_struct_len(pcx_service_object service, std::uint32_t kind,
                                              std::uint32_t message, std::uint32_t* size) {
    if (service == nullptr || size == nullptr) return kPcxBadArgument;
    const pcx_idl::Message* found = service->find(kind, message);
    if (found == nullptr) return kPcxBadArgument;
    *size = found->size;
    return kPcxOk;
}

std::int32_t pcx_idl_message_encode(pcx_service_object service, std::uint32_t kind,
                                    std::uint32_t message, const void* structure,
                                    std::uint32_t structure_size, void* buffer,
                                    std::uint32_t buffer_size, std::uint32_t* length) {
    const auto* found = pcx_idl::find(service, kind, message, structure, structure_size);
    if (found == nullptr || length == nullptr) return kPcxBadArgument;
    if (buffer == nullptr && buffer_size != 0) return kPcxBadArgument;
    ByteWriter out(buffer, buffer_size);
    if (!pcx_idl::encode(found->fields, structure, out)) return kPcxNotCoded;
    *length = static_cast<std::uint32_t>(out.size());
    return kPcxOk;
}

std::int32_t pcx_idl_message_decode(pcx_service_object service, std::uint32_t kind,
                                    std::uint32_t message, const void* buffer, std::uint32_t length,
                                    void* structure, std::uint32_t structure_size) {
    const auto* found = pcx_idl::find(service, kind, message, structure, structure_size);
    if (found == nullptr || (buffer == nullptr && length != 0)) return kPcxBadArgument;
    if (structure_size != 0) std::memset(structure, 0, structure_size);
    ByteReader in(buffer, length);
    return pcx_idl::decode(found->fields, in, structure) ? kPcxOk : kPcxNotCoded;
}

std::uint32_t pcx_idl_message_most(pcx_service_object service, std::uint32_t kind,
                                   std::uint32_t message) {
    const pcx_idl::Message* found = service->find(kind, message);
    return found == nullptr ? 0 : pcx_idl::most_bytes(found->fields);
}

std::uint32_t pcx_idl_service_id(pcx_service_object service) { return service->id; }
