#include "m2m/lwm2m/core/links.h"

#include <algorithm>
#include <utility>
#include <vector>

#include "m2m/lwm2m/core/context.h"
#include "m2m/lwm2m/core/observe.h"
#include "m2m/lwm2m/core/scan.h"
#include "m2m/lwm2m/core/security.h"
#include "m2m/lwm2m/core/servers.h"

using namespace lwm2m;

namespace {

// The bootstrap server knows the account with this instance as instance 0.
constexpr int kHiddenBootstrapInstance = 4321;

bool has_valid_ids(const Path& path) {
    return path.object >= 0 && std::max({path.object, path.instance, path.resource}) < kNoId;
}

bool is_fresh(const std::string* out) { return out != nullptr && out->empty(); }

void join(std::string* list, std::string_view link) {
    if (!list->empty()) *list += ',';
    *list += link;
}

std::string link_of(const Path& path) {
    return text_of("</%s>", Lwm2m_PathToText(path.object, path.instance, path.resource));
}

std::string parameter_of(const AttributeCharacteristics& attribute, double value) {
    if (attribute.type == kInteger)
        return text_of(";%s=%d", attribute.key, static_cast<int>(value));
    std::string text = text_of(";%s=%f", attribute.key, value);
    text.erase(text.find_last_not_of('0') + 1);
    if (text.ends_with('.')) text.pop_back();
    return text;
}

// The link with which each list of a discovery begins.
int first_link(const Lwm2mCoreContext* context, int short_server_id, const Path& path, bool inherit,
               std::string* out) {
    if (path.object == kSecurityObject) return kUnauthorized;
    if (!has_valid_ids(path)) return kInternalError;
    return Lwm2mCore_GetCoreLinkWithAttributes(context, short_server_id, path, inherit, out);
}

int short_server_id_of(const Lwm2mCoreContext* context, int object, int instance) {
    if (object == kServerObject) return Lwm2mServer_GetShortServerId(context, instance);
    if (object != kSecurityObject || Lwm2mSecurity_IsBootstrapAccount(context, instance)) return -1;
    return Lwm2mSecurity_GetShortServerId(context, instance);
}

void join_register_links(const Lwm2mCoreContext* context, int object, std::string* list) {
    int id = Lwm2mCore_NextInstanceId(context, object, -1);
    if (id < 0) join(list, link_of({object}));
    for (; id >= 0; id = Lwm2mCore_NextInstanceId(context, object, id)) {
        if (object == kSecurityObject && id == kHiddenBootstrapInstance) {
            join(list, link_of({object, 0}));
            continue;
        }
        join(list, link_of({object, id}));
        const int server = short_server_id_of(context, object, id);
        if (is_server_id(server)) *list += text_of(";ssid=%d", server);
    }
}

}  // namespace

int Lwm2mCore_GetCoreLinkWithAttributes(const Lwm2mCoreContext* context, int short_server_id,
                                        const Path& path, bool inherit, std::string* out) {
    if (context == nullptr || !has_valid_ids(path) || short_server_id < 0 || !is_fresh(out)) {
        return kBadRequest;
    }
    if (!Lwm2mCore_InstanceExists(context, path.object)) return kNotFound;

    std::string link = link_of(path);
    if (path.depth() == 3) {
        const ResourceDefinition* definition =
            definition_lookup_resource(context->definitions, path.object, path.resource);
        if (definition == nullptr) return kNotFound;
        if (definition->is_multiple()) {
            link += text_of(";dim=%d", Lwm2mCore_GetNumResourceInstances(
                                           context, path.object, path.instance, path.resource));
        }
    }
    const AttributeValues values =
        Lwm2mAttributes_Collect(context->attributes, short_server_id, path, inherit);
    for (int id = kMinPeriod; id < kCancel; ++id) {
        if (values.is_set[id])
            link += parameter_of(*Lwm2mAttributes_FindById(id), values.value[id]);
    }
    *out = std::move(link);
    return kOk;
}

int Lwm2mCore_GetResourceLinks(const Lwm2mCoreContext* context, int short_server_id,
                               const Path& path, std::string* out) {
    return first_link(context, short_server_id, path, true, out);
}

