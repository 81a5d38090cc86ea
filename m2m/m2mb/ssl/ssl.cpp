/*
 * Puts the m2mb_ssl calls on top of the TLS layer's dxi_Net_SSL functions. A context wraps one
 * client object of that layer, and a configuration is a checked record of version, authentication
 * and suites. m2mb_ssl_secure_socket joins both with a socket into a connection, which must then
 * go through m2mb_ssl_connect before data is written or read. Credentials are stored by name,
 * apart from contexts, and have to be loaded into a context before a connection can rely on them.
 * Most results of the TLS layer are reduced to 0 or -1, with the reason in the trace.
 */
#include "m2m/m2mb/ssl/ssl.h"

#include <algorithm>
#include <cstdio>
#include <iterator>
#include <span>

#include "dataservices/netservice/ssl/requests/dxi_ssl.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_ssl", TC_SOCKET);

struct M2MB_SSL_CTXT_T {
    // Not 0 in a context that a caller holds, as m2mb_ssl_create_ctxt gives null instead.
    ssl_obj_hndl object;
};

// Filled once by make_config; afterwards only connection and self change. The size is fixed: 12
// bytes up to count, then two words of 4.
struct M2MB_SSL_CONFIG_T {
    std::uint8_t version;
    std::uint8_t authentication;
    // Places in M2MB_SSL_SUITES, not IANA numbers. Those from count on are 0, which is also a
    // valid place, so count must be respected.
    std::uint8_t suites[M2MB_SSL_MOST_SUITES];
    std::uint8_t count;
    ssl_con_hndl connection;  // the latest that was made with it
    // Points to the record itself while it lives and is null once deleted. is_valid tells
    // configurations by it, so a copy at another address does not pass.
    const M2MB_SSL_CONFIG_T* self;
};
static_assert(sizeof(M2MB_SSL_CONFIG_T) == 20);

