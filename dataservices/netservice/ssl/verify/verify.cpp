/*
 * Decides whether a peer's certificate chain is accepted, and answers with a result and, if the
 * policy wants one, the TLS alert to send. ssl_cert_verify gathers separate verdicts on trust,
 * name and validity, and only then combines them. The name is compared with the first certificate
 * alone, through ssl_cert_match_name, while validity is asked of the whole chain. Whether the
 * chain leads to a known CA is not worked out here but comes ready in the peer.
 */
#include "dataservices/netservice/ssl/verify/verify.h"

#include <algorithm>
#include <cstring>

#include "core/services/msg/msg.h"
#include "core/services/time/calendar/calendar.h"
#include "core/services/time/time.h"
#include "dataservices/netservice/iface/address.h"
#include "dataservices/netservice/ssl/verify/uri.h"

using namespace ssl;

namespace {

bool same(const char* a, const char* b) { return ::strcasecmp(a, b) == 0; }

// One label takes the place of the star.
bool wildcard_covers(const char* pattern, const char* name) {
    const char* dot = std::strchr(name, '.');
    return std::string_view(pattern).starts_with("*.") && dot != nullptr && dot != name &&
           !is_address_literal(name) && same(pattern + 1, dot);
}

bool common_name_matches(const char* common_name, const char* name) {
    MSG_TEXT(kMsgLow, "sslVal CN=%s, name=%s\n", common_name, name);
    if (same(common_name, name)) return true;
    if (is_address_literal(name)) {
        char buffer[64];
        const char* host = connection_parse_uri(common_name, buffer);
        if (host != nullptr && same(host, name)) return true;
    }
    // Unlike an entry of the DNS names, a common name "*.a.com" also matches the bare "a.com".
    const bool is_wildcard = std::string_view(common_name).starts_with("*.");
    return (is_wildcard && same(common_name + 2, name)) || wildcard_covers(common_name, name);
}

bool entry_matches(const std::string& entry, const char* name) {
    MSG_TEXT(kMsgLow, "sslVal %s\n", entry.c_str());
    return same(entry.c_str(), name);
}

bool host_matches(const std::string& uri, const char* name) {
    MSG_TEXT(kMsgLow, "sslVal subjectAltURI: %s\n", uri.c_str());
    char buffer[64];
    const char* host = connection_parse_uri(uri.c_str(), buffer);
    if (host == nullptr) return false;
    MSG_TEXT(kMsgLow, "sslVal host:%s\n", host);
    return same(host, name);
}

bool names_address(const tls::Certificate& certificate, const char* name) {
    // Has room for the larger kind of address. An entry matches only in its full length, so an
    // IPv4 address is not found at the start of an IPv6 entry.
    std::uint8_t address[sizeof(ip6_addr)];
    const auto is_it = [&](std::size_t size) {
        return std::ranges::any_of(certificate.addresses, [&](const auto& entry) {
            return std::ranges::equal(entry, std::span(address, size));
        });
    };
    return (net::inet_pton(net::kIpv4, name, address) == 0 && is_it(sizeof(ip_addr))) ||
           (net::inet_pton(net::kIpv6, name, address) == 0 && is_it(sizeof(ip6_addr)));
}

tls::Time time_at(std::uint32_t seconds) {
    time_julian_type time;
    time_jul_from_secs(seconds, &time);
    return {time.year, time.month, time.day, time.hour, time.minute, time.second};
}

bool is_chain_valid(std::span<const tls::Certificate> chain, std::uint8_t policy) {
    const std::uint32_t build = time_of_build();
    // A clock behind the time of the build cannot have been set. The end of validity is then
    // compared with the build time, and the beginning is not looked at.
    const bool is_unset = policy == kTimeMayBeUnset && time_get_secs() < build;
    bool is_valid = true;
    // Goes on after an expired certificate, so that the log shows each one.
    for (const tls::Certificate& certificate : chain) {
        MSG(kMsgLow, "Certificate SN:");
        for (const std::uint8_t byte : certificate.serial) MSG(kMsgLow, "%2x", byte);
        if (is_unset ? certificate.not_after >= time_at(build)
                     : ssl_cert_check_validity(certificate)) {
            continue;
        }
        MSG(kMsgError, " Expired");
        is_valid = false;
    }
    return is_valid;
}

Verdict with_alert(Result result, bool is_valid, const ssl_verify_policy& policy) {
    if (result == kAccepted || policy.sends_alert != 1) return {result};
    // Expiry takes precedence in the alert: an untrusted chain that has also expired reports
    // kCertificateExpired.
    return {result, is_valid ? tls::Alert::kBadCertificate : tls::Alert::kCertificateExpired};
}

}  // namespace

bool ssl::is_address_literal(const char* name) {
    ip6_addr address;
    return net::inet_pton(net::kIpv4, name, &address) == 0 ||
           net::inet_pton(net::kIpv6, name, &address) == 0;
}

