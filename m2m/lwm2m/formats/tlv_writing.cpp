#include <bit>
#include <cstring>
#include <utility>

#include "m2m/lwm2m/base/trace.h"
#include "m2m/lwm2m/formats/tlv.h"
#include "platform/bytes/bytes.h"

TRACE_SOURCE("lwm2m_tlv", TC_LWM2M);

namespace lwm2m::tlv {
namespace {

struct Path {
    int object, instance, resource;
};

bool refuse(const char* why) {
    AGENT_TRACE(ERROR, "%s", why);
    return false;
}

bool is_kind(const Lwm2mPathNode* node, NodeKind kind, const char* complaint) {
    if (Lwm2mPathNode_GetKind(node) == kind) return true;
    AGENT_TRACE(ERROR, complaint, Lwm2mPathNode_GetKind(node));
    return false;
}

bool put_header(ByteWriter& out, Holds holds, int id, std::size_t length) {
    if (length > tlv_kit::kLongestValue) return refuse("Length exceeds 24 bits\n");
    if (!std::in_range<std::uint16_t>(id)) return false;
    tlv_kit::Head{holds, static_cast<std::uint16_t>(id), length}.write(out);
    return true;
}

// Makes an element of what was written from `start` on, by moving that behind a header.
bool wrap(ByteWriter& out, std::size_t start, Holds holds, int id) {
    std::uint8_t bytes[tlv_kit::kLongestHead];
    ByteWriter header(bytes, sizeof bytes);
    const std::size_t length = out.size() - start;
    if (!put_header(header, holds, id, length)) return refuse("Failed to encode TLV header\n");
    out.fill(0, header.size());
    if (!out.ok()) return refuse("Output buffer is too small to encode data\n");
    std::uint8_t* element = out.written().data() + start;
    std::memmove(element + header.size(), element, length);
    std::memcpy(element, bytes, header.size());
    return true;
}

bool put_integer(ByteWriter& out, const Lwm2mPathNode& node, bool is_boolean) {
    const auto stored = integer_of(node);
    if (!stored) {
        AGENT_TRACE(ERROR, "Invalid length for int: %d", node.length);
        return false;
    }
    const std::int64_t value = is_boolean ? *stored != 0 : *stored;
    if (std::in_range<std::int8_t>(value)) {
        out.u8(value);
    } else if (std::in_range<std::int16_t>(value)) {
        out.be16(value);
    } else if (std::in_range<std::int32_t>(value)) {
        out.be32(value);
    } else {
        out.be64(value);
    }
    return true;
}

bool put_float(ByteWriter& out, const Lwm2mPathNode& node) {
    const auto value = float_of(node);
    if (!value) {
        AGENT_TRACE(ERROR, "Invalid length for float: %d", node.length);
        return false;
    }
    if (const auto single = static_cast<float>(*value); single == *value) {
        out.be32(std::bit_cast<std::uint32_t>(single));
    } else {
        out.be64(std::bit_cast<std::uint64_t>(*value));
    }
    return true;
}

bool put_link(ByteWriter& out, const Lwm2mPathNode& node) {
    const auto link = link_of(node);
    if (!link) return false;
    out.be16(link->object);
    out.be16(link->instance);
    return true;
}

bool put_value(ByteWriter& out, const Lwm2mPathNode& node, ResourceType type, const Path& path) {
    if (!is_kind(&node, kResourceInstanceNode,
                 "Resource Instance node type expected. Received %d\n")) {
        return false;
    }
    if (type == kString || type == kOpaque) {
        out.bytes(node.value, node.length);
        return true;
    }
    if (node.length == 0) {
        AGENT_TRACE(ERROR, "Resource instance value is NULL: /%d/%d/%d/%d\n", path.object,
                    path.instance, path.resource, node.id);
        return false;
    }
    if (type == kInteger || type == kTime || type == kBoolean) {
        return put_integer(out, node, type == kBoolean);
    }
    if (type == kFloat) return put_float(out, node);
    if (type == kObjectLink) return put_link(out, node);
    AGENT_TRACE(ERROR, "Unknown type: %d\n", type);
    return false;
}

bool put_resource(ByteWriter& out, const Lwm2mPathNode* node, Path path) {
    if (!is_kind(node, kResourceNode, "Resource node type expected. Received %d\n")) return false;
    const ResourceDefinition* definition = resource_definition(node);
    if (definition == nullptr) {
        AGENT_TRACE(ERROR, "No resource definition for Object %d Instance %d Resource %d\n",
                    path.object, path.instance, path.resource);
        return false;
    }
    const bool is_multiple = definition->is_multiple();
    const std::size_t start = out.size();
    for (const Lwm2mPathNode& value : children(*node)) {
        const std::size_t value_start = out.size();
        if (!put_value(out, value, definition->type, path) ||
            !wrap(out, value_start, is_multiple ? kResourceInstance : kResource,
                  is_multiple ? value.id : definition->id)) {
            AGENT_TRACE(ERROR,
                        "Failed to serialise resource instance /%d/%d/%d/%d valueLength = %d\n",
                        path.object, path.instance, path.resource, value.id, value.length);
            return false;
        }
    }
    return !is_multiple || wrap(out, start, kMultipleResource, definition->id);
}

bool put_instance(ByteWriter& out, const Lwm2mPathNode* node, Path path) {
    if (!is_kind(node, kInstanceNode, "Object instance node type expected. Received %d\n")) {
        return false;
    }
    for (const Lwm2mPathNode& resource : children(*node)) {
        path.resource = resource.id;
        if (!put_resource(out, &resource, path)) return refuse("Failed to serialise resource\n");
    }
    return true;
}

bool put_object(ByteWriter& out, const Lwm2mPathNode* node, Path path) {
    if (!is_kind(node, kObjectNode, "Object node type expected. Received %d\n")) return false;
    for (const Lwm2mPathNode& instance : children(*node)) {
        const std::size_t start = out.size();
        path.instance = instance.id;
        if (!put_instance(out, &instance, path) || !wrap(out, start, kInstance, instance.id)) {
            return refuse("Failed to serialise object instance\n");
        }
    }
    return true;
}

int write(bool (*put)(ByteWriter&, const Lwm2mPathNode*, Path), const Lwm2mPathNode* node,
          Path path, std::uint8_t* buffer, std::size_t size) {
    if (buffer == nullptr) {
        refuse("Output buffer cannot be NULL\n");
        return kFailed;
    }
    ByteWriter out(buffer, size);
    if (put(out, node, path)) return static_cast<int>(out.size());
    return out.ok() ? kFailed : kTooLong;
}

}  // namespace

int write_object(const Lwm2mPathNode* node, int object, int instance, int resource,
                 std::uint8_t* buffer, std::size_t size) {
    return write(put_object, node, {object, instance, resource}, buffer, size);
}

int write_instance(const Lwm2mPathNode* node, int object, int instance, int resource,
                   std::uint8_t* buffer, std::size_t size) {
    return write(put_instance, node, {object, instance, resource}, buffer, size);
}

int write_resource(const Lwm2mPathNode* node, int object, int instance, int resource,
                   std::uint8_t* buffer, std::size_t size) {
    return write(put_resource, node, {object, instance, resource}, buffer, size);
}

}  // namespace lwm2m::tlv

const lwm2m::Codec lwm2m::kTlvCodec = {tlv::write_object, tlv::write_instance, tlv::write_resource,
                                       tlv::read_object,  tlv::read_instance,  tlv::read_resource};
