// From a Security instance, or from preloaded files, into the TLS layer's store. Some of this runs
// in the thread of a customer module that gives an account, so it does without the store's
// requests, which keep these credentials from modules.
#include <algorithm>
#include <array>
#include <cstdio>
#include <cstring>

#include "core/storage/dxi_fs/dxi_fs.h"
#include "dataservices/iot_app/lwm2m/connections/connections.h"
#include "dataservices/iot_app/lwm2m/objects/objects.h"
#include "dataservices/netservice/ssl/store/store.h"

IOTAPP_LOG_SOURCE("lwm2m_security");

using namespace lwm2m_client;

namespace {

using Data = std::span<const std::uint8_t>;

constexpr char kFolder[] = "/datatx/ssl/";
constexpr std::uint16_t kPskCipher = 0xC0A8;          // TLS_PSK_WITH_AES_128_CCM_8
constexpr std::uint16_t kCertificateCipher = 0xC0AE;  // TLS_ECDHE_ECDSA_WITH_AES_128_CCM_8
constexpr std::uint16_t kLongestFragment = 2048;
// Bits of the mode: who is checked by a CA list, and not by its own certificate.
constexpr std::uint8_t kCaForBootstrap = 1, kCaForManagement = 2;

// An item of the store.
struct Item {
    Item(ssl::StoreType its_type, const char* format, std::uint16_t short_id = 0) : type(its_type) {
        std::snprintf(base, sizeof base, format, short_id);
        std::snprintf(name, sizeof name, "%s.bin", base);
    }
    bool exists() const { return Is_SSL_cert_file_exist(name, type) == 0; }
    bool load(ssl::Loaded& content) const {
        ssl::Path path;
        return SSL_cert_get_abs_path(name, type, path, sizeof path, false) == ssl::kOk &&
               content.load(type, path) == ssl::kOk;
    }
    bool is(const char (&other)[64]) const { return std::strncmp(name, other, sizeof other) == 0; }
    // By the account with that name, which then needs no preloaded files.
    bool is_in_use(const char (&its_name)[64]) const { return is(its_name) && exists(); }
    void name_in(char (&field)[64]) const { std::strcpy(field, name); }

