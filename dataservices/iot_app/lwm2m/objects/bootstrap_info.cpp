// The factory's first instances: JSON documents, one after the other and one for each instance.
#include "core/memory/heap.h"
#include "core/storage/efs/efs.h"
#include "dataservices/iot_app/lwm2m/objects/objects.h"
#include "dataservices/iot_app/lwm2m/objects/parts.h"
#include "dataservices/iot_app/lwm2m/objects/secrets.h"
#include "dataservices/iot_app/lwm2m/values/json.h"

IOTAPP_LOG_SOURCE("bootstrap_info");

using namespace lwm2m_client;

namespace {

constexpr char kBootstrapFile[] = "/datatx/bootstrap.ini";
constexpr std::string_view kDocumentEnd = "}]}";

struct Target {
    lwm2m_object* object;
    const char* complaint;
};

std::nullptr_t fail(const char* complaint) {
    LWM2M_LOG(ERROR, "%s", complaint);
    return nullptr;
}

heap::Ptr<char> read_file(int* size) {
    constexpr int kFromStart = 0, kFromEnd = 2;
    const File file(kBootstrapFile, kEfsRead);
    if (!file.is_open()) return fail("Failed to open cfg file\n");
    *size = efs_lseek(file.descriptor(), 0, kFromEnd);
    if (*size < 0) return fail("Failed to fetch fb file size\n");
    if (efs_lseek(file.descriptor(), 0, kFromStart) != 0) {
        return fail("Failed to reset fb file pointer\n");
    }
    heap::Ptr<char> text(static_cast<char*>(lwm2m_calloc(*size + 1u, 1)));
    if (text == nullptr) return fail("mem alloc failed\n");
    if (efs_read(file.descriptor(), text.get(), *size) != *size) {
        return fail("Failed to read cfg file\n");
    }
    return text;
}

bool create_instance(const lwm2m_value& object, std::span<const Target> targets) {
    if (object.type != LWM2M_TYPE_OBJECT || object.id == kNoId) return false;
    if (object.value.children.count == 0) return false;
    const lwm2m_value& instance = *object.value.children.array;
    if (instance.type != LWM2M_TYPE_OBJECT_INSTANCE || instance.id == kNoId) return false;

    const auto& [count, resources] = instance.value.children;
    for (const Target& target : targets) {
        if (target.object->id != object.id) continue;
        if (target.object->create(instance.id, count, resources, target.object, true) !=
            coap::kCreated) {
            fail(target.complaint);
            return false;
        }
    }
    return true;
}

bool apply_document(std::string_view document, std::span<const Target> targets) {
    lwm2m_value* objects = nullptr;
    const bool is_text = document.find('\0') == document.npos;
    const int count = is_text ? json_decode(document.data(), document.size(), &objects) : -1;
    if (count <= 0) fail("Failed to parse factorybootstrap config");
    const bool is_applied = count > 0 && create_instance(*objects, targets);
    value_array_free(count, objects);
    return is_applied;
}

}  // namespace

int bootstrap_info_read(lwm2m_object* security, lwm2m_object* servers, lwm2m_object* access,
                        lwm2m_object* profiles) {
    if (!security || !servers || !access || !profiles) return 0;
    const Target targets[] = {
        {security, "failed to create SECURITY obj instance"},
        {servers, "failed to create SERVER obj instance"},
        {access, "failed to create ACL obj instance"},
        {profiles, "failed to create APN CONN obj instance"},
    };
    int size = 0;
    const heap::Ptr<char> file = read_file(&size);
    if (file == nullptr) return 0;

    std::string_view text(file.get(), size);
    for (std::size_t end; (end = text.find(kDocumentEnd)) != text.npos;) {
        const std::string_view document = text.substr(0, end + kDocumentEnd.size());
        if (!apply_document(document, targets)) {
            // The accounts were stored as they were made, and the next start would load them.
            lwm2m_forget_accounts(security, servers, access, profiles);
            return 0;
        }
        text.remove_prefix(document.size());
    }
    return 1;
}

void lwm2m_forget_accounts(lwm2m_object* security, lwm2m_object* servers, lwm2m_object* access,
                           lwm2m_object* profiles) {
    for (lwm2m_object* const object : {security, servers, access, profiles}) object->clean(object);
    for (const char* const file : {file_of(kSecurityObject), file_of(kServerObject),
                                   file_of(kAccessControlObject), file_of(kApnProfileObject)}) {
        efs_unlink(file);
    }
    delete_secrets(kApnSecretPrefix);
}