Verdict ssl_cert_verify(const Peer& peer, const ssl_verify_policy& policy, const char* name) {
    if (peer.is_resumed) return {kAccepted};
    if (peer.chain.empty()) {
        MSG(kMsgError, "sslVal empty CI\n");
        return with_alert(kNotTrusted, true, policy);
    }
    const bool checks_time = policy.checks_time == 1 || policy.checks_time == kTimeMayBeUnset;
    // Without a CA list trust is not asked for, and the peer's own flag does not count.
    const bool is_trusted = !peer.has_ca_list || peer.is_trusted;
    const bool is_named = !policy.checks_name || ssl_cert_match_name(peer.chain.front(), name);
    const bool is_valid = !checks_time || is_chain_valid(peer.chain, policy.checks_time);

    // Rows are is_named, columns is_valid. A single failure gets its own result; both together
    // give kNotTrusted, as does missing trust whatever the rest.
    constexpr Result kByNameAndValidity[2][2] = {{kNotTrusted, kBadName},
                                                 {kBadValidity, kAccepted}};
    const Result result = is_trusted ? kByNameAndValidity[is_named][is_valid] : kNotTrusted;
    // A blank in place of a letter tells that this check was not asked for, so the 1 behind it
    // proves nothing.
    MSG(kMsgHigh, "sslVal %d %c%d %c%d %c%d\n", result, peer.has_ca_list ? 'C' : ' ', is_trusted,
        policy.checks_name ? 'N' : ' ', is_named, checks_time ? 'T' : ' ', is_valid);
    MSG(kMsgHigh, "sslVal%d\n", is_valid);
    return with_alert(result, is_valid, policy);
}

bool ssl_cert_match_name(const tls::Certificate& certificate, const char* name) {
    // With no name to compare, having a common name is enough.
    if (name == nullptr || *name == '\0') return certificate.common_name.has_value();
    if (certificate.common_name && common_name_matches(certificate.common_name->c_str(), name)) {
        return true;
    }
    const auto as_a_whole = [name](const std::string& entry) { return entry_matches(entry, name); };
    // Used only when the name is an address; for a host name a URI has to match as a whole.
    const auto by_host = [name](const std::string& uri) { return host_matches(uri, name); };
    const auto by_label = [name](const std::string& entry) {
        return wildcard_covers(entry.c_str(), name);
    };
    return std::ranges::any_of(certificate.dns_names, as_a_whole) ||
           std::ranges::any_of(certificate.dns_names, by_label) ||
           names_address(certificate, name) || std::ranges::any_of(certificate.uris, as_a_whole) ||
           (is_address_literal(name) && std::ranges::any_of(certificate.uris, by_host));
}

bool ssl_cert_check_validity(const tls::Certificate& certificate) {
    const tls::Time time = time_at(time_get_secs());
    const tls::Time& to = certificate.not_after;
    MSG(kMsgLow, "sslVal: timeTo %d-%02d-%02d %02d:%02d:%02u\n", to.year, to.month, to.day, to.hour,
        to.minute, to.second);
    // Both ends belong to the validity: it holds in the very second of not_before and of
    // not_after.
    if (time > to) return false;
    const tls::Time& from = certificate.not_before;
    MSG(kMsgLow, "sslVal: timeFrom %d-%02d-%02d %02d:%02d:%02u\n", from.year, from.month, from.day,
        from.hour, from.minute, from.second);
    return time >= from;
}

int ssl_cert_get_identifier(const tls::Certificate* certificate, ssl_identifier* identifier) {
    if (certificate == nullptr || identifier == nullptr) {
        MSG(kMsgError, "Idenitifer is NULL");
        return kFailed;
    }
    *identifier = {};
    std::string names;
    const auto take = [&](ssl_identifier::Kind kind, std::span<const std::string> entries) {
        // Only the first kind that has entries is taken, so DNS names go before URIs, and the
        // common name is the last resort.
        if (!names.empty() || entries.empty()) return;
        identifier->kind = kind;
        // Each entry keeps its own terminator: "a.com" and "b" make 8 bytes.
        for (const std::string& entry : entries) names += entry + '\0';
    };
    take(ssl_identifier::kDnsNames, certificate->dns_names);
    take(ssl_identifier::kUris, certificate->uris);
    if (certificate->common_name)
        take(ssl_identifier::kCommonName, {&*certificate->common_name, 1});

    // What does not fit into value is cut off, and a certificate without any name ends in kFailed.
    const int size = names.copy(identifier->value, sizeof identifier->value);
    const int status = size != 0 ? kOk : kFailed;
    MSG(kMsgLow, "SSL: Get Idenitifer - Type:%d, size:%d, status: %d", identifier->kind, size,
        status);
    return status;
}
