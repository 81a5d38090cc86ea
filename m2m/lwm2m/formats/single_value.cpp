// Plain text and opaque: both carry the value of one resource that has a single instance.
#include <algorithm>
#include <cerrno>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "m2m/lwm2m/base/trace.h"
#include "m2m/lwm2m/formats/codecs.h"

TRACE_SOURCE("lwm2m_plaintext", TC_LWM2M);

namespace lwm2m {
namespace {

constexpr std::size_t kNumberLimit = 63;  // characters
constexpr char kNotOpaque[] =
    "ERROR: opaque data format requested, but the requested resource is not of opaque type\n";

int refuse(int result, const char* why) {
    AGENT_TRACE(ERROR, "%s", why);
    return result;
}

int refuse_type(ResourceType type) {
    AGENT_TRACE(ERROR, "ERROR: unknown type: %d\n", type);
    return kFailed;
}

// ---- Writing

// These two answer 0, or why the node cannot be written.
int check_resource(const Lwm2mPathNode* node, const std::uint8_t* buffer) {
    if (Lwm2mPathNode_GetKind(node) != kResourceNode) {
        AGENT_TRACE(ERROR, "ERROR: Resource node type expected. Received %d\n",
                    Lwm2mPathNode_GetKind(node));
        return kWrongNode;
    }
    return resource_definition(node) != nullptr && buffer != nullptr ? 0 : kFailed;
}

int check_single(const Lwm2mPathNode& node, const char* not_single) {
    if (node.definition->is_multiple()) return refuse(kWrongFormat, not_single);
    if (Lwm2mPathNode_GetId(Lwm2mPathNode_FirstChild(&node)) == 0) return 0;
    return refuse(kWrongInstanceId,
                  "ERROR: resource instance ID of single instance resource must be 0\n");
}

template <typename... Values>
int print(std::span<char> out, const char* format, Values... values) {
    const int length = std::snprintf(out.data(), out.size(), format, values...);
    return static_cast<std::size_t>(length) < out.size() ? length : kFailed;
}

int print_value(std::span<char> out, const Lwm2mPathNode& value, ResourceType type) {
    switch (type) {
        case kString:
            if (value.length >= out.size()) return kFailed;
            *std::copy_n(value.value, value.length, out.begin()) = '\0';
            return value.length;
        case kInteger:
        case kTime:
        case kBoolean:
            if (const auto number = integer_of(value)) {
                return print(out, "%lld", type == kBoolean ? *number != 0 : *number);
            }
            return kFailed;
        case kFloat:
            if (const auto number = float_of(value)) return print(out, "%f", *number);
            return refuse(kFailed, "ERROR: invalid length for float\n");
        case kObjectLink:
            if (const auto link = link_of(value)) {
                return print(out, "%d:%d", link->object, link->instance);
            }
            return kFailed;
        case kOpaque:
            return refuse(kWrongFormat, "ERROR: Opaque is not supported for plain text mode\n");
        default:
            return refuse_type(type);
    }
}

int write_text(const Lwm2mPathNode* node, int, int, int, std::uint8_t* buffer, std::size_t size) {
    if (const int wrong = check_resource(node, buffer)) return wrong;
    if (const int wrong =
            check_single(*node, "ERROR: plain text only works on singular resources!!\n")) {
        return wrong;
    }
    return print_value({reinterpret_cast<char*>(buffer), size}, *Lwm2mPathNode_FirstChild(node),
                       resource_definition(node)->type);
}

int write_opaque(const Lwm2mPathNode* node, int, int, int, std::uint8_t* buffer, std::size_t size) {
    if (const int wrong = check_resource(node, buffer)) return wrong;
    if (resource_definition(node)->type != kOpaque) return refuse(kWrongFormat, kNotOpaque);
    if (const int wrong =
            check_single(*node, "ERROR: opaque only works on singular resources!!\n")) {
        return wrong;
    }
    const Lwm2mPathNode& value = *Lwm2mPathNode_FirstChild(node);
    if (value.length > size) {
        return refuse(kFailed, "ERROR: Buffer is not large enough to serialise resource\n");
    }
    std::copy_n(value.value, value.length, buffer);
    return value.length;
}

// ---- Reading. What follows a number is ignored; a text that begins with none is refused.

// "0x" begins a hexadecimal number, but a mere "0" no octal one.
bool scan_integer(Lwm2mPathNode& resource, const char* text) {
    const char* digits = text + std::strspn(text, " \t\n\v\f\r+-");
    const int base = digits[0] == '0' && (digits[1] == 'x' || digits[1] == 'X') ? 16 : 10;
    char* end = nullptr;
    errno = 0;
    const std::int64_t number = std::strtoll(text, &end, base);
    return end != text && errno == 0 && add_instance(resource, 0, number);
}

bool scan_float(Lwm2mPathNode& resource, const char* text) {
    char* end = nullptr;
    const double number = std::strtod(text, &end);
    return end != text && std::isfinite(number) && add_instance(resource, 0, number);
}

bool scan_boolean(Lwm2mPathNode& resource, const char* text, std::size_t length) {
    if (length == 1 && (text[0] == '0' || text[0] == '1')) {
        return add_instance<bool>(resource, 0, text[0] == '1');
    }
    AGENT_TRACE(ERROR, "ERROR: %s is not a valid boolean value\n", text);
    return false;
}

bool scan_link(Lwm2mPathNode& resource, const char* text) {
    long long object, instance;
    return std::sscanf(text, "%10lld:%10lld", &object, &instance) == 2 &&
           std::in_range<std::uint16_t>(object) && std::in_range<std::uint16_t>(instance) &&
           add_instance(resource, 0,
                        ObjectLink{static_cast<std::uint16_t>(object),
                                   static_cast<std::uint16_t>(instance)});
}

// These two answer 0, or why the payload is refused.
int take_text(Lwm2mPathNode& resource, ResourceType type, Bytes payload) {
    char text[kNumberLimit + 1] = "";
    std::copy_n(payload.begin(), std::min(payload.size(), kNumberLimit), text);
    const auto result = [](bool is_taken) { return is_taken ? 0 : kFailed; };
    switch (type) {
        case kString:
            return result(add_instance(resource, 0, payload.data(), payload.size()));
        case kInteger:
        case kTime:
            return result(payload.size() <= kNumberLimit && scan_integer(resource, text));
        case kFloat:
            return result(payload.size() <= kNumberLimit && scan_float(resource, text));
        case kBoolean:
            return result(scan_boolean(resource, text, payload.size()));
        case kObjectLink:
            return result(scan_link(resource, text));
        case kOpaque:
            return refuse(kWrongFormat, "Opaque is not supported for plain text\n");
        default:
            return refuse_type(type);
    }
}

int take_opaque(Lwm2mPathNode& resource, ResourceType type, Bytes payload) {
    if (type != kOpaque) return refuse(kWrongFormat, kNotOpaque);
    return add_instance(resource, 0, payload.data(), payload.size()) ? 0 : kFailed;
}

template <int (*take)(Lwm2mPathNode&, ResourceType, Bytes)>
int read(Lwm2mPathNode** out, const DefinitionRegistry* registry, int object, int, int resource,
         const std::uint8_t* payload, std::size_t length) {
    *out = nullptr;
    if (payload == nullptr) length = 0;
    const ResourceDefinition* definition = definition_lookup_resource(registry, object, resource);
    if (definition == nullptr) {
        AGENT_TRACE(ERROR, "ERROR: Failed to determine resource definition Object %d Resource %d\n",
                    object, resource);
        return kFailed;
    }
    NodePtr node = make_node(kResourceNode, resource, definition);
    if (node == nullptr) {
        AGENT_TRACE(ERROR, "ERROR: Failed to set definition Object %d Resource %d\n", object,
                    resource);
        return kFailed;
    }
    if (const int wrong = take(*node, definition->type, {payload, length})) return wrong;
    *out = node.release();
    return static_cast<int>(length);
}

}  // namespace

const Codec kPlainTextCodec = {nullptr, nullptr, write_text, nullptr, nullptr, read<take_text>};
const Codec kOpaqueCodec = {nullptr, nullptr, write_opaque, nullptr, nullptr, read<take_opaque>};

}  // namespace lwm2m
