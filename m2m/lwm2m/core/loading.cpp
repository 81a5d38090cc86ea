// From the value files to the instances.
#include <set>
#include <utility>

#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/core/core.h"
#include "m2m/lwm2m/core/fields.h"
#include "m2m/lwm2m/core/scan.h"
#include "m2m/lwm2m/core/tree_files.h"
#include "m2m/lwm2m/core/value_file.h"

TRACE_SOURCE("lwm2m_core", TC_LWM2M);

using namespace lwm2m;

namespace {

constexpr std::size_t kMostHexDigits = 254;

template <typename Number>
std::string raw(Number number) {
    return {reinterpret_cast<const char*>(&number), sizeof number};
}

std::string bytes_of_hex(std::string_view digits) {
    std::string bytes;
    for (; digits.size() >= 2; digits.remove_prefix(2)) {
        bytes += static_cast<char>(brant_lwm2m_utils_hex_pair(digits[0], digits[1]));
    }
    return bytes;
}

std::optional<std::string> link_of(std::string_view text) {
    const auto object = take_number(&text);
    if (!object || !take(&text, ":")) return std::nullopt;
    const auto instance = whole_number(text);
    if (!instance || !std::in_range<std::uint16_t>(*object) ||
        !std::in_range<std::uint16_t>(*instance)) {
        return std::nullopt;
    }
    return raw(
        ObjectLink{static_cast<std::uint16_t>(*object), static_cast<std::uint16_t>(*instance)});
}

std::optional<std::string> deciphered(std::string_view digits, const char* if_no_hex) {
    if (digits.empty() || digits.size() % 2 != 0 || digits.size() > kMostHexDigits) {
        AGENT_TRACE(ERROR, "%s", if_no_hex);
        return std::nullopt;
    }
    const std::string bytes = bytes_of_hex(digits);
    std::uint8_t* clear = nullptr;
    std::size_t length = 0;
    if (brant_lwm2m_crypto_decrypt(bytes.data(), bytes.size(), &clear, &length) != 0) {
        AGENT_TRACE(ERROR, "ERROR! decrypt_and_tag");
        return std::nullopt;
    }
    const m2mb::Ptr<std::uint8_t[]> owner(clear);
    return std::string(clear, clear + length);
}

// One value file on its way into one instance.
class Loader {
  public:
    // The plain way joins no lines, deciphers nothing and asks no object's init function.
    Loader(Lwm2mCoreContext* context, const Path& path, bool is_plain)
        : context_(context), object_(path.object), instance_(path.instance), is_plain_(is_plain) {}

    bool load(std::string_view text) {
        if (!make_instance()) return false;
        // What an account's other values are filed under comes first.
        const int first = object_ == kSecurityObject ? security::kShortServerId
                          : object_ == kServerObject ? int{server::kShortServerId}
                                                     : -1;
        if (first >= 0) apply(text, [&](int resource) { return resource == first; });
        const bool is_whole = apply(text, [&](int resource) { return resource != first; });
        // The minimum period stands before the maximum that makes room for it.
        if (object_ == kServerObject && has_refused_some_) {
            const bool keeps = is_last_taken_;
            apply(text, [](int resource) { return resource == server::kDefaultMinPeriod; });
            is_last_taken_ = keeps;
        }
        if (is_whole) shorten_lists(text);
        if (object_ == kSecurityObject) {
            context_->is_bootstrap_server |= Lwm2mSecurity_IsBootstrapAccount(context_, instance_);
        }
        return is_whole && is_last_taken_;
    }

  private:
    bool exists() const { return Lwm2mCore_InstanceExists(context_, object_, instance_); }

    bool make_instance() const {
        if (exists()) return true;
        const InitFn init = object_ > kAccessControlObject && !is_plain_
                                ? brant_lwm2m_get_init_fn(nullptr, object_)
                                : nullptr;
        if (init != nullptr) {
            AGENT_TRACE(DEBUG, "## Creating cb managed object instance: /%d/%d", object_,
                        instance_);
            MGMTData_CallInitFunction(context_->client, init, object_, instance_);
        } else if (Lwm2mCore_GetObjectNumInstances(context_, object_) <
                   definition_lookup_object(context_->definitions, object_)->maximum_instances) {
            AGENT_TRACE(DEBUG, "## Creating object instance: /%d/%d", object_, instance_);
            Lwm2mCore_CreateObjectInstance(context_, object_, instance_);
        }
        if (exists()) return true;
        if (is_plain_) {
            AGENT_TRACE(ERROR, "Error creating objInst %d/%d. Data could be compromised!", object_,
                        instance_);
        } else {
            AGENT_TRACE(ERROR, "Creation of /%d/%d failed ", object_, instance_);
        }
        return false;
    }

    // False: a malformed line has ended the file.
    template <typename Wanted>
    bool apply(std::string_view text, Wanted is_wanted) {
        ValueFile file(text, !is_plain_);
        while (const auto entry = file.next()) {
            if (is_wanted(entry->resource)) apply(*entry);
        }
        return !file.is_malformed();
    }

