// Each level has a function of its own, which calls only the one below: a payload cannot nest
// deeper than the model does.
#include <bit>

#include "m2m/lwm2m/base/trace.h"
#include "m2m/lwm2m/formats/tlv.h"
#include "platform/bytes/bytes.h"

TRACE_SOURCE("lwm2m_tlv", TC_LWM2M);

namespace lwm2m::tlv {
namespace {

struct Element {
    Holds holds;
    int id;
    int header_length;
    Bytes value;
};

struct Target {
    const ObjectDefinition* definition;  // null: the object has none
    int object, instance;
};

bool refuse(const char* why) {
    AGENT_TRACE(ERROR, "%s", why);
    return false;
}

bool refuse_as_malformed(const Element& element) {
    AGENT_TRACE(
        ERROR, "Malformed TLV, unexpected type 0x%X, ident 0x%X resource length %d header len %d\n",
        element.holds, element.id, element.value.size(), element.header_length);
    return false;
}

// Takes a whole element, or fails.
bool take(ByteReader& in, Element* out) {
    const std::size_t before = in.left();
    const auto head = tlv_kit::Head::read(in);
    if (!in.ok()) {
        refuse("Buffer length is too small\n");
        return refuse("Failed to decode TLV header\n");
    }
    out->holds = head.holds;
    out->id = head.id;
    out->header_length = static_cast<int>(before - in.left());
    out->value = in.bytes(head.length);
    return in.ok() || refuse("Cannot deserialise resource, buffer too short\n");
}

std::optional<std::int64_t> read_integer(Bytes bytes) {
    ByteReader in(bytes);
    if (bytes.size() == 1) return static_cast<std::int8_t>(in.u8());
    if (bytes.size() == 2) return static_cast<std::int16_t>(in.be16());
    if (bytes.size() == 4) return static_cast<std::int32_t>(in.be32());
    if (bytes.size() == 8) return static_cast<std::int64_t>(in.be64());
    refuse("Invalid size, should be 1,2,4 or 8 bytes\n");
    return {};
}

bool add_float(Lwm2mPathNode& resource, int id, Bytes bytes) {
    ByteReader in(bytes);
    if (bytes.size() == 4)
        return add_instance<double>(resource, id, std::bit_cast<float>(in.be32()));
    if (bytes.size() == 8) return add_instance(resource, id, std::bit_cast<double>(in.be64()));
    AGENT_TRACE(ERROR, "Invalid size, should be either 4 or 8 bytes: received %d\n", bytes.size());
    return false;
}

bool add_link(Lwm2mPathNode& resource, int id, Bytes bytes) {
    if (bytes.size() != sizeof(ObjectLink)) return refuse("Invalid size, should be 4 bytes\n");
    ByteReader in(bytes);
    return add_instance(resource, id, ObjectLink{in.be16(), in.be16()});
}

bool add_value(Lwm2mPathNode& resource, int id, Bytes bytes, const Target& target) {
    const ResourceType type = resource_definition(&resource)->type;
    AGENT_TRACE(DEBUG, "Deserialize resource %d/%d/%d of type %d", target.object, target.instance,
                resource.id, type);
    switch (type) {
        case kString:
        case kOpaque:
            return add_instance(resource, id, bytes.data(), bytes.size());
        case kFloat:
            return add_float(resource, id, bytes);
        case kObjectLink:
            return add_link(resource, id, bytes);
        case kInteger:
        case kTime:
        case kBoolean:
            if (const auto value = read_integer(bytes)) {
                return type == kBoolean ? add_instance<bool>(resource, id, *value != 0)
                                        : add_instance(resource, id, *value);
            }
            AGENT_TRACE(ERROR, "Failed Integer decoding for resource %d/%d/%d", target.object,
                        target.instance, resource.id);
            return false;
        default:
            AGENT_TRACE(ERROR, "Unknown type: %d\n", type);
            return false;
    }
}

bool add_values(Lwm2mPathNode& resource, const Element& element, const Target& target) {
    constexpr char kNoValue[] = "Failed to deserialise resource instance\n";
    if (element.holds == kResource) {
        return add_value(resource, 0, element.value, target) || refuse(kNoValue);
    }
    if (element.holds != kMultipleResource) return refuse_as_malformed(element);
    for (ByteReader in(element.value); in.left() != 0;) {
        Element inner;
        if (!take(in, &inner)) return false;
        if (inner.holds != kResourceInstance) {
            return refuse("Cannot deserialise resource, malformed tlv\n");
        }
        if (!add_value(resource, inner.id, inner.value, target)) return refuse(kNoValue);
    }
    return true;
}

NodePtr resource_of(const Element& element, int id, const Target& target) {
    const auto* definition = definition_lookup_resource_of_object(target.definition, id);
    if (definition == nullptr) {
        AGENT_TRACE(ERROR, "Failed to determine resource definition Object %d Resource %d\n",
                    target.object, id);
        return nullptr;
    }
    NodePtr node = make_node(kResourceNode, id, definition);
    if (node == nullptr) {
        AGENT_TRACE(ERROR, "Failed to set definition Object %d Resource %d\n", target.object, id);
        return nullptr;
    }
    return add_values(*node, element, target) ? std::move(node) : nullptr;
}

bool attach(Lwm2mPathNode& parent, NodePtr child) {
    return Lwm2mPathNode_AttachChild(&parent, child.release()) == 0;
}

// A resource that the object does not have becomes a node without a definition: who has sent it
// decides what becomes of it.
bool add_resource(Lwm2mPathNode& instance, const Element& element, const Target& target) {
    if (element.holds != kResource && element.holds != kMultipleResource) {
        return refuse_as_malformed(element);
    }
    const bool is_known =
        definition_lookup_resource_of_object(target.definition, element.id) != nullptr;
    return attach(instance, is_known ? resource_of(element, element.id, target)
                                     : make_node(kResourceNode, element.id));
}

bool add_resources(Lwm2mPathNode& instance, Bytes bytes, const Target& target) {
    for (ByteReader in(bytes); in.left() != 0;) {
        Element element;
        if (!take(in, &element) || !add_resource(instance, element, target)) return false;
    }
    return true;
}

// Of an object or an instance: both have the object's definition.
NodePtr upper_node(NodeKind kind, int id, const Target& target) {
    if (target.definition == nullptr) {
        AGENT_TRACE(ERROR, "Failed to determine object definition Object %d\n", target.object);
        return nullptr;
    }
    NodePtr node = make_node(kind, id, target.definition);
    if (node == nullptr) AGENT_TRACE(ERROR, "Failed to set definition Object %d\n", target.object);
    return node;
}

bool step_into(Lwm2mPathNode& instance, const Element& wrapper, const Target& target) {
    if (wrapper.id == target.instance) return add_resources(instance, wrapper.value, target);
    AGENT_TRACE(ERROR,
                "Object instance ID specified in TLV object instance header(%d) does not match ID "
                "specified in path(%d)\n",
                wrapper.id, target.instance);
    return false;
}

NodePtr instance_of(Bytes payload, const Target& target) {
    NodePtr node = upper_node(kInstanceNode, target.instance, target);
    for (ByteReader in(payload); node != nullptr && in.left() != 0;) {
        Element element;
        if (!take(in, &element)) return nullptr;
        const auto add = element.holds == kInstance ? step_into : add_resource;
        if (!add(*node, element, target)) return nullptr;
    }
    return node;
}

bool add_instances(Lwm2mPathNode& object, Bytes payload, Target target) {
    for (ByteReader in(payload); in.left() != 0;) {
        Element element;
        if (!take(in, &element)) return false;
        if (element.holds != kInstance) return refuse_as_malformed(element);
        target.instance = element.id;
        NodePtr instance = upper_node(kInstanceNode, element.id, target);
        if (instance == nullptr || !add_resources(*instance, element.value, target)) return false;
        attach(object, std::move(instance));
    }
    return true;
}

NodePtr object_of(Bytes payload, const Target& target) {
    NodePtr node = upper_node(kObjectNode, target.object, target);
    ByteReader in(payload);
    Element first;
    if (node == nullptr || !take(in, &first)) return nullptr;
    const bool is_read = first.holds == kInstance ? add_instances(*node, payload, target)
                                                  : attach(*node, instance_of(payload, target));
    return is_read ? std::move(node) : nullptr;
}

bool are_given(Lwm2mPathNode** out, const std::uint8_t* payload, std::size_t length) {
    if (out != nullptr) *out = nullptr;
    return (out != nullptr && (payload != nullptr || length == 0)) ||
           refuse("Input or output buffers cannot be NULL\n");
}

int hand_over(NodePtr node, Lwm2mPathNode** out, std::size_t used) {
    *out = node.release();
    return *out != nullptr ? static_cast<int>(used) : kFailed;
}

}  // namespace

int read_object(Lwm2mPathNode** out, const DefinitionRegistry* registry, int object, int, int,
                const std::uint8_t* payload, std::size_t length) {
    if (!are_given(out, payload, length)) return kFailed;
    const Target target{definition_lookup_object(registry, object), object, -1};
    return hand_over(object_of({payload, length}, target), out, length);
}

int read_instance(Lwm2mPathNode** out, const DefinitionRegistry* registry, int object, int instance,
                  int, const std::uint8_t* payload, std::size_t length) {
    if (!are_given(out, payload, length)) return kFailed;
    const Target target{definition_lookup_object(registry, object), object, instance};
    return hand_over(instance_of({payload, length}, target), out, length);
}

// The first element is the resource of the path, whatever id it has.
int read_resource(Lwm2mPathNode** out, const DefinitionRegistry* registry, int object, int instance,
                  int resource, const std::uint8_t* payload, std::size_t length) {
    ByteReader in(payload, length);
    Element element;
    if (!are_given(out, payload, length) || !take(in, &element)) return kFailed;
    const Target target{definition_lookup_object(registry, object), object, instance};
    return hand_over(resource_of(element, resource, target), out, length - in.left());
}

}  // namespace lwm2m::tlv
