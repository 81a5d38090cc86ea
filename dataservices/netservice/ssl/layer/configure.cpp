#include <algorithm>
#include <cstdio>
#include <cstring>

#include "dataservices/netservice/ssl/layer/inner.h"
#include "dataservices/netservice/ssl/verify/verify.h"

using namespace ssl;

namespace {

struct VersionCode {
    Version code;
    Protocol protocol;
    std::uint16_t on_wire;
};
constexpr VersionCode kVersions[] = {
    {kTls10, kTls, tls::kTls10},    {kTls11, kTls, tls::kTls11},    {kTls12, kTls, tls::kTls12},
    {kDtls10, kDtls, tls::kDtls10}, {kDtls12, kDtls, tls::kDtls12},
};
constexpr std::uint16_t kNegotiableFragments[] = {512, 1024, 2048, 4096};

int set_version(Connection& con, std::uint8_t code) {
    const VersionCode* row = std::ranges::find(kVersions, code, &VersionCode::code);
    if (row == std::end(kVersions) || row->protocol != con.protocol) {
        MSG(kMsgError, "SSL: unsupported protocol[%d] and protocol version[0x%x]", con.protocol,
            code);
        return kBadArgument;
    }
    return con.kit->set_version(row->on_wire) ? kOk : kBadArgument;
}

int set_fragment(Connection& con, const ssl_config& config) {
    if (con.object->is_client()) {
        const bool negotiates = config.no_fragment_negotiation == 0;
        if (negotiates && std::ranges::count(kNegotiableFragments, config.max_fragment) == 0) {
            return kBadArgument;
        }
        con.negotiates_fragment = negotiates;
    }
    con.max_fragment = config.max_fragment;
    return kOk;
}

int SSL_set_sni(Connection& con, std::string_view name) {
    if (!con.object->is_client() || name.empty()) return kBadArgument;
    Path copy = "";
    if (name.size() >= sizeof copy) return kFailed;
    name.copy(copy, name.size());
    if (is_address_literal(copy)) {  // it is left out
        MSG_TEXT(kMsgHigh, "SNI name should not be IPv4/v6 literal %s\n", copy);
        return kOk;
    }
    if (!con.kit->set_server_name(copy)) return kFailed;
    std::strcpy(con.server_name, copy);
    return kOk;
}

int set_session_name(Connection& con, const char* text, std::uint32_t length) {
    const std::string_view name(text, ::strnlen(text, sizeof con.session_name));
    if (name.size() > length || name.size() == sizeof con.session_name || !is_plain_name(name)) {
        return kBadArgument;
    }
    con.session_name[name.copy(con.session_name, name.size())] = '\0';
    return kOk;
}

int set_number(Connection& con, std::uint8_t option, std::uint32_t number) {
    if (option == kSessionLifetime && number <= kLongestLifetimeS) {
        con.session_lifetime_s = number;
        MSG(kMsgHigh, "SSL_Set_Extended_Option/session-lifetime: %d\n", number);
    } else if (option == kHandshakeTimeout && number >= 1 && number <= kLongestHandshakeS) {
        con.handshake_timeout_ms = number * 1000;
    } else if (option == kNoCloseNotify && number <= 1) {
        con.sends_close_notify = number == 0;
        MSG(kMsgHigh, "SSL_Set_Extended_Option/disable_close_notify: %d\n", number);
    } else {
        return kBadArgument;
    }
    return kOk;
}

}  // namespace

int SSL_configure(ssl_con_hndl handle, const ssl_config* config) {
    const net::Locked locked;
    const Shared<Connection> con = find_connection(handle);
    if (!con || config == nullptr) return kBadArgument;

    if (config->version != 0 && con->object->is_client()) {
        if (const int failed = set_version(*con, config->version)) return failed;
    }
    for (const std::uint16_t id : config->ciphers) {
        if (id != 0 && !con->kit->add_suite(id)) return kBadArgument;
    }
    if (config->max_fragment != 0) {
        if (const int failed = set_fragment(*con, *config)) return failed;
    }
    if (config->server_name != nullptr && config->server_name_length != 0) {
        const char* const name = config->server_name;
        const int failed = SSL_set_sni(*con, {name, ::strnlen(name, config->server_name_length)});
        if (failed != kOk) return failed;
    }
    con->policy = config->verify;
    const auto& name = config->verify.match_name;  // may be without a zero
    std::snprintf(con->expected_name, sizeof con->expected_name, "%.*s", int(sizeof name), name);
    return kOk;
}

int SSL_set_extended_option(ssl_con_hndl handle, std::uint8_t option, const void* value,
                            std::uint32_t length) {
    const net::Locked locked;
    const Shared<Connection> con = find_connection(handle);
    if (!con || value == nullptr) return kBadArgument;
    if (option == kSessionName)
        return set_session_name(*con, static_cast<const char*>(value), length);
    std::uint32_t number;
    if (!ByteReader(value, length).copy(&number, sizeof number)) return kBadArgument;
    return set_number(*con, option, number);
}

int SSL_expect_host(ssl_con_hndl handle, const char* host) {
    const net::Locked locked;
    const Shared<Connection> con = find_connection(handle);
    if (!con || host == nullptr) return kBadArgument;
    if (std::strlen(host) >= sizeof con->expected_name) return kBadArgument;
    if (*host != '\0' && con->server_name[0] == '\0') {
        if (const int failed = SSL_set_sni(*con, host)) return failed;
    }
    if (con->policy.checks_name || !con->object->ca_list) return kOk;
    if (*host == '\0') return kBadArgument;
    con->policy.checks_name = 1;
    std::strcpy(con->expected_name, host);
    con->session_name[0] = '\0';  // its sessions belong to the host
    return kOk;
}
