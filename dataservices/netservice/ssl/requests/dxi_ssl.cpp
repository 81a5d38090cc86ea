/*
 * Passes the network requests for TLS on to the SSL_ functions. Where a credential is stored,
 * deleted or loaded by name, may_use() or may_store() decides first, so that a calling module
 * cannot replace, remove or use the credentials of the device's LwM2M servers. The calls that work
 * on an object or connection handle alone go straight through, and their results come back
 * unchanged.
 */
#include "dataservices/netservice/ssl/requests/dxi_ssl.h"

#include <algorithm>
#include <string_view>

#include "core/kernel/dxi/module_access.h"
#include "dataservices/netservice/ssl/layer/layer.h"
#include "dataservices/netservice/ssl/store/store.h"

namespace {

// A key of one of the device's agents, as they name it: "lwm2m_BRN_224475512".
bool is_of_agent(std::string_view name) {
    constexpr std::string_view kShape = "lwm2m_???_";
    // The shape has ten characters, and the name must be longer, so at least one digit follows. In
    // "lwm2m_BRN_224475512" the first ten match, with '?' standing for any character, and the
    // remaining nine are digits; "lwm2m_BRN_" alone is refused.
    return name.size() > kShape.size() &&
           std::ranges::equal(
               kShape, name.substr(0, kShape.size()),
               [](char wanted, char one) { return wanted == '?' || wanted == one; }) &&
           name.find_first_not_of("0123456789", kShape.size()) == name.npos;
}

// The credentials with which the device speaks to its LwM2M servers: "101_psk.bin" and so on.
bool is_of_lwm2m(std::string_view name) {
    if (name == "lwm2m_ca_list.bin" || is_of_agent(name)) return true;
    constexpr std::string_view kEndings[] = {"_psk.bin", "_cert.bin", "_server_cert.bin",
                                             "_ca_list.bin"};
    // Counts the leading digits. "101_psk.bin" gives 3 and leaves "_psk.bin", which is in the
    // list; "_psk.bin" gives 0 and does not match. A name of digits alone gives npos, which is cut
    // to the name's size so that substr() stays in range and leaves an empty ending.
    const std::size_t number = std::min(name.find_first_not_of("0123456789"), name.size());
    return number != 0 && std::ranges::count(kEndings, name.substr(number)) != 0;
}

// A product may be provisioned by a module, so that may store what is missing, and nothing else.
bool may_use(const char* name) {
    // The null test must come first, since a string_view cannot be made from a null pointer; such
    // a name is left to the function that is called next. Only then does it matter whether a
    // module is calling.
    return name == nullptr || dxi_calling_module() == 0 || !is_of_lwm2m(name);
}
bool may_store(const char* name, std::uint8_t type) {
    // Any answer other than kOk counts as missing, and the type is part of the question.
    return may_use(name) || Is_SSL_cert_file_exist(name, type) != ssl::kOk;
}

}  // namespace

int dxi_Net_SSL_Cert_Convert_And_Store(const ssl_store_request* request, const char* name) {
    // Without a request there is no type to check, so a null one goes on to the function below,
    // which gives the result.
    if (request != nullptr && !may_store(name, request->type)) return ssl::kFailed;
    return SSL_cert_convert_and_store(request, name);
}

int dxi_Net_SSL_Cert_Store(const char* name, std::uint8_t type, const void* data,
                           std::uint32_t length) {
    if (!may_store(name, type)) return ssl::kFailed;
    return SSL_cert_store(name, type, data, length);
}

int dxi_Net_SSL_Cert_Delete(const char* name, std::uint8_t type) {
    // Asks may_use() and not may_store(): the exception for missing files is meant for
    // provisioning, and there is nothing to provision in a deletion.
    if (!may_use(name)) return ssl::kFailed;
    // Deleting is storing no data with a length of 0.
    return SSL_cert_store(name, type, nullptr, 0);
}

int dxi_Net_SSL_Cert_List(std::uint8_t type, ssl_name_list* list) {
    return SSL_cert_list(type, list);
}

int dxi_Net_SSL_Cert_File_Exists(const char* name, std::uint8_t type) {
    return Is_SSL_cert_file_exist(name, type);
}

ssl_obj_hndl dxi_Net_SSL_Obj_New(std::uint32_t role) { return SSL_obj_new(role); }

int dxi_Net_SSL_Cert_Load(ssl_obj_hndl object, std::uint8_t type, const char* name) {
    // A refused load answers kUnavailable, while refused storing and deleting answer kFailed.
    if (!may_use(name)) return ssl::kUnavailable;
    return SSL_cert_load(object, type, name);
}

int dxi_Net_SSL_Cert_Load_Get_Identifier(ssl_obj_hndl object, ssl_identifier* identifier,
                                         const char* name) {
    if (!may_use(name)) return ssl::kUnavailable;
    return SSL_cert_load_get_identifier(object, identifier, name);
}

int dxi_Net_SSL_Obj_Free(ssl_obj_hndl object) { return SSL_obj_free(object); }

ssl_con_hndl dxi_Net_SSL_Con_New(ssl_obj_hndl object, std::uint8_t protocol) {
    return SSL_con_new(object, protocol);
}

int dxi_Net_SSL_Configure(ssl_con_hndl connection, const ssl_config* config) {
    return SSL_configure(connection, config);
}

int dxi_Net_SSL_Set_Extended_Option(ssl_con_hndl connection, std::uint8_t option, const void* value,
                                    std::uint32_t length) {
    return SSL_set_extended_option(connection, option, value, length);
}

int dxi_Net_SSL_Fd_Set(ssl_con_hndl connection, int s) { return SSL_fd_set(connection, s); }

int dxi_Net_SSL_Connect(ssl_con_hndl connection) { return SSL_connect(connection); }
int dxi_Net_SSL_Connect_Step(ssl_con_hndl connection) { return SSL_connect_step(connection); }

int dxi_Net_SSL_Accept(ssl_con_hndl connection) { return SSL_accept(connection); }

// The stack lock is given up while the socket receives. If the connection is shut down in that
// time, the result is kFailed, even if bytes have arrived.
int dxi_Net_SSL_Read(ssl_con_hndl connection, void* buffer, int length) {
    return SSL_read(connection, buffer, length);
}

// May take fewer bytes than it was given: when a non-blocking socket has no more room, the count
// so far is returned, or kFailed with the socket's error set to would-block if nothing was taken.
// A length of 0 is a bad argument.
int dxi_Net_SSL_Write(ssl_con_hndl connection, const void* data, std::uint32_t length) {
    return SSL_write(connection, data, length);
}

int dxi_Net_SSL_Shutdown(ssl_con_hndl connection) { return SSL_shutdown(connection); }

bool dxi_Net_SSL_Got_Close_Notify(ssl_con_hndl connection) {
    return SSL_got_close_notify(connection);
}

bool dxi_Net_SSL_Take_End(ssl_con_hndl connection) { return SSL_take_end(connection); }

bool dxi_Net_SSL_Obj_Holds(ssl_obj_hndl object, std::uint8_t type) {
    return SSL_obj_holds(object, type);
}

int dxi_Net_SSL_Expect_Host(ssl_con_hndl connection, const char* host) {
    return SSL_expect_host(connection, host);
}