    // A server may have left fewer numbers than the resource begins with. Of texts the file does
    // not tell, since it has no empty ones.
    void shorten_lists(std::string_view text) const {
        std::set<std::pair<int, int>> listed;
        ValueFile file(text, !is_plain_);
        while (const auto entry = file.next()) {
            listed.emplace(entry->resource, entry->resource_instance);
        }
        for (const auto& [resource, unused] : listed) {
            for (int id = 0; id < numbers_at_first(resource); ++id) {
                if (listed.contains({resource, id})) continue;
                Lwm2mCore_Delete(context_, kInternal, object_, instance_, resource, id, true);
            }
        }
    }

    // Of a list that servers write. 0: it is none, or always as long.
    int numbers_at_first(int resource) const {
        const ResourceDefinition* definition =
            definition_lookup_resource(context_->definitions, object_, resource);
        if (definition == nullptr || object_ <= kAccessControlObject) return 0;
        const ResourceType type = definition->type;
        const bool is_theirs =
            definition->operations == kReadWrite &&
            definition->minimum_instances < definition->maximum_instances &&
            (type == kInteger || type == kFloat || type == kBoolean || type == kTime);
        return is_theirs ? definition->maximum_instances : 0;
    }

    void apply(const ValueFile::Entry& entry) {
        const auto [resource, id, text] = entry;
        const ResourceDefinition* definition =
            definition_lookup_resource(context_->definitions, object_, resource);
        if (definition == nullptr) {
            AGENT_TRACE(WARNING, "Resource %d/%d/%d not existent\n", object_, instance_, resource);
            return;
        }
        if (!definition->is_stored) return;
        if (!Lwm2mCore_InstanceExists(context_, object_, instance_, resource)) {
            AGENT_TRACE(DEBUG, "Creating optional resource\n");
            Lwm2mCore_CreateResource(context_, object_, instance_, resource);
        }
        if (definition->type < kString || definition->type > kObjectLink) {
            AGENT_TRACE(WARNING, "Resource %d/%d/%d is of type %d, not managed. INVALID TYPE",
                        object_, instance_, resource, definition->type);
            return;
        }
        AGENT_TRACE(DEBUG, "Got %d type for /%d/%d/%d\n", definition->type, object_, instance_,
                    resource);
        const std::optional<std::string> value = value_of(*definition, text);
        std::string_view line = text;
        // What the host has set since outranks what the tree began with.
        const bool is_hosts =
            has_custom_file(peek_agent_id(), resource_path({object_, instance_, resource}, id));
        is_last_taken_ =
            value && has_room_for(*definition, id) &&
            (is_hosts || Lwm2mCore_WriteResourceValue(context_, object_, instance_, resource, id,
                                                      value->data(), value->size()) == 0);
        has_refused_some_ |= !is_last_taken_;
        // A key that the store cannot give just now is noted, too, or it would be dropped there.
        if ((is_last_taken_ || !value) && object_ == kSecurityObject &&
            resource == security::kSecretKey) {
            note_key(context_, instance_, take_line(&line));
        }
    }

    bool has_room_for(const ResourceDefinition& definition, int id) const {
        return Lwm2mCore_InstanceExists(context_, object_, instance_, definition.id, id) ||
               Lwm2mCore_GetNumResourceInstances(context_, object_, instance_, definition.id) <
                   definition.maximum_instances;
    }

    std::optional<std::string> value_of(const ResourceDefinition& definition,
                                        std::string_view text) const {
        if (definition.type == kString || definition.type == kOpaque) {
            if (take(&text, kInHex)) return bytes_of_hex(take_line(&text));
            return text_value(definition.id, text);
        }
        std::string_view line = take_line(&text);
        if (definition.type == kObjectLink) return link_of(line);
        if (definition.type == kFloat) {
            const auto number = finite_float(line);
            return number ? std::optional(raw(*number)) : std::nullopt;
        }
        const auto number = whole_number(line);
        if (!number) return std::nullopt;
        if (object_ != kSecurityObject) {
            AGENT_TRACE(DEBUG, "got %sINTEGER: (%lld)\n", *number < 0 ? "negative " : "",
                        static_cast<long long>(*number));
        }
        if (definition.type == kBoolean) return raw(*number != 0);
        // A handler takes a time as a server sends it; only plain memory may be too small for that.
        const bool is_wide = !std::in_range<std::int32_t>(*number) ||
                             (definition.type == kTime && definition.binding.base == nullptr);
        return is_wide ? raw(*number) : raw(static_cast<std::int32_t>(*number));
    }

    std::optional<std::string> text_value(int resource, std::string_view text) const {
        if (object_ != kSecurityObject) {
            AGENT_TRACE(DEBUG, "Got STRING (%.*s), strlen is %d, offset is (%d)\n",
                        static_cast<int>(text.size()), text.data(), static_cast<int>(text.size()),
                        0);
            return std::string(text);
        }
        if (resource == security::kIdentity) return identity_of(text);
        if (resource != security::kSecretKey) return std::string(text);
        const std::optional<std::string> key = key_of(take_line(&text));
        if (!key || !takes_key_as_hex(context_)) return key;
        return hex_of(bytes_of(key->data(), key->size()));
    }