    ssl::StoreType type;
    char base[24], name[28];
};

Item psk_of(std::uint16_t id) { return {ssl::kPskTable, "%hu_psk", id}; }
Item certificate_of(std::uint16_t id) { return {ssl::kCertificate, "%hu_cert", id}; }
Item server_certificate_of(std::uint16_t id) {
    return {ssl::kDeviceIdentity, "%hu_server_cert", id};
}
std::array<Item, 2> ca_lists_of(std::uint16_t id) {
    return {Item(ssl::kCaList, "%hu_ca_list", id), Item(ssl::kCaList, "lwm2m_ca_list")};
}

bool uses_ca_list(const security_instance& instance) {
    return (cfg_info.lwm2m_rootca_support_mode &
            (instance.is_bootstrap ? kCaForBootstrap : kCaForManagement)) != 0;
}

Data data_of(const Bytes& bytes) { return {bytes.data, bytes.length}; }

bool lwm2m_ssl_convert_and_store(const Item& item, Data data, Data key = {}) {
    LWM2M_LOG(HIGH, "lwm2m_ssl_convert_and_store %s", item.name);
    const ssl_certificate_input certificate{data.data(), data.size(), key.data(), key.size(),
                                            nullptr};
    const ssl_ca_input authority{data.data(), data.size()};
    const ssl_ca_list_input authorities{1, {&authority}};
    const ssl_bytes_input bytes{data.size(), data.data()};
    ssl_store_request request{item.type, &bytes};
    if (item.type == ssl::kCertificate) request.input = &certificate;
    if (item.type == ssl::kCaList) request.input = &authorities;

    const int result = data.empty() ? -1 : SSL_cert_convert_and_store(&request, item.name);
    if (result != 0) LWM2M_LOG(ERROR, "lwm2m_ssl_convert_and_store failied ret=%d", result);
    return result == 0;
}

// ---- Preloaded files

struct Path {
    template <class Name>
    Path(const char* format, Name name) {
        std::snprintf(text, sizeof text, format, kFolder, name);
    }
    char text[64];
};

ssl::Secret read_open_file(std::int32_t file, const char* path) {
    dxi_fs_stat status;
    if (dxi_FS_Stat_With_Handle(file, &status) != 0)
        return LWM2M_LOG(ERROR, "Reading EFS file %s failed", path), ssl::Secret();
    ssl::Secret content(status.size);
    if (!content && status.size != 0) return LWM2M_LOG(ERROR, "calloc failed"), ssl::Secret();
    std::uint32_t count = 0;
    if (!content || dxi_FS_Read(file, content.bytes().data(), status.size, &count) != 0 ||
        count != status.size) {
        return LWM2M_LOG(ERROR, "Reading EFS file error"), ssl::Secret();
    }
    return content;
}

ssl::Secret read_file(const char* path) {
    std::int32_t file;
    if (dxi_FS_Open(path, kDxiRead, &file) != 0)
        return LWM2M_LOG(ERROR, "Opening EFS file %s failed", path), ssl::Secret();
    LWM2M_LOG(HIGH, "Opening EFS file %s successfly", path);
    ssl::Secret content = read_open_file(file, path);
    dxi_FS_Close(file);
    return content;
}

// `key_path` counts for a certificate only.
bool import_file(const Item& item, const char* path, const char* key_path) {
    const bool has_key = item.type == ssl::kCertificate;
    LWM2M_LOG(HIGH, "Read Cert/PSK from %s", path);
    if (has_key) LWM2M_LOG(HIGH, "Read Key from %s", key_path);
    const ssl::Secret data = read_file(path);
    const ssl::Secret key = data && has_key ? read_file(key_path) : ssl::Secret();
    if (!data || (has_key && !key) || !lwm2m_ssl_convert_and_store(item, data.bytes(), key.bytes()))
        return false;
    // The key first: what a power cut leaves is not imported again.
    if (has_key) dxi_FS_Unlink(key_path);
    dxi_FS_Unlink(path);
    return true;
}

bool import_preloaded(const Item& item) {
    if (import_file(item, Path("%s%s.der", item.base).text, Path("%s%s_key.der", item.base).text) ||
        import_file(item, Path("%s%s.pem", item.base).text, Path("%s%s_key.pem", item.base).text)) {
        return true;
    }
    if (item.exists())
        return LWM2M_LOG(HIGH, "use existing cert %s (since no Cert in AFS)", item.name), true;
    LWM2M_LOG(ERROR, "Cert %s not found in both AFS and Security", item.name);
    return false;
}

// ---- Storing

// One line of a table, "|identity|:key". What would end the identity or the line early is refused.
bool store_psk_table(const Item& item, Data identity, Data key) {
    const std::string_view name(reinterpret_cast<const char*>(identity.data()), identity.size());
    if (name.empty() || name.find_first_of(std::string_view("|\r\n\0", 4)) != name.npos)
        return false;
    const ssl::Secret table(identity.size() + 2 * key.size() + 4);
    ByteWriter out(table.bytes());
    out.text("|");
    out.text(name);
    out.text("|:");
    for (const std::uint8_t byte : key) {
        for (const int digit : {byte >> 4, byte & 0xF}) out.u8("0123456789abcdef"[digit]);
    }
    out.text("\n");
    return out.ok() && lwm2m_ssl_convert_and_store(item, out.written());
}

// Keys or certificates as a server gives them. It may leave out what stays.
struct Pair {
    explicit Pair(const security_instance& instance)
        : identity(data_of(instance.identity)), key(data_of(instance.secret_key)) {}
    bool is_empty() const { return identity.empty() && key.empty(); }
    bool is_whole() const { return !identity.empty() && !key.empty(); }
    void complete_from(const Item& item) {
        if (is_whole() || !item.load(before)) return;
        ByteReader in(before.bytes());
        Data its_identity, its_key;
        if (item.type == ssl::kPskTable) {  // of one line
            constexpr std::size_t kHeaderBytes = 4;
            in.skip(kHeaderBytes);
            its_identity = in.bytes(in.be16());
            its_key = in.bytes(in.be16());
        } else {
            const std::uint32_t chain_length = in.be32(), key_length = in.be32();
            its_identity = in.bytes(chain_length);
            its_key = in.bytes(key_length);
        }
        if (identity.empty()) identity = its_identity;
        if (key.empty()) key = its_key;
    }

