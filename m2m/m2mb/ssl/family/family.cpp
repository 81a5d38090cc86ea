/*
 * Carries the SSL requests of customer modules to the calls of m2m/m2mb/ssl. The table near the
 * end pairs each subfunction with a small function here, which turns the module's handles into
 * objects, calls the operation and returns its result. Contexts, configurations and connections
 * are kept per module as handles, and a new object reaches the module only once it has been
 * adopted. g_records is held while a context or configuration is looked up and used, or deleted.
 * Credentials are checked here by type, because their pointers lie deeper than the table can
 * describe.
 */
#include "m2m/m2mb/ssl/family/family.h"

#include <cstring>

#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/os/static_mutex.h"
#include "m2m/m2mb/rm/family.h"
#include "m2m/m2mb/socket/family/family.h"
#include "m2m/m2mb/ssl/family/records.h"
#include "m2m/m2mb/ssl/ssl.h"

namespace {

using Cert = M2MB_SSL_CERT_T;
using NewConfig = M2MB_SSL_NEW_CONFIG_T;
using Secure = M2MB_SSL_SECURE_T;
using Transfer = M2MB_SSL_TRANSFER_T;

using Contexts = rm::Handles<M2MB_FAMILY_SSL, M2MB_SSL_CTXT_T*, m2mb_ssl_delete_ctxt>;
using Configs = rm::Handles<M2MB_FAMILY_SSL, M2MB_SSL_CONFIG_T*, m2mb_ssl_delete_context>;
using Connections = rm::Handles<M2MB_FAMILY_SSL, M2MB_SSL_CONNECTION, m2mb_ssl_shutdown>;

// One task of a module may delete a context or a configuration that another one uses. Calls on a
// connection wait for the network, and need no lock: the TLS layer knows which ones live.
m2mb::StaticMutex g_records;

// The module gets the object, or nothing and an error.
template <typename Handles, typename Object, typename Request>
Object adopt(const rm::Call& call, const Request& request, Object object) {
    // An empty object passes straight through, as the operation has already written its own error.
    // If the handle is not adopted, the operation's earlier success is overwritten with
    // M2MB_SSL_FAILED and the module gets null or 0.
    if (!object || Handles::adopt(call, request.about.handle, object)) return object;
    if (request.error != nullptr) *request.error = M2MB_SSL_FAILED;
    return {};
}

// ---- Contexts and configurations

M2MB_SSL_CTXT_T* create_context(rm::Call& call, const M2MB_REQUEST_T& request) {
    M2MB_SSL_CTXT_T* context = m2mb_ssl_create_ctxt();
    return context != nullptr && Contexts::adopt(call, request.handle, context) ? context : nullptr;
}

void delete_context(rm::Call& call, const M2MB_REQUEST_T& request) {
    // Taken before the handle is looked up, so that a secure_socket or load in another task has
    // finished with the record before it is freed.
    const Lock lock(g_records);
    m2mb_ssl_delete_ctxt(Contexts::take(call, request.handle));
}

M2MB_SSL_CONFIG_T* create_config(rm::Call& call, const NewConfig& request) {
    return adopt<Configs>(
        call, request,
        m2mb_ssl_create_config(request.mode, request.suites, request.count, request.error));
}

int delete_config(rm::Call& call, const M2MB_REQUEST_T& request) {
    const Lock lock(g_records);
    return Configs::close(call, request.handle, m2mb_ssl_delete_context, M2MB_SSL_OK);
}

// ---- Connections

M2MB_SSL_CONNECTION secure_socket(rm::Call& call, const Secure& request) {
    // Held until the connection is made, because m2mb_ssl_secure_socket reads the context and both
    // reads and writes the configuration. Later calls on the connection touch neither record.
    const Lock lock(g_records);
    return adopt<Connections>(
        call, request,
        m2mb_ssl_secure_socket(Configs::find(call, request.config),
                               Contexts::find(call, request.context),
                               m2mb_socket_descriptor(call, request.socket), request.error));
}

int connect(rm::Call& call, const M2MB_REQUEST_T& request) {
    const int result = m2mb_ssl_connect(Connections::find(call, request.handle));
    // A failed m2mb_ssl_connect has already shut the connection down, so the handle is only taken
    // out of the module's list. Closing it as well would shut it down twice.
    if (result != M2MB_SSL_OK) Connections::take(call, request.handle);
    return result;
}

// Serves both directions, as write and read take the same arguments. The table tells them apart:
// the buffer must be readable for a write and writable for a read.
template <auto kCall>
int transfer(rm::Call& call, const Transfer& request) {
    return kCall(Connections::find(call, request.about.handle), request.buffer, request.length);
}

int shut_down(rm::Call& call, const M2MB_REQUEST_T& request) {
    return Connections::close(call, request.handle, m2mb_ssl_shutdown, M2MB_SSL_OK);
}

// ---- Credentials. Null is left to the operation.

bool is_readable(const rm::Call& call, const void* data, std::uint32_t length) {
    return data == nullptr || call.may_read(data, length);
}

// Works on copies of the list and of its entries, so the pointers and lengths that were checked
// are the ones used, even if another task of the module changes its own meanwhile.
int store_ca_list(rm::Call& call, const Cert& request) {
    M2MB_SSL_ITEMS_T items = request.items;
    ssl_ca_input copies[ssl::kMostCaInputs];
    // A count above the limit only ends the loop here. The store then refuses the whole list
    // before it looks at an entry, so none is followed unchecked.
    for (unsigned i = 0; i < items.ca_list.count && i < ssl::kMostCaInputs; ++i) {
        const ssl_ca_input*& entry = items.ca_list.entries[i];
        if (entry == nullptr) continue;
        if (!call.may_read(entry, sizeof *entry)) return call.refuse();
        // entry refers into the local items, so this makes the list point to the copy. The copies
        // last until the store returns.
        entry = static_cast<ssl_ca_input*>(std::memcpy(&copies[i], entry, sizeof *entry));
        if (!is_readable(call, entry->data, entry->length)) return call.refuse();
    }
    return m2mb_ssl_cert_store(request.type, items, request.name);
}

int store_certificate(rm::Call& call, const Cert& request) {
    M2MB_SSL_ITEMS_T items = request.items;
    ssl_certificate_input& given = items.certificate;
    if (!is_readable(call, given.certificate, given.certificate_length) ||
        !is_readable(call, given.key, given.key_length)) {
        return call.refuse();
    }
    // The pass phrase comes without a length, so it is copied as text instead of being checked as
    // a range. The copy must outlive the store call below.
    m2mb::Ptr<char[]> phrase;
    if (given.pass_phrase != nullptr) {
        phrase.reset(m2mb_rm_copy_text(given.pass_phrase));
        if (phrase == nullptr) return call.refuse();
        given.pass_phrase = phrase.get();
    }
    return m2mb_ssl_cert_store(request.type, items, request.name);
}

// The type decides which member of the union is looked at. An unknown type goes on unchecked,
// because m2mb_ssl_cert_store refuses it without reading the items.
int store(rm::Call& call, const Cert& request) {
    if (request.type == M2MB_SSL_CA_LIST) return store_ca_list(call, request);
    if (request.type == M2MB_SSL_CERTIFICATE) return store_certificate(call, request);
    const M2MB_SSL_BYTES_T& table = request.items.psk_table;
    if (request.type == M2MB_SSL_PSK_TABLE && !is_readable(call, table.data, table.length)) {
        return call.refuse();
    }
    return m2mb_ssl_cert_store(request.type, request.items, request.name);
}

int load(rm::Call& call, const Cert& request) {
    const Lock lock(g_records);
    return m2mb_ssl_cert_load(Contexts::find(call, request.about.handle), request.type,
                              request.name);
}

int delete_credential(rm::Call&, const Cert& request) {
    return m2mb_ssl_cert_delete(request.type, request.name);
}

constexpr auto kName = rm::text(&Cert::name);

// Pointers named here with their lengths are checked by the table's rules, the others in the
// functions. Load and delete requests are 15 bytes long: 8 of about, 4 of name, 2 unused and 1 of
// type. They end before items, which those two functions must therefore not read.
constexpr rm::Operation kOperations[] = {
    rm::operation<create_context>(M2MB_SSL_CREATE_CTXT),
    rm::operation<create_config>(M2MB_SSL_CREATE_CONFIG,
                                 rm::reads(&NewConfig::suites, &NewConfig::count),
                                 rm::writes(&NewConfig::error)),
    rm::operation<secure_socket>(M2MB_SSL_SECURE_SOCKET, rm::writes(&Secure::error)),
    rm::operation<connect>(M2MB_SSL_CONNECT),
    rm::operation<transfer<m2mb_ssl_write>>(M2MB_SSL_WRITE,
                                            rm::reads(&Transfer::buffer, &Transfer::length)),
    rm::operation<transfer<m2mb_ssl_read>>(M2MB_SSL_READ,
                                           rm::writes(&Transfer::buffer, &Transfer::length)),
    rm::operation<shut_down>(M2MB_SSL_SHUTDOWN),
    rm::operation<delete_context>(M2MB_SSL_DELETE_CTXT),
    rm::operation<delete_config>(M2MB_SSL_DELETE_CONFIG),
    rm::operation<store>(M2MB_SSL_CERT_STORE, kName),
    rm::operation<load>(M2MB_SSL_CERT_LOAD, kName).sized(M2MB_SSL_CERT_NAME_SIZE),
    rm::operation<delete_credential>(M2MB_SSL_CERT_DELETE, kName).sized(M2MB_SSL_CERT_NAME_SIZE),
    rm::unserved(M2MB_SSL_UNSERVED, sizeof(Transfer)),
};
// Has to stay a constant, since it is a template argument of rm::serve.
constexpr rm::Family m2mb_ssl_dispatcher_req_priv = {
    .id = M2MB_FAMILY_SSL,
    .operations = kOperations,
    .response_size = 8,
};

}  // namespace

void m2mb_ssl_register() { rm::serve<m2mb_ssl_dispatcher_req_priv>(); }
