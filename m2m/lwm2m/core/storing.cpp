// From an instance to its value file.
#include <algorithm>
#include <cstring>

#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/core/core.h"
#include "m2m/lwm2m/core/fields.h"
#include "m2m/lwm2m/core/scan.h"
#include "m2m/lwm2m/core/tree_files.h"

TRACE_SOURCE("lwm2m_core", TC_LWM2M);

using namespace lwm2m;

namespace {

std::string enciphered(Bytes clear) {
    std::uint8_t* out = nullptr;
    std::size_t length = 0;
    if (brant_lwm2m_crypto_encrypt(clear.data(), clear.size(), &out, &length) != 0) {
        AGENT_TRACE(ERROR, "Secret ENCR Error");
        return "";
    }
    const m2mb::Ptr<std::uint8_t[]> owner(out);
    return hex_of({out, length});
}

Bytes until_zero(Bytes value) { return {value.begin(), std::ranges::find(value, 0)}; }

// In digits where the loader would find another value, or another resource, in the text itself.
std::string line_text(Bytes value) {
    std::string text(value.begin(), value.end());
    const bool is_plain = std::ranges::all_of(value, [](std::uint8_t byte) { return byte >= ' '; });
    return is_plain && !text.starts_with(kInHex) ? text : kInHex + hex_of(value);
}

std::string opaque_text(const Lwm2mCoreContext* context, const Path& path, Bytes value) {
    const bool is_account = path.object == kSecurityObject;
    if (is_account && path.resource == security::kSecretKey) {
        const auto* account = find_entry<Account>(
            context->accounts, [&](const Account& one) { return one.instance == path.instance; });
        if (account != nullptr && account->key_name[0] != '\0') {
            return std::string(kKeyInStore) + account->key_name;
        }
    }
    const bool enciphers = is_account && brant_lwm2m_appconfig_get_operator_profile() == kForBrant;
    if (is_account && path.resource == security::kSecretKey) {
        AGENT_TRACE(DEBUG, enciphers ? "..... Opaque PSK Key " : "..... Opaque PSK");
        return enciphers ? enciphered(value) : hex_of(value);
    }
    if (enciphers && path.resource == security::kIdentity) {
        AGENT_TRACE(DEBUG, "..... Opaque PSK Identity");
        std::vector padded(value.begin(), value.end());
        padded.resize((value.size() + kCipherBlock - 1) / kCipherBlock * kCipherBlock);
        return enciphered(padded);
    }
    AGENT_TRACE(DEBUG, "..... Opaque Normal case");
    return line_text(is_account ? until_zero(value) : value);
}

std::string value_text(const Lwm2mCoreContext* context, const Path& path, ResourceType type,
                       Bytes value) {
    std::int64_t number = 0;
    switch (type) {
        case kString:
            return line_text(until_zero(value));
        case kOpaque:
            return opaque_text(context, path, value);
        case kInteger:
        case kTime:
            if (brant_lwm2m_utils_widen(&number, value.data(), value.size()) != 0) return "";
            return text_of("%lld", static_cast<long long>(number));
        case kFloat:
            if (const auto real = float_of(value)) {
                const std::string text = text_of("%.6f", *real);
                return finite_float(text) == real ? text : text_of("%.17g", *real);
            }
            return "";
        case kBoolean:
            return text_of("%d", is_true(value));
        case kObjectLink: {
            ObjectLink link;
            if (value.size() != sizeof link) return "";
            std::memcpy(&link, value.data(), sizeof link);
            return text_of("%d:%d", link.object, link.instance);
        }
        default:
            AGENT_TRACE(WARNING, "..... Type %d not supported!!", type);
            return "";
    }
}

// Empty for a value that is not kept in this file.
std::string line_of(Lwm2mCoreContext* context, const Path& path, int id,
                    const ResourceDefinition& definition) {
    const auto [object, instance, resource] = path;
    // Nothing uses these keys, and a host could read them in the file.
    if (object == kSecurityObject && resource == security::kSmsSecretKeys) return "";
    const ResourcePath custom = resource_path(path, id);
    if (id > kLastInstanceId || brant_lwm2m_is_whitelisted(peek_agent_id(), &custom) == 0)
        return "";
    // The module itself knows where its own links lead.
    if (definition.type == kObjectLink && !Operations_IsWritable(definition.operations)) return "";

    AGENT_TRACE(DEBUG, "Read  /%d/%d/%d-%d using %s handler.", object, instance, resource, id,
                definition.handlers.read != nullptr ? "own" : "default");
    const void* data = nullptr;
    std::size_t length = 0;
    if (Lwm2mCore_Read(context, object, instance, resource, id, &data, &length) < 0) {
        AGENT_TRACE(ERROR, "Read on /%d/%d/%d-%d failed, handler returned %d", object, instance,
                    resource, id, Lwm2m_GetLastError());
    }
    const Bytes value = bytes_of(data, length);
    if (value.empty() || (definition.type == kString && value.front() == 0)) return "";

    const std::string line =
        text_of("%d_%d=", resource, id) + value_text(context, path, definition.type, value);
    AGENT_TRACE(DEBUG, "/%d/%d/%d/%d size (%d) type (%d)", object, instance, resource, id,
                static_cast<int>(length), definition.type);
    if (line.size() <= kLineLimit) return line + "\r\n";
    // A part would be another value.
    AGENT_TRACE(WARNING, "/%d/%d/%d/%d is too long, and is not kept", object, instance, resource,
                id);
    return "";
}

std::string lines_of(Lwm2mCoreContext* context, Path path) {
    const auto [object, instance, none] = path;
    std::string text;
    while ((path.resource = Lwm2mCore_NextResourceId(context, object, instance, path.resource)) >=
           0) {
        const ResourceDefinition* definition =
            definition_lookup_resource(context->definitions, object, path.resource);
        if (definition == nullptr || definition->operations == kExecute || !definition->is_stored) {
            continue;
        }
        for (int id = -1; (id = Lwm2mCore_NextResourceInstanceId(context, object, instance,
                                                                 path.resource, id)) >= 0;) {
            text += line_of(context, path, id, *definition);
        }
    }
    return text;
}

}  // namespace