    Data identity, key;
    ssl::Loaded before;
};

bool store_psk(security_instance& instance, std::uint16_t id) {
    const Item item = psk_of(id);
    Pair given(instance);
    bool is_there;
    if (!given.is_empty()) {
        LWM2M_LOG(HIGH, "PSK Client initiated bootstrapping for ServerID: %d", id);
        given.complete_from(item);
        is_there = store_psk_table(item, given.identity, given.key);
    } else {
        LWM2M_LOG(HIGH, "PSK Factory Bootstrapping for ServerID: %d", id);
        is_there = import_file(item, Path("%s%hu_server.psk", id).text, nullptr);
        if (!is_there) LWM2M_LOG(HIGH, "Reading PSK File %s from the sec location", item.name);
        is_there = is_there || item.exists();
    }
    if (!is_there) return LWM2M_LOG(ERROR, "Client PSK(%s.bin) not available", item.base), false;
    LWM2M_LOG(HIGH, "Client PSK(%s.bin) available", item.base);
    item.name_in(instance.credential_name);
    return true;
}

bool store_server_certificate(security_instance& instance, std::uint16_t id) {
    const Item item = server_certificate_of(id);
    const Data given = data_of(instance.server_public_key);
    if (!given.empty()) LWM2M_LOG(HIGH, "Server Certificate Mode client Initiated bootstrapping");
    const bool is_there =
        given.empty() ? item.is_in_use(instance.server_certificate_name) || import_preloaded(item)
                      : lwm2m_ssl_convert_and_store(item, given);
    if (!is_there) return LWM2M_LOG(ERROR, "DI Cert(%s.bin) store failed", item.base), false;
    LWM2M_LOG(HIGH, "DI Cert(%s.bin) available", item.base);
    item.name_in(instance.server_certificate_name);
    return true;
}

bool store_certificate(security_instance& instance, std::uint16_t id) {
    const Item item = certificate_of(id);
    Pair given(instance);
    bool is_there =
        given.is_whole() || item.is_in_use(instance.credential_name) || import_preloaded(item);
    if (is_there && !given.is_empty()) {
        LWM2M_LOG(HIGH, "Client Certificate Mode on client Initiated bootstrapping \n");
        given.complete_from(item);
        is_there = lwm2m_ssl_convert_and_store(item, given.identity, given.key);
    }
    if (!is_there) return LWM2M_LOG(ERROR, "Client Cert(%s.bin) store failed", item.base), false;
    LWM2M_LOG(HIGH, "Client Cert(%s.bin) available", item.base);
    item.name_in(instance.credential_name);
    return true;
}

// ---- For a connection

bool provide_psk(security_instance* instance, lwm2m_credential_names& names, std::uint16_t id) {
    const Item item = psk_of(id);
    item.name_in(names.pre_shared_key);
    if (item.is(instance->credential_name)) return item.exists();
    LWM2M_LOG(HIGH, "PSK mode: PSK files not exist in sec location and reading from default AFS\n");
    if (lwm2m_ssl_security_store(instance, id) != 0) return false;
    LWM2M_LOG(HIGH, "PSK mode: storing PSK info to persistence file\n");
    return store_security_persistent_info(instance, true) == 0;
}

bool find_ca_list(lwm2m_credential_names& names, std::uint16_t id) {
    const auto lists = ca_lists_of(id);
    const auto list = std::ranges::find_if(lists, &Item::exists);
    const bool is_found = list != lists.end();
    if (is_found) list->name_in(names.ca_list);
    LWM2M_LOG(HIGH, "Certificate with RootCA Mode: Ca_list:%s;return %d", names.ca_list,
              is_found ? 0 : -1);
    return is_found;
}

bool find_server_certificate(const security_instance& instance, lwm2m_credential_names& names,
                             std::uint16_t id) {
    const Item item = server_certificate_of(id);
    item.name_in(names.server_certificate);
    LWM2M_LOG(HIGH, "Certificate with DI Cert Mode, serverCertFName:%s di_cert:%s",
              instance.server_certificate_name, item.name);
    if (!item.is(instance.server_certificate_name)) return false;
    if (item.exists()) return true;
    LWM2M_LOG(ERROR, "Server Certificate is not exist in sec location\n");
    return false;
}

bool find_certificate(const security_instance& instance, lwm2m_credential_names& names,
                      std::uint16_t id) {
    const Item item = certificate_of(id);
    item.name_in(names.certificate);
    LWM2M_LOG(HIGH, "Client Certificate: clientCertFName:%s cert:%s", instance.credential_name,
              item.name);
    if (!item.is(instance.credential_name)) return false;
    if (item.exists()) return true;
    LWM2M_LOG(ERROR, "Client Certificate is not exist in sec location\n");
    return false;
}

bool provide_certificates(security_instance* instance, lwm2m_credential_names& names,
                          std::uint16_t id) {
    const bool by_authority = uses_ca_list(*instance);
    const bool has_chain =
        by_authority ? find_ca_list(names, id) : find_server_certificate(*instance, names, id);
    if (find_certificate(*instance, names, id) && has_chain) return true;
    LWM2M_LOG(HIGH,
              "Certificate mode: Cert files not exist in sec location and reading from default "
              "AFS\n");
    if (lwm2m_ssl_security_store(instance, id) != 0) return false;
    LWM2M_LOG(HIGH, "Certificate mode: storing cert info to persistence file\n");
    store_security_persistent_info(instance, true);
    return !by_authority || find_ca_list(names, id);
}

void purge(const Item& item) {
    if (!item.exists()) return;
    LWM2M_LOG(HIGH, "purging cert: %s file\n", item.name);
    if (SSL_cert_store(item.name, item.type, nullptr, 0) != 0)
        LWM2M_LOG(ERROR, "Failed to delete cert: %s file\n", item.name);
}

}  // namespace

