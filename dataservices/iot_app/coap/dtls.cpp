/*
 * Brings up DTLS on a socket in fixed steps: an SSL object with the credentials, a connection made
 * from it, its configuration and socket, then the handshake. `start_dtls` stops at the first step
 * that fails and has `end_dtls` undo the rest, so the steps themselves clean up nothing. The
 * object can outlive the connection, and a later start then goes straight to the second step.
 */
#include <cstring>
#include <utility>

#include "dataservices/iot_app/coap/connection.h"
#include "dataservices/iot_app/log/log.h"
#include "dataservices/netservice/ssl/requests/dxi_ssl.h"
#include "dataservices/netservice/ssl/verify/uri.h"

IOTAPP_LOG_SOURCE("connection");

namespace coap {
namespace {

bool is_given(const Credentials::Name& name) { return name[0] != '\0'; }

bool load(ssl_obj_hndl object, ssl::StoreType type, const Credentials::Name& name) {
    return dxi_Net_SSL_Cert_Load(object, type, name.data()) >= 0;
}

// Without its key or its CA list, a client would trust any server.
bool load_or_refuse(ssl_obj_hndl object, ssl::StoreType type, const Credentials::Name& name) {
    if (load(object, type, name)) return true;
    IOTAPP_LOG(ERROR, "COAP: Unable to load %s from FLASH\n", name.data());
    return false;
}

// Used when there is a device identity and no CA list. The certificate carries an identifier,
// whose host must be an address or resolve on this data call; that host becomes the name the
// server's certificate has to match.
bool load_device_identity(ssl_obj_hndl object, Target& target) {
    const char* const name = target.security->credentials.device_identity.data();
    IOTAPP_LOG(HIGH, "COAP: dxi_Net_SSL_Cert_Load_Get_Identifier \n");
    ssl_identifier found{};
    if (dxi_Net_SSL_Cert_Load_Get_Identifier(object, &found, name) < 0) {
        IOTAPP_LOG(ERROR, "COAP: Unable to load DI Certificate %s from FLASH and get Identifier\n",
                   name);
        return false;
    }
    // One byte longer than the value and zeroed, so the text is terminated even if the value fills
    // its field.
    char identifier[sizeof found.value + 1] = "";
    std::memcpy(identifier, found.value, sizeof found.value);
    if (const int error =
            connection_parse_identifier(identifier, target.data_call, target.family)) {
        IOTAPP_LOG(ERROR, "COAP: Unable to find and resolve Ref Indentifier from DI Cert %d\n",
                   error);
        return false;
    }
    ssl_verify_policy& verify = target.security->config.verify;
    char buffer[sizeof verify.match_name];
    const std::string_view host = connection_parse_uri(identifier, buffer);
    // Cleared to the end first, or a shorter host would keep the tail of a longer name.
    std::memset(verify.match_name, 0, sizeof verify.match_name);
    host.copy(verify.match_name, host.size());
    // This changes the caller's target, which is stored with the connection once the handshake
    // succeeds.
    verify.checks_name = 1;
    IOTAPP_LOG(HIGH, "COAP: cfg->verify.match_Name(IP non-literal case) : %s\n", verify.match_name);
    return true;
}

bool load_credentials(ssl_obj_hndl object, Target& target, int socket) {
    const Credentials& names = target.security->credentials;
    IOTAPP_LOG(HIGH, "COAP: ssl_cfg->sec_mode is : %d\n", names.mode);
    if (names.mode == kPreSharedKey) {
        IOTAPP_LOG(HIGH, "COAP: Loading PSK certificate: %s\n", names.pre_shared_key.data());
        return load_or_refuse(object, ssl::kPskTable, names.pre_shared_key);
    }
    // A mode that is neither a pre-shared key nor a certificate is refused.
    if (names.mode != kCertificate) return false;
    // The CA list goes first: when one is given, the device identity is not loaded at all.
    if (is_given(names.ca_list)) {
        if (!load_or_refuse(object, ssl::kCaList, names.ca_list)) return false;
    } else if (is_given(names.device_identity) && !load_device_identity(object, target)) {
        return false;
    }
    // The client's own certificate is optional, but one that is named must load.
    if (!is_given(names.certificate) || load(object, ssl::kCertificate, names.certificate)) {
        return true;
    }
    IOTAPP_LOG(ERROR, "COAP: Unable to load from FLASH CERT,closing socket %d\n", socket);
    return false;
}

// On a failure the new object stays in `connection`, where `end_dtls` finds and frees it.
bool make_object(Connection& connection, Target& target, int socket) {
    connection.ssl_object = dxi_Net_SSL_Obj_New(ssl::kClient);
    if (connection.ssl_object != 0) return load_credentials(connection.ssl_object, target, socket);
    IOTAPP_LOG(ERROR, "COAP:Error: Unable to create SSL contextclosing socket %d\n", socket);
    return false;
}

bool prepare(Connection& connection, const Security& security, int socket) {
    connection.dtls = dxi_Net_SSL_Con_New(connection.ssl_object, ssl::kDtls);
    if (connection.dtls == 0) {
        IOTAPP_LOG(ERROR,
                   "COAP:SSL configure failed (Unable to create SSL context),closing socket %d\n",
                   socket);
        return false;
    }
    if (security.no_close_notify) {
        IOTAPP_LOG(HIGH, "COAP: disable Close-Notify in SSL");
        const std::uint32_t on = 1;
        dxi_Net_SSL_Set_Extended_Option(connection.dtls, ssl::kNoCloseNotify, &on, sizeof on);
    }
    // A copy, because the target is itself copied from place to place and a pointer stored in it
    // would still lead to the former one. The name is taken from where `security` lies now.
    ssl_config config = security.config;
    config.server_name = config.server_name_length != 0 ? security.server_name.data() : nullptr;
    if (const int result = dxi_Net_SSL_Configure(connection.dtls, &config); result < 0) {
        IOTAPP_LOG(ERROR, "COAP: SSL configure failed (%d)\r\n", result);
        return false;
    }
    // The handshake runs over this socket, so it has to be attached before `shake_hands`.
    if (dxi_Net_SSL_Fd_Set(connection.dtls, socket) >= 0) return true;
    IOTAPP_LOG(ERROR, "COAP: dxi_Net_SSL_Fd_Set Failedclosing socket %d\n", socket);
    return false;
}

bool shake_hands(ssl_con_hndl dtls, int socket) {
    switch (const int result = dxi_Net_SSL_Connect(dtls)) {
        case ssl::kAccepted:
            IOTAPP_LOG(HIGH, "COAP: The certificate is trusted\n");
            return true;
        case ssl::kBadValidity:
            IOTAPP_LOG(ERROR, "COAP: The certificate is expired,closing socket %d\n", socket);
            return false;
        case ssl::kBadName:
            IOTAPP_LOG(ERROR,
                       "COAP: The certificate is trusted, but the host name is not valid,closing "
                       "socket %d\n",
                       socket);
            return false;
        case ssl::kNotTrusted:
            IOTAPP_LOG(ERROR,
                       "COAP: The SSL certificate of the peer is not trusted, closing socket %d\n",
                       socket);
            return false;
        // The named results are sorted out first, whatever their sign. Of the others, a negative
        // one is a failure and the rest count as connected.
        default:
            if (result >= 0) return true;
            IOTAPP_LOG(ERROR, "COAP: SSL connect failed (%d),closing socket %d\n", result, socket);
            return false;
    }
}

}  // namespace

bool start_dtls(Connection& connection, Target& target, int socket) {
    // An object that is already there has its credentials, so nothing is loaded and `target` is
    // not changed.
    if ((connection.ssl_object != 0 || make_object(connection, target, socket)) &&
        prepare(connection, *target.security, socket) && shake_hands(connection.dtls, socket)) {
        return true;
    }
    // A kept object is freed as well, so the next attempt loads the credentials anew and makes a
    // full handshake.
    end_dtls(connection, false);
    return false;
}

void end_dtls(Connection& connection, bool keeps_ssl_object) {
    // The connection goes before the object it was made from. Each handle is set to 0 as it is
    // given up, so a second call does nothing.
    if (connection.dtls != 0) dxi_Net_SSL_Shutdown(std::exchange(connection.dtls, 0));
    if (connection.ssl_object != 0 && !keeps_ssl_object) {
        dxi_Net_SSL_Obj_Free(std::exchange(connection.ssl_object, 0));
    }
}

}  // namespace coap
