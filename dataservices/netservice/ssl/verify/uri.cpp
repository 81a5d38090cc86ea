/*
 * Cuts the host out of a CoAP URI in place: the identifier is copied into the caller's buffer, the
 * scheme is stepped over, and a terminator overwrites the end of the host, so the result lives
 * only as long as that buffer.
 */
#include "dataservices/netservice/ssl/verify/uri.h"

#include <cstdio>
#include <cstring>
#include <string_view>

#include "core/services/msg/msg.h"

namespace {

char* behind_scheme(char* uri) {
    for (const std::string_view scheme : {"coaps://", "coap://"}) {
        if (std::string_view(uri).starts_with(scheme)) return uri + scheme.size();
    }
    return nullptr;
}

char* cut_host(char* text) {
    if (text == nullptr || *text == '\0') return nullptr;
    // Brackets keep the colons of an IPv6 address from ending the host: "[::1]:5683" gives "::1".
    const bool has_brackets = *text == '[';
    char* end = std::strchr(text, has_brackets ? ']' : ':');
    if (end == nullptr) return has_brackets ? nullptr : text;
    *end = '\0';
    return has_brackets ? text + 1 : text;
}

}  // namespace

const char* connection_parse_uri(const char* identifier, char (&buffer)[64]) {
    std::snprintf(buffer, sizeof buffer, "%.63s", identifier != nullptr ? identifier : "");
    const char* host = cut_host(behind_scheme(buffer));
    if (host == nullptr) {
        MSG(kMsgError, "COAP: host parsing from identifier is failed");
        return nullptr;
    }
    MSG_TEXT(kMsgLow, "COAP_LOG_INFO: Identifier %s\r\n", host);
    return host;
}
