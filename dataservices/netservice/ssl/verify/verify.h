// What a client makes of the server's certificate, and whom a certificate names.
#pragma once

#include <optional>
#include <span>

#include "dataservices/netservice/ssl/ssl.h"
#include "platform/tls/tls.h"

namespace ssl {

struct Peer {
    bool is_resumed;
    std::span<const tls::Certificate> chain;  // its own first
    bool has_ca_list;
    bool is_trusted;  // by that list
};

struct Verdict {
    Result result;
    std::optional<tls::Alert::Description> alert = {};  // to be sent as a fatal one
};

bool is_address_literal(const char* name);

}  // namespace ssl

// `name` in place of the policy's own, which is too short for some hosts.
ssl::Verdict ssl_cert_verify(const ssl::Peer& peer, const ssl_verify_policy& policy,
                             const char* name);

// Letter case is ignored. In a DNS name "*.b.c" stands for "a.b.c", in a common name also for
// "b.c". An address is that of an address entry, or stands as text in any other. Any common name
// matches an empty or missing `name`.
bool ssl_cert_match_name(const tls::Certificate& certificate, const char* name);
// By the time of day; the first and the last second count.
bool ssl_cert_check_validity(const tls::Certificate& certificate);

// Its DNS names, else its URIs, else its common name. 0; -1 when it has none of them.
int ssl_cert_get_identifier(const tls::Certificate* certificate, ssl_identifier* identifier);
