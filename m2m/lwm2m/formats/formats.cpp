#include "m2m/lwm2m/formats/formats.h"

#include <cstring>

#include "m2m/lwm2m/base/text.h"
#include "m2m/lwm2m/base/trace.h"
#include "m2m/lwm2m/formats/codecs.h"

TRACE_SOURCE("lwm2m_serdes", TC_LWM2M);

using namespace lwm2m;

namespace {

constexpr struct {
    ContentFormat format;
    const Codec* codec;
} kFormats[] = {
    {kTlv, &kTlvCodec},
    {kOldTlv, &kTlvCodec},
    {kPlainText, &kPlainTextCodec},
    {kOldPlainText, &kPlainTextCodec},
    {kOctetStream, &kOpaqueCodec},
    {kOldOpaque, &kOpaqueCodec},
};

template <typename Value>
std::optional<Value> exactly(const Lwm2mPathNode& node) {
    if (node.length != sizeof(Value)) return {};
    Value value;
    std::memcpy(&value, node.value, sizeof value);
    return value;
}

// `missing` is a format for the content format's number.
int serialise(int format, Serialiser Codec::*level, const char* missing, const Lwm2mPathNode* node,
              int object, int instance, int resource, std::uint8_t* buffer, std::size_t size) {
    const Codec* codec = serdes_lookup(format);
    if (codec == nullptr || codec->*level == nullptr) {
        AGENT_TRACE(ERROR, missing, format);
        return kNoSerialiser;
    }
    return (codec->*level)(node, object, instance, resource, buffer, size);
}

int deserialise(int format, Deserialiser Codec::*level, Lwm2mPathNode** out,
                const DefinitionRegistry* registry, int object, int instance, int resource,
                const std::uint8_t* payload, std::size_t length) {
    if (out == nullptr) return kFailed;
    *out = nullptr;
    const Codec* codec = serdes_lookup(format);
    if (codec == nullptr || codec->*level == nullptr) {
        AGENT_TRACE(ERROR, "Deserialiser not found for type %d\n", format);
        return kFailed;
    }
    return (codec->*level)(out, registry, object, instance, resource, payload, length);
}

}  // namespace

std::optional<std::int64_t> lwm2m::integer_of(const Lwm2mPathNode& node) {
    std::int64_t value;
    if (brant_lwm2m_utils_widen(&value, node.value, node.length) != 0) return {};
    return value;
}

std::optional<double> lwm2m::float_of(const Lwm2mPathNode& node) {
    if (const auto single = exactly<float>(node)) return *single;
    return exactly<double>(node);
}

std::optional<ObjectLink> lwm2m::link_of(const Lwm2mPathNode& node) {
    return exactly<ObjectLink>(node);
}

bool lwm2m::add_instance(Lwm2mPathNode& resource, int id, const void* value, std::size_t length) {
    NodePtr node = make_node(kResourceInstanceNode, id);
    return Lwm2mPathNode_SetValue(node.get(), value, length) == 0 &&
           Lwm2mPathNode_AttachChild(&resource, node.release()) == 0;
}

const Codec* serdes_lookup(int format) {
    for (const auto& row : kFormats) {
        if (row.format == format) return row.codec;
    }
    return nullptr;
}

int serdes_serialise_object(int format, const Lwm2mPathNode* node, int object, std::uint8_t* buffer,
                            std::size_t size) {
    return serialise(format, &Codec::serialise_object, "Object Serialiser not found for type %d\n",
                     node, object, -1, -1, buffer, size);
}

int serdes_serialise_instance(int format, const Lwm2mPathNode* node, int object, int instance,
                              std::uint8_t* buffer, std::size_t size) {
    return serialise(format, &Codec::serialise_instance,
                     "ObjectInstance Serialiser not found for type %d\n", node, object, instance,
                     -1, buffer, size);
}

int serdes_serialise_resource(int format, const Lwm2mPathNode* node, int object, int instance,
                              int resource, std::uint8_t* buffer, std::size_t size) {
    return serialise(format, &Codec::serialise_resource,
                     "Resource Serialiser not found for type %d\n", node, object, instance,
                     resource, buffer, size);
}

int serdes_deserialise_object(int format, Lwm2mPathNode** out, const DefinitionRegistry* registry,
                              int object, const std::uint8_t* payload, std::size_t length) {
    return deserialise(format, &Codec::deserialise_object, out, registry, object, -1, -1, payload,
                       length);
}

int serdes_deserialise_instance(int format, Lwm2mPathNode** out, const DefinitionRegistry* registry,
                                int object, int instance, const std::uint8_t* payload,
                                std::size_t length) {
    return deserialise(format, &Codec::deserialise_instance, out, registry, object, instance, -1,
                       payload, length);
}

int serdes_get_deserialiser(int format, Lwm2mPathNode** out, const DefinitionRegistry* registry,
                            int object, int instance, int resource, const std::uint8_t* payload,
                            std::size_t length) {
    return deserialise(format, &Codec::deserialise_resource, out, registry, object, instance,
                       resource, payload, length);
}
