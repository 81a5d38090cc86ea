#include "m2m/lwm2m/core/trees.h"

#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/core/application.h"
#include "m2m/lwm2m/core/context.h"
#include "m2m/lwm2m/core/custom.h"
#include "m2m/lwm2m/core/fields.h"
#include "m2m/lwm2m/formats/formats.h"

TRACE_SOURCE("lwm2m_tree_builder", TC_LWM2M);

using namespace lwm2m;

namespace {

constexpr int kErrorCodeResource = 11;  // of the Device object
constexpr int kConnectivityObject = 4, kAddressesResource = 4;

class Builder {
  public:
    Builder(Lwm2mCoreContext* context, Requester origin, Access access)
        : context_(context), origin_(origin), access_(access) {}

    int object_node(NodePtr* out, int object) const {
        const ObjectDefinition* definition =
            definition_lookup_object(context_->definitions, object);
        if (definition == nullptr) {
            AGENT_TRACE(ERROR, "ERROR: Failed to set definition Object %d\n", object);
            return kInternalError;
        }
        NodePtr node = make_node(kObjectNode, object, definition);
        if (node == nullptr) return kInternalError;
        for (int id = -1; (id = Lwm2mCore_NextInstanceId(context_, object, id)) >= 0;) {
            NodePtr child;
            const int result = instance_node(&child, object, id);
            if (result != kOk) {
                AGENT_TRACE(ERROR, "ERROR: Failed to create object instance node: /%d/%d\n", object,
                            id);
                return result;
            }
            Lwm2mPathNode_AttachChild(node.get(), child.release());
        }
        return hand_over(std::move(node), out);
    }

    int instance_node(NodePtr* out, int object, int instance) const {
        NodePtr node = make_node(kInstanceNode, instance);
        if (node == nullptr) return kInternalError;
        for (int id = -1; (id = Lwm2mCore_NextResourceId(context_, object, instance, id)) >= 0;) {
            const ResourceDefinition* definition = definition_of(object, id);
            if (definition == nullptr) return kNotFound;
            if (!belongs_into_instance(definition->operations)) continue;
            NodePtr child;
            const int result = resource_node(&child, {object, instance, id});
            // A value that its object does not have now must not hide all the others.
            if (result == kNotFound && Lwm2m_GetLastError() == kNotFound) continue;
            if (result != kOk) {
                AGENT_TRACE(ERROR, "ERROR: Failed to create resource node: /%d/%d/%d\n", object,
                            instance, id);
                return result;
            }
            Lwm2mPathNode_AttachChild(node.get(), child.release());
        }
        return hand_over(std::move(node), out);
    }

    int resource_node(NodePtr* out, const Path& path) const {
        const ResourceDefinition* definition = definition_of(path.object, path.resource);
        if (definition == nullptr || !Operations_AreAllowed(definition->operations, needed())) {
            return kNotFound;
        }
        if (origin_ == kManagementServer && (definition->operations & kRead) == 0) {
            AGENT_TRACE(ERROR, "ERROR: Request origin is server and resource operation is %d\n",
                        definition->operations);
            return kNotAllowed;
        }
        const auto [object, instance, resource] = path;
        if (!Lwm2mCore_InstanceExists(context_, object, instance, resource)) return kNotFound;
        NodePtr node = make_node(kResourceNode, resource, definition);
        if (node == nullptr) return kInternalError;

        for (int id = -1; (id = next_value(path, *definition, id)) >= 0;) {
            const int result = add_value(node.get(), path, *definition, id);
            if (result == kOk) continue;
            AGENT_TRACE(ERROR, "ERROR: Failed to create resource instance node: /%d/%d/%d/%d\n",
                        object, instance, resource, id);
            return result;
        }
        *out = std::move(node);
        return kOk;
    }

  private:
    static int hand_over(NodePtr node, NodePtr* out) {
        if (!Lwm2mPathNode_HasChildren(node.get())) return kNotFound;
        *out = std::move(node);
        return kOk;
    }

