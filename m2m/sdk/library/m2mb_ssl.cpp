// Contexts and configurations are only numbers here: nothing stands at their addresses.
#include "m2m/m2mb/ssl/family/records.h"
#include "m2m/m2mb/ssl/ssl.h"
#include "m2m/sdk/library/listening.h"

using module::about;

namespace {

M2MB_REQUEST_T named(std::uint32_t handle) { return {0, 0, handle}; }

template <typename Request>
int ask(std::uint32_t subfunction, const Request& request, std::uint16_t size = sizeof(Request)) {
    return module::ask(M2MB_FAMILY_SSL, subfunction, request, M2MB_SSL_FAILED, size).result;
}

template <typename Request>
bool creates(std::uint32_t subfunction, const Request& request) {
    return module::ask(M2MB_FAMILY_SSL, subfunction, request, 0).word != 0;
}

}  // namespace

M2MB_SSL_CTXT_T* m2mb_ssl_create_ctxt() {
    auto* context = reinterpret_cast<M2MB_SSL_CTXT_T*>(module::new_handle());
    return creates(M2MB_SSL_CREATE_CTXT, about(context)) ? context : nullptr;
}
void m2mb_ssl_delete_ctxt(M2MB_SSL_CTXT_T* context) { ask(M2MB_SSL_DELETE_CTXT, about(context)); }

M2MB_SSL_CONFIG_T* m2mb_ssl_create_config(std::uint32_t mode, const std::uint8_t* suites,
                                          std::uint32_t count, int* error) {
    if (error != nullptr) *error = M2MB_SSL_BAD_PARAMETER;  // when the request is refused
    auto* config = reinterpret_cast<M2MB_SSL_CONFIG_T*>(module::new_handle());
    const M2MB_SSL_NEW_CONFIG_T request{about(config), mode, suites, count, error};
    return creates(M2MB_SSL_CREATE_CONFIG, request) ? config : nullptr;
}
int m2mb_ssl_delete_context(M2MB_SSL_CONFIG_T* config) {
    return ask(M2MB_SSL_DELETE_CONFIG, about(config));
}

M2MB_SSL_CONNECTION m2mb_ssl_secure_socket(M2MB_SSL_CONFIG_T* config, M2MB_SSL_CTXT_T* context,
                                           int s, int* error) {
    const M2MB_SSL_CONNECTION connection = module::new_handle();
    const M2MB_SSL_SECURE_T request{named(connection), about(config).handle, about(context).handle,
                                    static_cast<std::uint32_t>(s), error};
    return creates(M2MB_SSL_SECURE_SOCKET, request) ? connection : 0;
}
int m2mb_ssl_connect(M2MB_SSL_CONNECTION connection) {
    return ask(M2MB_SSL_CONNECT, named(connection));
}
int m2mb_ssl_write(M2MB_SSL_CONNECTION connection, const void* data, std::uint32_t length) {
    return ask(M2MB_SSL_WRITE,
               M2MB_SSL_TRANSFER_T{named(connection), length, const_cast<void*>(data), 0});
}
int m2mb_ssl_read(M2MB_SSL_CONNECTION connection, void* buffer, std::uint32_t length) {
    return ask(M2MB_SSL_READ, M2MB_SSL_TRANSFER_T{named(connection), length, buffer, 0});
}
int m2mb_ssl_shutdown(M2MB_SSL_CONNECTION connection) {
    return ask(M2MB_SSL_SHUTDOWN, named(connection));
}

int m2mb_ssl_cert_store(std::uint8_t type, const M2MB_SSL_ITEMS_T& items, const char* name) {
    return ask(M2MB_SSL_CERT_STORE, M2MB_SSL_CERT_T{{}, name, 0, type, items});
}
int m2mb_ssl_cert_load(M2MB_SSL_CTXT_T* context, std::uint8_t type, const char* name) {
    return ask(M2MB_SSL_CERT_LOAD, M2MB_SSL_CERT_T{about(context), name, 0, type, {}},
               M2MB_SSL_CERT_NAME_SIZE);
}
int m2mb_ssl_cert_delete(std::uint8_t type, const char* name) {
    return ask(M2MB_SSL_CERT_DELETE, M2MB_SSL_CERT_T{{}, name, 0, type, {}},
               M2MB_SSL_CERT_NAME_SIZE);
}