// The file comes before its line in the list, so that a power cut leaves no line without a file.
bool lwm2m::save_instance(Lwm2mCoreContext* context, const Path& path) {
    const char* directory = context->working_dir;
    if (Lwm2mCore_InstanceExists(context, path.object, path.instance)) {
        return Lwm2mCore_storeObjResourceChange(directory, context, path.object, path.instance) ==
                   0 &&
               list_instance(directory, path) != Listing::kNotWritten;
    }
    drop_instance(directory, path);
    return true;
}

bool lwm2m::write_instance_file(Lwm2mCoreContext* context, const std::string& directory,
                                const Path& instance) {
    if (instance.object == kSecurityObject && !store_key(context, instance.instance)) return false;
    const std::string path = directory + file_name_of(instance);
    AGENT_TRACE(DEBUG, "Server cfg '%s' \n", path.c_str());
    const std::string text = lines_of(context, instance);
    if (replace_file(path.c_str(), text.data(), text.size())) return true;
    AGENT_TRACE(ERROR, "Can't open file: %s \n", path.c_str());
    return false;
}

bool Lwm2mCore_PersistInstance(Lwm2mCoreContext* context, int object, int instance) {
    if (context == nullptr) return true;
    if (context->status != kBootstrapPending) {
        if (!context->writes_to_file || context->awaits_restart) return true;
        if (make_current_tree(context)) return save_instance(context, {object, instance});
        return Lwm2mCore_CheckWorkingDir(context->working_dir) == kNoTree;  // it never has files
    }
    // The module's own objects only go until the finish, and keep their files.
    if (!context->awaits_restart &&
        (object <= kAccessControlObject || Lwm2mCore_InstanceExists(context, object, instance))) {
        begin_bootstrap_tree(context);
    }
    Lwm2mCore_AddBootstrapped(context, object, instance);
    return true;
}

int Lwm2mCore_storeObjResourceChange(const char* directory, Lwm2mCoreContext* context, int object,
                                     int instance) {
    if (directory == nullptr || context == nullptr) {
        AGENT_TRACE(ERROR, "Lwm2mCore_storeObjResourceChange. BAD ARGS. ");
        return kFailed;
    }
    const TreeKind tree = Lwm2mCore_CheckWorkingDir(directory);
    if (tree == kNoTree) {
        AGENT_TRACE(ERROR, "Valid directory structure not found");
        return kFailed;
    }
    if (definition_lookup_object(context->definitions, object) == nullptr) {
        AGENT_TRACE(ERROR, "ERROR #2. Object not defined \n");
        return kFailed;
    }
    return write_instance_file(context, path_in(directory, tree), {object, instance}) ? 0 : kFailed;
}