int lwm2m_read_security_files(security_instance* instance, ssl_config* config,
                              lwm2m_credential_names* names, std::uint16_t short_id) {
    *config = {};
    config->version = ssl::kDtls12;
    config->verify.checks_time = ssl::kTimeMayBeUnset;  // the network may tell it later, or never
    config->verify.sends_alert = 1;
    config->max_fragment = kLongestFragment;
    *names = {};
    if (instance->mode == coap::kPreSharedKey) {
        config->ciphers[0] = kPskCipher;
        if (provide_psk(instance, *names, short_id)) return 0;
    } else if (instance->mode == coap::kCertificate) {
        config->ciphers[0] = kCertificateCipher;
        if (provide_certificates(instance, *names, short_id)) return 0;
    } else {
        LWM2M_LOG(ERROR, "LWM2M_ERROR : Security Mode is not supported %d\n", instance->mode);
    }
    *names = {};
    return -1;
}

int lwm2m_ssl_security_store(security_instance* instance, std::uint16_t short_id) {
    if (instance->mode == coap::kPreSharedKey) return store_psk(*instance, short_id) ? 0 : -1;
    if (instance->mode != coap::kCertificate)
        return LWM2M_LOG(ERROR, "Security Mode: %d is not supported\n", instance->mode), -1;
    const bool has_chain = uses_ca_list(*instance)
                               ? std::ranges::any_of(ca_lists_of(short_id), import_preloaded)
                               : store_server_certificate(*instance, short_id);
    if (!has_chain) {
        LWM2M_LOG(ERROR, "RootCA or DI Cert store failed Mode:%d ShortID:%d \n",
                  cfg_info.lwm2m_rootca_support_mode, short_id);
        return -1;
    }
    return store_certificate(*instance, short_id) ? 0 : -1;
}

bool lwm2m_has_lost_credentials(const lwm2m_object* security) {
    for (const security_instance& instance : security->all<security_instance>()) {
        if (instance.mode != coap::kPreSharedKey && instance.mode != coap::kCertificate) continue;
        const Item item = instance.mode == coap::kPreSharedKey ? psk_of(instance.short_id)
                                                               : certificate_of(instance.short_id);
        if (item.is(instance.credential_name) && ssl_store_has_lost(item.name, item.type))
            return true;
    }
    return false;
}

void lwm2m_delete_server_credentials(const lwm2m_object* security) {
    if (security == nullptr) return LWM2M_LOG(ERROR, " NO SERVER INSTANCE NOT FOUND \n");
    for (const security_instance& instance : security->all<security_instance>()) {
        if (instance.is_bootstrap) continue;
        if (instance.origin != kFromNetwork) {
            LWM2M_LOG(HIGH, "cert is from local preloaded, don't delete\n");
        } else if (instance.mode == coap::kPreSharedKey) {
            purge(psk_of(instance.short_id));
        } else if (instance.mode == coap::kCertificate) {
            purge(server_certificate_of(instance.short_id));
            purge(certificate_of(instance.short_id));
        }
    }
}