namespace {

using Config = M2MB_SSL_CONFIG_T;

// Indexed by M2MB_SSL_VERSION, so the order must follow that enumeration: 3 gives kDtls10.
constexpr ssl::Version kVersions[] = {ssl::kTls10, ssl::kTls11, ssl::kTls12, ssl::kDtls10,
                                      ssl::kDtls12};
constexpr std::uint16_t kLargestFragment = 0x4800;

// Fits only calls whose sole success is kOk. A handshake may also end in kAccepted, so
// m2mb_ssl_connect does its own check.
int outcome_of(int result) { return result == ssl::kOk ? M2MB_SSL_OK : M2MB_SSL_FAILED; }

int fail(const char* why, M2MB_SSL_ERROR error = M2MB_SSL_FAILED) {
    TRACE(ERROR, "%s", why);
    return error;
}

// ---- Connections

bool is_valid(const Config* config) { return config != nullptr && config->self == config; }

int make_config(std::uint32_t mode, const std::uint8_t* suites, std::uint32_t count, Config*& out) {
    // A mode of 0x0102 gives version 2, TLS 1.2, and authentication 1. The count is narrowed to a
    // byte here, but the check below uses the full one: 258 would become 2, yet is refused as more
    // than 9.
    Config wanted{std::uint8_t(mode), std::uint8_t(mode >> 8), {}, std::uint8_t(count), 0, nullptr};
    if (count > M2MB_SSL_MOST_SUITES || (count != 0 && suites == nullptr)) {
        return M2MB_SSL_BAD_PARAMETER;
    }
    std::copy_n(suites, count, wanted.suites);
    // The maximum runs over all nine places, and the unused ones are 0 and do no harm. The list
    // has 55 suites, so 54 is the last place accepted.
    if (wanted.version >= std::size(kVersions) ||
        wanted.authentication > M2MB_SSL_SERVER_CLIENT_AUTH ||
        std::ranges::max(wanted.suites) >= std::size(M2MB_SSL_SUITES)) {
        return M2MB_SSL_BAD_PARAMETER;
    }
    // Memory is taken only after all checks, so a refusal has nothing to free.
    out = m2mb::make<Config>().release();
    if (out == nullptr) return M2MB_SSL_FAILED;
    // Has to be the address of the new record, not of wanted, or the copy would never count as
    // valid.
    wanted.self = out;
    *out = wanted;
    return M2MB_SSL_OK;
}

// With as many suites as one record holds, from that one on.
ssl_config settings_of(const Config& config, unsigned first_suite) {
    // Starts with zeros, so the ciphers beyond the last suite stay 0.
    ssl_config settings{};
    settings.version = kVersions[config.version];
    for (unsigned i = first_suite; i < config.count; ++i) {
        if (i - first_suite == std::size(settings.ciphers)) break;
        settings.ciphers[i - first_suite] = M2MB_SSL_SUITES[config.suites[i]];
    }
    // Both kinds of authentication give the same settings here; only M2MB_SSL_NO_AUTH turns the
    // two checks off.
    settings.verify.checks_time = settings.verify.sends_alert =
        config.authentication != M2MB_SSL_NO_AUTH;
    settings.max_fragment = kLargestFragment;
    settings.no_fragment_negotiation = 1;
    return settings;
}

int set_up(ssl_con_hndl connection, const Config& config, int s) {
    unsigned suites = 0;
    // Runs at least once, so a configuration without suites still gets its version and checks set.
    // If a record held five ciphers, nine suites would take two rounds, from 0 and from 5.
    do {
        const ssl_config settings = settings_of(config, suites);
        if (dxi_Net_SSL_Configure(connection, &settings) != ssl::kOk) {
            return fail("m2mb_ssl_create_context ERROR: SSL configure failed ");
        }
        suites += std::size(settings.ciphers);
    } while (suites < config.count);
    if (dxi_Net_SSL_Fd_Set(connection, s) != ssl::kOk) return fail("the socket is refused");
    return M2MB_SSL_OK;
}

// Writes out only on success, so the caller's 0 stays in place after any failure.
int secure(Config* config, const M2MB_SSL_CTXT_T* context, int s, ssl_con_hndl& out) {
    if (!is_valid(config) || context == nullptr) return M2MB_SSL_FAILED;
    // kVersions is indexed with this value further on, so it is checked again here, before use.
    if (config->version >= std::size(kVersions)) {
        return fail("m2mb_ssl_create_context: no TLS ver ", M2MB_SSL_BAD_PARAMETER);
    }
    // Without either, the TLS layer would accept every server.
    if (config->authentication != M2MB_SSL_NO_AUTH &&
        !dxi_Net_SSL_Obj_Holds(context->object, ssl::kCaList) &&
        !dxi_Net_SSL_Obj_Holds(context->object, ssl::kPskTable)) {
        return fail("there is nothing to authenticate the server with");
    }
    // The two DTLS versions come last in the enumeration, so one comparison separates them from
    // TLS.
    const ssl_con_hndl connection = dxi_Net_SSL_Con_New(
        context->object, config->version >= M2MB_SSL_DTLS_1_0 ? ssl::kDtls : ssl::kTls);
    if (connection == 0) return fail("no connection is free");
    // From here on a connection is held, and a failure has to give it back.
    if (const int error = set_up(connection, *config, s)) {
        dxi_Net_SSL_Shutdown(connection);
        return error;
    }
    out = config->connection = connection;
    return M2MB_SSL_OK;
}

const char* reason_of(int handshake) {
    if (handshake == ssl::kBadValidity) return "the certificate has expired, or the clock is wrong";
    if (handshake == ssl::kBadName) return "the host name is not valid";
    if (handshake == ssl::kNotTrusted) return "the certificate is not trusted";
    return "the handshake has failed";
}

// ---- Credentials

// 0, which the store refuses, for an unknown type.
std::uint8_t store_type_of(std::uint8_t type) {
    // The order is that of M2MB_SSL_CERT_TYPE, whose values are the index.
    constexpr ssl::StoreType kTypes[] = {ssl::kCaList, ssl::kCertificate, ssl::kPskTable};
    return type < std::size(kTypes) ? kTypes[type] : 0;
}

void trace_beginning(const ssl_ca_input& certificate) {
    constexpr std::uint32_t kShown = 24;
    // Room for 24 bytes as 48 digits and the closing zero that each sprintf writes.
    char digits[2 * kShown + 1] = "";
    const auto* bytes = static_cast<const std::uint8_t*>(certificate.data);
    for (std::uint32_t i = 0; i < std::min(certificate.length, kShown); ++i) {
        std::sprintf(digits + 2 * i, "%02X", bytes[i]);
    }
    TRACE(DEBUG, "CA certificate of %u bytes: %s", unsigned(certificate.length), digits);
}

bool is_sound(const ssl_ca_list_input& list) {
    // The count is checked before the loop, which would otherwise run past the entries.
    if (list.count == 0 || list.count > ssl::kMostCaInputs) return false;
    for (const ssl_ca_input* entry : std::span(list.entries, list.count)) {
        if (entry == nullptr || entry->data == nullptr || entry->length == 0) return false;
        trace_beginning(*entry);
    }
    return true;
}

int store(std::uint8_t type, const void* input, const char* name) {
    const ssl_store_request request{store_type_of(type), input};
    return outcome_of(dxi_Net_SSL_Cert_Convert_And_Store(&request, name));
}

}  // namespace

