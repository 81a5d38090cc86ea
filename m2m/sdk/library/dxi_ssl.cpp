// TLS and DTLS, and the buffers of the IP stack.
#include "dataservices/netservice/ssl/requests/dxi_ssl.h"
#include "dataservices/netservice/start/dxi_net.h"
#include "m2m/sdk/library/module.h"

int dxi_Net_SSL_Cert_Convert_And_Store(const ssl_store_request* request, const char* name) {
    return module::request(kDxiSslCertConvertAndStore, request, name);
}

int dxi_Net_SSL_Cert_Store(const char* name, std::uint8_t type, const void* data,
                           std::uint32_t length) {
    return module::request(kDxiSslCertStore, name, type, data, length);
}

int dxi_Net_SSL_Cert_Delete(const char* name, std::uint8_t type) {
    return module::request(kDxiSslCertDelete, name, type);
}

int dxi_Net_SSL_Cert_List(std::uint8_t type, ssl_name_list* list) {
    return module::request(kDxiSslCertList, type, list);
}

int dxi_Net_SSL_Cert_File_Exists(const char* name, std::uint8_t type) {
    return module::request(kDxiSslCertFileExists, name, type);
}

ssl_obj_hndl dxi_Net_SSL_Obj_New(std::uint32_t role) {
    return module::request(kDxiSslObjNew, role);
}

int dxi_Net_SSL_Cert_Load(ssl_obj_hndl object, std::uint8_t type, const char* name) {
    return module::request(kDxiSslCertLoad, object, type, name);
}

int dxi_Net_SSL_Cert_Load_Get_Identifier(ssl_obj_hndl object, ssl_identifier* identifier,
                                         const char* name) {
    return module::request(kDxiSslCertLoadGetIdentifier, object, identifier, name);
}

int dxi_Net_SSL_Obj_Free(ssl_obj_hndl object) { return module::request(kDxiSslObjFree, object); }

ssl_con_hndl dxi_Net_SSL_Con_New(ssl_obj_hndl object, std::uint8_t protocol) {
    return module::request(kDxiSslConNew, object, protocol);
}

int dxi_Net_SSL_Configure(ssl_con_hndl connection, const ssl_config* config) {
    return module::request(kDxiSslConfigure, connection, config);
}

int dxi_Net_SSL_Set_Extended_Option(ssl_con_hndl connection, std::uint8_t option, const void* value,
                                    std::uint32_t length) {
    return module::request(kDxiSslSetExtendedOption, connection, option, value, length);
}

int dxi_Net_SSL_Fd_Set(ssl_con_hndl connection, int s) {
    return module::request(kDxiSslFdSet, connection, s);
}

int dxi_Net_SSL_Connect(ssl_con_hndl connection) {
    return module::request(kDxiSslConnect, connection);
}

int dxi_Net_SSL_Accept(ssl_con_hndl connection) {
    return module::request(kDxiSslAccept, connection);
}

int dxi_Net_SSL_Read(ssl_con_hndl connection, void* buffer, int length) {
    return module::request(kDxiSslRead, connection, buffer, length);
}

int dxi_Net_SSL_Write(ssl_con_hndl connection, const void* data, std::uint32_t length) {
    return module::request(kDxiSslWrite, connection, data, length);
}

int dxi_Net_SSL_Shutdown(ssl_con_hndl connection) {
    return module::request(kDxiSslShutdown, connection);
}

void* ssl_buf_alloc(std::uint32_t length, std::uint32_t flags) {
    return reinterpret_cast<void*>(module::request(kDxiNetBufferAllocate, length, flags));
}

void ssl_buf_free(void* buffer, std::uint32_t flags) {
    module::request(kDxiNetBufferFree, buffer, flags);
}

int ssl_buf_copy_in(void* buffer, std::uint32_t offset, const void* data, std::uint32_t length,
                    std::uint32_t flags) {
    return module::request(kDxiNetBufferCopy, buffer, offset, data, length, flags);
}
