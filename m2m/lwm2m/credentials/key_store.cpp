#include "m2m/lwm2m/credentials/key_store.h"

#include <algorithm>

#include "core/storage/efs/efs.h"
#include "dataservices/netservice/ssl/store/store.h"
#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/core/hooks.h"
#include "platform/bytes/bytes.h"
#include "platform/hw/entropy.h"

namespace lwm2m {
namespace {

bool find_path(const std::string& name, ssl::Path& path) {
    return SSL_cert_get_abs_path(name.c_str(), ssl::kPskTable, path, sizeof path, false) ==
           ssl::kOk;
}

// A new name each time: until a file has it, the old key stays with the old file.
std::string store(const std::string& prefix, std::span<const std::uint8_t> key) {
    const std::string name = prefix + std::to_string(ByteReader(hw::random_bytes(4)).le32());
    const bool is_stored =
        SSL_cert_store(name.c_str(), ssl::kPskTable, key.data(), key.size()) == ssl::kOk;
    return is_stored ? name : "";
}

std::string load(const std::string& name) {
    ssl::Path path;
    ssl::Loaded item;
    if (!find_path(name, path) || item.load(ssl::kPskTable, path) != ssl::kOk) return "";
    return {item.bytes().begin(), item.bytes().end()};
}

bool has(const std::string& name) { return !ssl_store_has_lost(name.c_str(), ssl::kPskTable); }

void keep_only(const std::string& prefix, const std::vector<std::string>& names) {
    ssl::Path path;
    if (!find_path(prefix, path)) return;
    path[std::strlen(path) - prefix.size()] = '\0';
    efs_dir* const folder = efs_opendir(path);
    if (folder == nullptr) return;
    while (const efs_dirent* const entry = efs_readdir(folder)) {
        const std::string name = entry->name;
        if (name.starts_with(prefix) && std::ranges::count(names, name) == 0 &&
            find_path(name, path)) {
            ssl_store_delete_efs_file(path);
        }
    }
    efs_closedir(folder);
}

}  // namespace

void register_key_store() { lwm2m::register_keys({store, load, has, keep_only}); }

}  // namespace lwm2m