int Lwm2mCore_GetInstanceLinks(const Lwm2mCoreContext* context, int short_server_id,
                               const Path& path, std::string* out) {
    int result = first_link(context, short_server_id, path, false, out);
    if (result != kOk) return result;
    for (Path below = path; (below.resource = Lwm2mCore_NextResourceId(
                                 context, path.object, path.instance, below.resource)) >= 0;) {
        std::string link;
        result = Lwm2mCore_GetCoreLinkWithAttributes(context, short_server_id, below, false, &link);
        if (result != kOk) {
            out->clear();
            break;
        }
        join(out, link);
    }
    return result;
}

int Lwm2mCore_GetObjectListLinks(const Lwm2mCoreContext* context, int short_server_id,
                                 const Path& path, std::string* out) {
    const int result = first_link(context, short_server_id, path, false, out);
    if (result != kOk) return result;
    for (int id = -1; (id = Lwm2mCore_NextInstanceId(context, path.object, id)) >= 0;) {
        join(out, link_of({path.object, id}));
    }
    return kOk;
}

int Lwm2mCore_GetRegisterLinks(const Lwm2mCoreContext* context, int object, const char* prefix,
                               std::string* out) {
    if (context == nullptr || !is_fresh(out)) return kBadRequest;
    if (!Lwm2mCore_InstanceExists(context, object)) return kNotFound;
    if (prefix != nullptr) *out = prefix;
    join_register_links(context, object, out);
    return kOk;
}

int Lwm2mCore_GetAllRegisterLinks(const Lwm2mCoreContext* context, const char* prefix,
                                  std::string* out) {
    if (context == nullptr || !is_fresh(out)) return kBadRequest;
    if (prefix != nullptr) *out = prefix;
    for (int object = -1; (object = Lwm2mCore_NextObjectId(context, object)) >= 0;) {
        join_register_links(context, object, out);
    }
    return kOk;
}

// One object's part of a registration.
static std::string Lwm2mCore_FormatLink(const Lwm2mCoreContext* context, const char* prefix,
                                        int object, bool with_instances) {
    std::string list;
    int id = with_instances ? Lwm2mCore_NextInstanceId(context, object, -1) : -1;
    if (id < 0) return text_of("<%s%d>", prefix, object);
    for (; id >= 0; id = Lwm2mCore_NextInstanceId(context, object, id)) {
        join(&list, text_of("<%s%d/%d>", prefix, object, id));
    }
    return list;
}

namespace {

struct Part {
    int object;
    std::string links, name;  // with its instances, and without
    std::size_t savings() const { return links.size() - name.size(); }
};

// A server has to know each object, and can ask for its instances. Those of the access records come
// with every other instance, and tell least; of the other objects the longest lists end early.
void shorten(std::vector<Part>& parts, std::size_t most) {
    std::size_t length = 0;
    for (const Part& part : parts) length += part.links.size() + 1;  // with a comma or the end
    const auto rank = [](const Part& part) {
        const std::size_t savings = part.savings();
        return std::pair(savings != 0 && part.object == kAccessControlObject, savings);
    };
    while (length > most) {
        const auto longest = std::ranges::max_element(parts, {}, rank);
        if (longest == parts.end() || longest->savings() == 0) return;
        const std::size_t before = longest->links.size(), excess = length - most;
        const std::size_t comma =
            excess < before ? longest->links.rfind(',', before - excess) : std::string::npos;
        if (longest->object == kAccessControlObject || comma == std::string::npos) {
            longest->links = longest->name;
        } else {
            longest->links.resize(comma);
        }
        length -= before - longest->links.size();
    }
}

}  // namespace

int Lwm2mCore_GetObjectLinks(const Lwm2mCoreContext* context, const char* prefix, char* buffer,
                             std::size_t size, bool with_objects) {
    if (buffer == nullptr || size == 0) return 0;
    if (prefix == nullptr) prefix = "/";
    std::vector<Part> parts;
    for (int object = -1;
         with_objects && (object = Lwm2mCore_NextObjectId(context, object)) >= 0;) {
        if (object == kSecurityObject) continue;
        parts.push_back({object, Lwm2mCore_FormatLink(context, prefix, object, true),
                         Lwm2mCore_FormatLink(context, prefix, object, false)});
    }
    shorten(parts, size);
    std::string list;
    for (const Part& part : parts) join(&list, part.links);
    if (list.size() >= size) {
        const std::size_t comma = list.rfind(',', size - 1);
        list.resize(comma == list.npos ? 0 : comma);
    }
    return copy_text(list, buffer, size);
}