M2MB_SSL_CTXT_T* m2mb_ssl_create_ctxt() {
    auto context = m2mb::make<M2MB_SSL_CTXT_T>();
    if (context == nullptr) return nullptr;
    context->object = dxi_Net_SSL_Obj_New(ssl::kClient);
    // If the TLS layer has no object to give, the record is freed on return by its owner, since
    // release is not reached.
    return context->object != 0 ? context.release() : nullptr;
}

void m2mb_ssl_delete_ctxt(M2MB_SSL_CTXT_T* context) {
    if (context == nullptr) return;
    // The object goes first, as its handle is in the record.
    dxi_Net_SSL_Obj_Free(context->object);
    m2mb_os_free(context);
}

Config* m2mb_ssl_create_config(std::uint32_t mode, const std::uint8_t* suites, std::uint32_t count,
                               int* error) {
    Config* config = nullptr;
    const int outcome = make_config(mode, suites, count, config);
    // Written on success too, so the caller need not clear it beforehand.
    if (error != nullptr) *error = outcome;
    return config;
}

// Despite its name it takes a configuration. self is cleared before the memory is given back, so
// that the record no longer carries the mark of a live one.
int m2mb_ssl_delete_context(Config* config) {
    if (!is_valid(config)) return M2MB_SSL_FAILED;
    config->self = nullptr;
    m2mb_os_free(config);
    return M2MB_SSL_OK;
}

M2MB_SSL_CONNECTION m2mb_ssl_secure_socket(Config* config, M2MB_SSL_CTXT_T* context, int s,
                                           int* error) {
    ssl_con_hndl connection = 0;
    const int outcome = secure(config, context, s, connection);
    if (error != nullptr) *error = outcome;
    return connection;
}

int m2mb_ssl_connect(M2MB_SSL_CONNECTION connection) {
    const int result = dxi_Net_SSL_Connect(connection);
    if (result == ssl::kOk || result == ssl::kAccepted) return M2MB_SSL_OK;
    TRACE(ERROR, "m2mb_ssl_connect: %s (%d)", reason_of(result), result);
    // The caller must not shut down or use this connection again. The module family drops its
    // handle for the same reason.
    dxi_Net_SSL_Shutdown(connection);
    return M2MB_SSL_FAILED;
}

int m2mb_ssl_write(M2MB_SSL_CONNECTION connection, const void* data, std::uint32_t length) {
    return dxi_Net_SSL_Write(connection, data, length);
}

// If the server sends "abc" and ends in order, successive reads give 3, then 0 once, then -1. The
// end is asked for only when no data came, so what arrived before it is delivered first.
int m2mb_ssl_read(M2MB_SSL_CONNECTION connection, void* buffer, std::uint32_t length) {
    const int count = dxi_Net_SSL_Read(connection, buffer, length);
    if (count > 0) return count;
    if (dxi_Net_SSL_Take_End(connection)) return 0;
    // A bare 0 without an orderly end becomes -1, or a connection that was cut off would look
    // complete.
    return count == 0 ? M2MB_SSL_FAILED : count;
}

int m2mb_ssl_shutdown(M2MB_SSL_CONNECTION connection) { return dxi_Net_SSL_Shutdown(connection); }

int m2mb_ssl_expect_host(M2MB_SSL_CONNECTION connection, const char* host) {
    return outcome_of(dxi_Net_SSL_Expect_Host(connection, host));
}

int m2mb_ssl_cert_store(std::uint8_t type, const M2MB_SSL_ITEMS_T& items, const char* name) {
    // The type says which member of the union is filled, and only that one may be read. Only the
    // CA list is inspected here; the other two go to the TLS layer as they are.
    switch (type) {
        case M2MB_SSL_CA_LIST:
            if (!is_sound(items.ca_list)) return fail("m2mb_ssl_cert_store: bad CA entry");
            return store(type, &items.ca_list, name);
        case M2MB_SSL_CERTIFICATE:
            return store(type, &items.certificate, name);
        case M2MB_SSL_PSK_TABLE: {
            const ssl_bytes_input table{items.psk_table.length, items.psk_table.data};
            return store(type, &table, name);
        }
        default:
            return fail("m2mb_ssl_cert_store: certInfo type check fail");
    }
}

int m2mb_ssl_cert_load(M2MB_SSL_CTXT_T* context, std::uint8_t type, const char* name) {
    // Checked here because the object is read from the record. An unknown type is left to the TLS
    // layer, which gets it as 0.
    if (context == nullptr) return M2MB_SSL_FAILED;
    return outcome_of(dxi_Net_SSL_Cert_Load(context->object, store_type_of(type), name));
}

int m2mb_ssl_cert_delete(std::uint8_t type, const char* name) {
    return outcome_of(dxi_Net_SSL_Cert_Delete(name, store_type_of(type)));
}