    const ResourceDefinition* definition_of(int object, int resource) const {
        const auto* definition =
            definition_lookup_resource(context_->definitions, object, resource);
        if (definition == nullptr) {
            AGENT_TRACE(ERROR,
                        "ERROR: Failed to determine resource definition Object %d Resource %d\n",
                        object, resource);
        }
        return definition;
    }

    // The first three modes are the bits that they need.
    Operations needed() const {
        return access_ == Access::kAny ? kNoOperations : static_cast<Operations>(access_);
    }

    bool belongs_into_instance(Operations operations) const {
        if ((operations & kExecute) != 0) return false;
        return access_ == Access::kAny ? operations != kWrite
                                       : Operations_AreAllowed(operations, needed());
    }

    int next_value(const Path& path, const ResourceDefinition& definition, int previous) const {
        if (!definition.is_multiple()) return previous < 0 ? 0 : -1;
        return Lwm2mCore_NextResourceInstanceId(context_, path.object, path.instance, path.resource,
                                                previous);
    }

    int add_value(Lwm2mPathNode* parent, const Path& path, const ResourceDefinition& definition,
                  int id) const {
        const auto [object, instance, resource] = path;
        const bool is_never_told = object == kDeviceObject && resource == kErrorCodeResource;
        const bool may_be_empty = object == kConnectivityObject && resource == kAddressesResource;
        const void* value = nullptr;
        std::size_t length = 0;
        const int read = id > 0 && is_never_told ? 0
                                                 : Lwm2mCore_Read(context_, object, instance,
                                                                  resource, id, &value, &length);
        if (id > 0 && (is_never_told || may_be_empty) && read <= 0) {
            AGENT_TRACE(DEBUG, "Skip resource instance node: /%d/%d/%d-%d. Empty value.", object,
                        instance, resource, id);
            return kOk;
        }
        if (read < 0) {
            AGENT_TRACE(ERROR,
                        "ERROR: Failed to retrieve resource instance from object store "
                        "%d/%d/%d-%d\n",
                        object, instance, resource, id);
            return Lwm2m_GetLastError() == kNotFound ? kNotFound : kUnavailable;
        }
        NodePtr node = make_node(kResourceInstanceNode, id);
        if (node == nullptr || set_value(node.get(), definition, bytes_of(value, length)) != 0) {
            AGENT_TRACE(ERROR, "ERROR: Failed to set value for resource instance node\n");
            return kBadRequest;
        }
        Lwm2mPathNode_AttachChild(parent, node.release());
        return kOk;
    }

    // No format has an empty number, and in a node a Boolean is one byte.
    static int set_value(Lwm2mPathNode* node, const ResourceDefinition& definition, Bytes bytes) {
        if (definition.type == kBoolean) {
            const bool truth = is_true(bytes);
            return Lwm2mPathNode_SetValue(node, &truth, sizeof truth);
        }
        const void* value = bytes.data();
        std::size_t length = bytes.size();
        if (length == 0) definition_get_default_value(&definition, &value, &length);
        return Lwm2mPathNode_SetValue(node, length != 0 ? value : "", length);
    }

    Lwm2mCoreContext* context_;
    Requester origin_;
    Access access_;
};

int serialise(const Lwm2mPathNode* tree, int format, const Path& path,
              std::span<std::uint8_t> out) {
    switch (path.depth()) {
        case 1:
            return serdes_serialise_object(format, tree, path.object, out.data(), out.size());
        case 2:
            return serdes_serialise_instance(format, tree, path.object, path.instance, out.data(),
                                             out.size());
        case 3:
            return serdes_serialise_resource(format, tree, path.object, path.instance,
                                             path.resource, out.data(), out.size());
    }
    AGENT_TRACE(ERROR, "Invalid OIR, length %d\n", path.depth());
    return kFailed;
}

int deserialise(Lwm2mPathNode** out, int format, const DefinitionRegistry* definitions,
                const Path& path, Bytes payload) {
    const auto [object, instance, resource] = path;
    switch (path.depth()) {
        case 1:
            AGENT_TRACE(DEBUG, "Deserialise object %d:\n", object);
            return serdes_deserialise_object(format, out, definitions, object, payload.data(),
                                             payload.size());
        case 2:
            AGENT_TRACE(DEBUG, "Deserialise object instance %d/%d:\n", object, instance);
            return serdes_deserialise_instance(format, out, definitions, object, instance,
                                               payload.data(), payload.size());
        case 3:
            AGENT_TRACE(DEBUG, "Deserialise resource %d/%d/%d:\n", object, instance, resource);
            return serdes_get_deserialiser(format, out, definitions, object, instance, resource,
                                           payload.data(), payload.size());
    }
    return kFailed;
}

}  // namespace

