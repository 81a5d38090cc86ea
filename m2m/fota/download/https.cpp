#include <algorithm>
#include <cstring>

#include "dataservices/netservice/ssl/requests/dxi_ssl.h"
#include "m2m/fota/download/protocols.h"
#include "m2m/m2mb/fs/fs.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/ssl/ssl.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_fota_http.c", TC_FOTA);

namespace fota {
namespace {

constexpr char kFolder[] = "/nv/item_files/brant/ssl_cert/";
constexpr char kName[] = "DigiCertGlobalRootCA.crt";
constexpr char kPath[] = "/nv/item_files/brant/ssl_cert/DigiCertGlobalRootCA.crt";
constexpr std::uint32_t kMode = 0660;

constexpr std::uint16_t kUsualCiphers[] = {0x003D, 0xC023, 0x003C, 0x0035};
constexpr std::uint16_t kLargestFragment = 65000;

void make_folder() {
    for (const char* above : {"/nv", "/nv/item_files", "/nv/item_files/brant"}) {
        m2mb_fs_mkdir(above, kMode);
    }
    const bool is_new = m2mb_fs_mkdir(kFolder, kMode) == 0;
    TRACE(LOG, "%s", is_new ? "folder was created" : "folder already exists");
}

std::uint32_t file_size() {
    M2MB_FS_STAT_T status;
    return m2mb_fs_stat(kPath, &status) == 0 ? status.size : 0;
}

// A file that is there stays: it may name the customer's own authority. An empty one is what a
// power cut in here leaves.
void m2mb_fota_http_cert_store() {
    if (file_size() != 0) {
        TRACE(LOG, "File already exists");
        return;
    }
    const auto root = built_in_root();
    const int file = m2mb_fs_open(kPath, M2MB_O_CREAT | M2MB_O_WRONLY, kMode);
    if (file < 0 || m2mb_fs_write(file, root.data(), root.size()) != std::ssize(root)) {
        TRACE(ERROR, "Can't create %s", kPath);
    }
    if (file >= 0) m2mb_fs_close(file);
}

m2mb::Ptr<char[]> m2mb_fota_http_cert_read(std::uint32_t* size) {
    TRACE(LOG, "loading file from %s", kPath);
    *size = file_size();
    TRACE(LOG, "file size is %u", *size);
    m2mb::Ptr<char[]> bytes(static_cast<char*>(*size != 0 ? m2mb_os_malloc(*size) : nullptr));
    const int file = bytes != nullptr ? m2mb_fs_open(kPath, M2MB_O_RDONLY) : -1;
    if (file < 0) return nullptr;
    TRACE(LOG, "Reading content from file. Size: %u", *size);
    if (m2mb_fs_read(file, bytes.get(), *size) != static_cast<int>(*size)) bytes.reset();
    m2mb_fs_close(file);
    return bytes;
}

bool m2mb_fota_http_cert_load(ssl_obj_hndl object) {
    make_folder();
    m2mb_fota_http_cert_store();
    std::uint32_t size;
    const auto bytes = m2mb_fota_http_cert_read(&size);
    if (bytes == nullptr) {
        TRACE(ERROR, "ERROR: Unable to read %s%s", kFolder, kName);
        return false;
    }
    const ssl_ca_input root{bytes.get(), size};
    const M2MB_SSL_ITEMS_T items{.ca_list = {1, {&root}}};
    if (m2mb_ssl_cert_store(M2MB_SSL_CA_LIST, items, kName) < 0 ||
        dxi_Net_SSL_Cert_Load(object, ssl::kCaList, kName) < 0) {
        TRACE(ERROR, "ERROR: Unable to load %s", kName);
        return false;
    }
    return true;
}

}  // namespace

bool m2mb_fota_http_set_ssl_config(const M2MB_FOTA_HTTP_T& where, ssl_obj_hndl object,
                                   ssl_config& config) {
    config.version = ssl::kTls12;
    config.max_fragment = kLargestFragment;
    config.no_fragment_negotiation = 1;
    config.server_name = where.host;
    config.server_name_length = std::strlen(where.host);
    const M2MB_FOTA_TLS_T* const options = where.tls;
    if (options == nullptr) {
        std::ranges::copy(kUsualCiphers, config.ciphers);
    } else if (options->cipher_count > std::size(config.ciphers)) {
        return false;
    }
    for (int i = 0; options != nullptr && i < options->cipher_count; ++i) {
        config.ciphers[i] = options->ciphers[i];
        TRACE(LOG, "m2mb_fota_http_set_ssl_config cipher[%d] = %02x", i, config.ciphers[i]);
    }
    if (options == nullptr || !options->authenticate) {
        TRACE(LOG, "m2mb_fota_http_set_ssl_config auth disabled");
        return true;
    }
    TRACE(LOG, "m2mb_fota_http_set_ssl_config auth enabled");
    config.verify.sends_alert = 1;
    return m2mb_fota_http_cert_load(object);
}

}  // namespace fota
