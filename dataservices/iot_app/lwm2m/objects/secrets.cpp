#include "dataservices/iot_app/lwm2m/objects/secrets.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

#include "core/storage/efs/efs.h"
#include "dataservices/iot_app/lwm2m/objects/objects.h"
#include "dataservices/iot_app/lwm2m/objects/parts.h"
#include "dataservices/netservice/ssl/store/store.h"

IOTAPP_LOG_SOURCE("object_secrets");

namespace lwm2m_client {
namespace {

constexpr std::uint8_t kInStore = 1;

struct Name {
    Name(const char* prefix, std::uint16_t instance_id) {
        std::snprintf(text, sizeof text, "%s%u", prefix, instance_id);
    }
    char text[ssl::kLongestName + 1];
};

bool find_path(const char* name, ssl::Path& path) {
    return SSL_cert_get_abs_path(name, ssl::kPskTable, path, sizeof path, false) == ssl::kOk;
}

void copy_text(std::span<const std::uint8_t> from, std::span<char> to) {
    std::copy_n(from.begin(), std::min(from.size(), to.size() - 1), to.begin());
}

}  // namespace

bool store_secret(const char* prefix, std::uint16_t instance_id, const char* secret,
                  std::span<std::uint8_t> field) {
    if (*secret == '\0') {
        std::ranges::fill(field, 0);
        delete_secret(prefix, instance_id);
        return true;
    }
    const Name name(prefix, instance_id);
    if (SSL_cert_store(name.text, ssl::kPskTable, secret, std::strlen(secret)) != ssl::kOk) {
        LWM2M_LOG(ERROR, "failed to store the secret %s", name.text);
        return false;
    }
    ByteWriter out(field);
    out.u8(kInStore);
    put_text(out, name.text, out.left());
    return true;
}

void load_secret(const char* prefix, std::uint16_t instance_id, std::span<const std::uint8_t> field,
                 std::span<char> secret) {
    std::ranges::fill(secret, '\0');
    if (field[0] >= ' ') return copy_text(field, secret);
    if (field[0] != kInStore) return;

    char name[ssl::kLongestName + 1] = "";
    copy_text(field.subspan(1), name);
    // A forged record must not lead to another's secret.
    const bool is_own = std::string_view(name) == Name(prefix, instance_id).text;
    ssl::Path path;
    ssl::Loaded item;
    if (is_own && find_path(name, path) && item.load(ssl::kPskTable, path) == ssl::kOk) {
        copy_text(item.bytes(), secret);
    } else {
        LWM2M_LOG(ERROR, "failed to load the secret %s", name);
    }
}

void delete_secret(const char* prefix, std::uint16_t instance_id) {
    ssl::Path path;
    if (find_path(Name(prefix, instance_id).text, path) && file_exists(path)) {
        ssl_store_delete_efs_file(path);
    }
}

void delete_secrets(const char* prefix) {
    ssl::Path path;
    if (!find_path(prefix, path)) return;
    path[std::strlen(path) - std::strlen(prefix)] = '\0';
    efs_dir* const folder = efs_opendir(path);  // the store's own list ends after ten
    if (folder == nullptr) return;
    while (const efs_dirent* const entry = efs_readdir(folder)) {
        if (std::string_view(entry->name).starts_with(prefix) && find_path(entry->name, path)) {
            ssl_store_delete_efs_file(path);
        }
    }
    efs_closedir(folder);
}

}  // namespace lwm2m_client

void lwm2m_delete_object_secrets() {
    lwm2m_client::delete_secrets(lwm2m_client::kApnSecretPrefix);
    lwm2m_client::delete_secrets(lwm2m_client::kSoftwareSecretPrefix);
}