int tree_builder_build_path(NodePtr* out, Lwm2mCoreContext* context, Requester origin,
                            const Path& path, Access access) {
    if (out == nullptr || context == nullptr) {
        AGENT_TRACE(ERROR, "dest is NULL\n");
        return kBadRequest;
    }
    out->reset();
    const Builder builder(context, origin, access);
    switch (path.depth()) {
        case 1:
            return builder.object_node(out, path.object);
        case 2:
            return builder.instance_node(out, path.object, path.instance);
        case 3:
            return builder.resource_node(out, path);
    }
    AGENT_TRACE(ERROR, "Invalid OIR, length %d\n", path.depth());
    return kBadRequest;
}

int SerialiseOIR(const Lwm2mCoreContext* context, const Lwm2mPathNode* tree, int accepted,
                 const Path& path, int* format, std::span<std::uint8_t> buffer) {
    constexpr int kRetries = 2;
    const int usual = Lwm2mCore_GetDefaultContentType(context);
    AGENT_TRACE(DEBUG, "SerialiseOIR: Accept type is %d\n", accepted);
    *format = accepted;
    if (serdes_lookup(accepted) == nullptr) {
        AGENT_TRACE(LOG,
                    "Requested content type %d not supported. Attempt to serialize for %d "
                    "content-type. \n",
                    accepted, usual);
        *format = usual;
    }
    int length = serialise(tree, *format, path, buffer);
    for (int retry = 0; retry < kRetries; ++retry) {
        if (length != kWrongFormat && length != kNoSerialiser) break;
        *format =
            retry == 0 && *format != usual ? usual : Lwm2mCore_GetFallbackContentType(context);
        AGENT_TRACE(LOG, "Attempt to serialize for %d content-type.\n", *format);
        length = serialise(tree, *format, path, buffer);
    }
    return length;
}

int Lwm2mCore_Deserialise(NodePtr* out, int format, const Lwm2mCoreContext* context,
                          const Path& path, std::span<const std::uint8_t> payload) {
    out->reset();
    if (serdes_lookup(format) == nullptr) {
        AGENT_TRACE(ERROR, "Content type %d not supported. \n", format);
        return kWrongFormat;
    }
    Lwm2mPathNode* tree = nullptr;
    const int used = deserialise(&tree, format, context->definitions, path, payload);
    out->reset(tree);
    return used;
}

int Lwm2mCore_SetDefaultContentType(Lwm2mCoreContext* context, int format) {
    if (context == nullptr || context->application == nullptr) return kFailed;
    if (serdes_lookup(format) == nullptr) {
        AGENT_TRACE(ERROR, "Invalid default content type\n");
        format = context->application->fallback_format;
    } else {
        AGENT_TRACE(DEBUG, "Set default content type to %d \n", format);
    }
    context->application->default_format = format;
    return 0;
}

int Lwm2mCore_GetDefaultContentType(const Lwm2mCoreContext* context) {
    if (context == nullptr || context->application == nullptr) return kPlainText;
    return context->application->default_format;
}

int Lwm2mCore_GetFallbackContentType(const Lwm2mCoreContext* context) {
    if (context == nullptr || context->application == nullptr) return kTlv;
    return context->application->fallback_format;
}