    bool is_diagnostics_account() const {
        return instance_ == kDiagnosticsInstance &&
               brant_lwm2m_appconfig_get_operator_profile() == kForVzw;
    }
    bool is_enciphered() const {
        return !is_plain_ && brant_lwm2m_appconfig_get_operator_profile() == kForBrant;
    }

    std::optional<std::string> identity_of(std::string_view text) const {
        if (is_diagnostics_account()) {
            char identity[kDiagIdentitySize];
            getIdentityForDiagSrvVzw(identity);
            return identity;
        }
        if (!is_enciphered()) return std::string(text);
        auto clear = deciphered(take_line(&text), "Public decrypt hexstr_to_bytes Error");
        if (!clear) return std::nullopt;
        clear->erase(clear->find_last_not_of('\0') + 1);
        if (!clear->empty()) return clear;
        AGENT_TRACE(ERROR, "Public decr dataClear Error");
        return std::nullopt;
    }

    std::optional<std::string> key_of(std::string_view digits) const {
        if (is_diagnostics_account()) {
            char key[kPskSize];
            getPskForDiagSrvVzw(key);
            return bytes_of_hex(key);
        }
        if (digits.starts_with(kKeyInStore)) {
            std::string key = load_key(digits);
            return !key.empty() ? std::optional(std::move(key)) : std::nullopt;
        }
        if (!is_enciphered()) return bytes_of_hex(digits);
        return deciphered(digits, "Secret decr hexstr_to_bytes Error");
    }

    Lwm2mCoreContext* context_;
    int object_, instance_;
    bool is_plain_;
    bool is_last_taken_ = false;
    bool has_refused_some_ = false;
};

bool is_defined(const Lwm2mCoreContext* context, int object) {
    return definition_lookup_object(context->definitions, object) != nullptr;
}

void note_failure(ListHead* failures, const std::string& path) {
    AGENT_TRACE(WARNING, "Info of file %s not loaded.", path.c_str());
    if (failures == nullptr || path.size() >= kPathSize) return;
    ScanEntry* entry = m2mb::make<ScanEntry>().release();
    if (entry == nullptr) return;
    copy_text(path, entry->path, sizeof entry->path);
    ListHead_AddTail(entry, failures);
}

}  // namespace

bool Lwm2mCore_LoadObjectsFromFile(Lwm2mCoreContext* context, const char* path,
                                   int* short_server_id) {
    if (context == nullptr || path == nullptr) return false;
    std::string_view name = path;
    name.remove_prefix(name.rfind('/') + 1);
    take(&name, kCopyPrefix);
    const std::optional<Path> instance = instance_of_file(name);
    if (!instance || !is_defined(context, instance->object)) return false;
    const FileContent file = read_whole_file(path);
    if (!file) {
        AGENT_TRACE(WARNING, "Can't open file: %s \n", path);
        return false;
    }
    const bool is_loaded = Loader(context, *instance, false).load(file.text());
    if (short_server_id != nullptr && instance->object == kSecurityObject) {
        *short_server_id = Lwm2mSecurity_GetShortServerId(context, instance->instance);
    }
    return is_loaded;
}

bool Lwm2mCore_CheckDirectoryStructure(Lwm2mCoreContext* context, const char* directory,
                                       ListHead* failures) {
    const TreeKind tree = Lwm2mCore_UseWorkingDir(context, directory);
    if (tree == kNoTree) {
        AGENT_TRACE(WARNING, "Valid directory structure not find. Old INI file system");
        return false;
    }
    const auto list = read_object_list(directory, tree);
    if (!list) return true;
    bool has_all_accounts = true;
    for (const Path& instance : *list) {
        const std::string name = file_name_of(instance), path = path_in(directory, tree, name);
        AGENT_TRACE(DEBUG, "Resource row read is: %s", name.c_str());
        if (Lwm2mCore_LoadObjectsFromFile(context, path.c_str(), nullptr)) continue;
        note_failure(failures, path);
        has_all_accounts &= instance.object != kSecurityObject;
    }
    if (has_all_accounts) drop_unused_keys(context);
    return true;
}

bool Lwm2mCore_LoadBootstrapObjects(Lwm2mCoreContext* context, const char* directory, int object) {
    if (context == nullptr || directory == nullptr) return false;
    const auto list = read_object_list(directory, kBootstrapTree);
    if (!list) return false;
    for (const Path& instance : *list) {
        if ((object != kAllObjects && instance.object != object) ||
            !is_defined(context, instance.object)) {
            AGENT_TRACE(DEBUG, "## Object /%d/%d discarded", instance.object, instance.instance);
            continue;
        }
        const std::string path = path_in(directory, kBootstrapTree, file_name_of(instance));
        const FileContent file = read_whole_file(path.c_str());
        if (!file) {
            AGENT_TRACE(WARNING, "WARNING: Resource list file %s not present\n", path.c_str());
            continue;
        }
        AGENT_TRACE(DEBUG, "## Object instance: /%d/%d\n", instance.object, instance.instance);
        Loader(context, instance, true).load(file.text());
    }
    return true;
}
