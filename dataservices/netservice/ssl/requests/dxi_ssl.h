// TLS and DTLS as the firmware's clients and customers' modules use them.
//
//     const ssl_obj_hndl object = dxi_Net_SSL_Obj_New(ssl::kClient);
//     dxi_Net_SSL_Cert_Load(object, ssl::kCaList, "ca1");
//     const ssl_con_hndl connection = dxi_Net_SSL_Con_New(object, ssl::kTls);
//     dxi_Net_SSL_Configure(connection, &config);
//     dxi_Net_SSL_Fd_Set(connection, connected_socket);
//     if (dxi_Net_SSL_Connect(connection) == ssl::kAccepted) ...
//
// Every call runs in the caller's task and answers an `ssl::Result` unless its line says otherwise.
// A module can name only the objects, connections and sockets that it made; stored credentials are
// shared by name.
#pragma once

#include <cstdint>

#include "core/kernel/dxi/ids.h"
#include "dataservices/netservice/ssl/ssl.h"

enum : std::uint32_t {
    kDxiSslObjNew = dxi::kSslIds.first,
    kDxiSslConNew,
    kDxiSslConfigure,
    kDxiSslCertDelete,
    kDxiSslCertStore,
    kDxiSslCertLoad,
    kDxiSslCertList,
    kDxiSslFdSet,
    kDxiSslAccept,
    kDxiSslConnect,
    kDxiSslShutdown,
    kDxiSslObjFree,
    kDxiSslRead,
    kDxiSslWrite,
    kDxiSslCertConvertAndStore,
    kDxiSslCertLoadGetIdentifier,
    kDxiSslCertFileExists,
    kDxiSslSetExtendedOption,
};

// ---- Stored credentials. A name has at most 63 characters, no "/", and is neither "." nor "..".

// Also deletes the sessions that were made with the name. A certificate or key that cannot be
// converted gives a code from -3000 to -2988, or 1 when the key is a public one.
int dxi_Net_SSL_Cert_Convert_And_Store(const ssl_store_request* request, const char* name);
// Stores the bytes as they are, which suits a CA file in PEM or DER. No bytes: deletes.
int dxi_Net_SSL_Cert_Store(const char* name, std::uint8_t type, const void* data,
                           std::uint32_t length);
int dxi_Net_SSL_Cert_Delete(const char* name, std::uint8_t type);
int dxi_Net_SSL_Cert_List(std::uint8_t type, ssl_name_list* list);      // how many were written
int dxi_Net_SSL_Cert_File_Exists(const char* name, std::uint8_t type);  // 0 when it does

// ---- Objects: a role, its credentials and one session to resume

ssl_obj_hndl dxi_Net_SSL_Obj_New(std::uint32_t role);  // 0 on failure
// Only while the object has no connections. It holds a PSK table, or certificates and a CA list, as
// they were when it loaded them: what was renewed under its name is loaded again. Without a CA list
// a client trusts every server.
int dxi_Net_SSL_Cert_Load(ssl_obj_hndl object, std::uint8_t type, const char* name);
// From now on a DTLS peer must present a certificate of that device-identity file.
int dxi_Net_SSL_Cert_Load_Get_Identifier(ssl_obj_hndl object, ssl_identifier* identifier,
                                         const char* name);
int dxi_Net_SSL_Obj_Free(ssl_obj_hndl object);  // its connections go on until they are shut down

// ---- Connections

ssl_con_hndl dxi_Net_SSL_Con_New(ssl_obj_hndl object, std::uint8_t protocol);  // 0 on failure
int dxi_Net_SSL_Configure(ssl_con_hndl connection, const ssl_config* config);
int dxi_Net_SSL_Set_Extended_Option(ssl_con_hndl connection, std::uint8_t option, const void* value,
                                    std::uint32_t length);
int dxi_Net_SSL_Fd_Set(ssl_con_hndl connection,
                       int s);  // a connected socket; it stays the caller's

// They wait for the end of the handshake, on a non-blocking socket too. Success is `kAccepted`.
int dxi_Net_SSL_Connect(ssl_con_hndl connection);
// For tasks that serve others, too: the same for TLS without the wait. `kInProgress` until then.
int dxi_Net_SSL_Connect_Step(ssl_con_hndl connection);
int dxi_Net_SSL_Accept(ssl_con_hndl connection);

// As `dxi_recv`: the plaintext lies in the socket's buffer, where select sees it. After an alert
// that ends a TLS connection, close_notify too, it gives what is left and then -1 with socket
// error 5; a DTLS connection gives 0.
int dxi_Net_SSL_Read(ssl_con_hndl connection, void* buffer, int length);
// The number of bytes. A non-blocking socket may take fewer, or give -1 with socket error 6.
int dxi_Net_SSL_Write(ssl_con_hndl connection, const void* data, std::uint32_t length);

// Sends close_notify and deletes the connection; calls that wait on it end with an error. Close the
// socket afterwards.
int dxi_Net_SSL_Shutdown(ssl_con_hndl connection);

// ---- For the firmware only. False also for an unknown handle.

bool dxi_Net_SSL_Got_Close_Notify(ssl_con_hndl connection);  // the peer has ended it in order
bool dxi_Net_SSL_Take_End(ssl_con_hndl connection);  // so it has, and all is read: true only once
bool dxi_Net_SSL_Obj_Holds(ssl_obj_hndl object, std::uint8_t type);  // a credential of that type
// After `dxi_Net_SSL_Configure`: asks the server for this host, whose address others may share. Its
// certificate must name it when there is a CA list. What the configuration names instead goes
// first. An `ssl::Result`: a name of more than 255 characters is refused.
int dxi_Net_SSL_Expect_Host(ssl_con_hndl connection, const char* host);
