#include "m2m/lwm2m/objects/firmware/address.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstring>

#include "m2m/lwm2m/base/trace.h"

TRACE_SOURCE("brant_firmware_object", TC_LWM2M);

namespace lwm2m::firmware {
namespace {

constexpr std::uint16_t kHttpPort = 80, kHttpsPort = 443;

constexpr Scheme kSchemes[] = {
    {kCoap, "coap://"},   {kCoaps, "coaps://"}, {kHttp, "http://"},
    {kHttps, "https://"}, {kFtp, "ftp://"},
};

// Up to the first of these characters, which stays in the text.
std::string_view take_until(std::string_view& text, std::string_view ends) {
    const std::string_view taken = text.substr(0, text.find_first_of(ends));
    text.remove_prefix(taken.size());
    return taken;
}

bool skip(std::string_view& text, char character) {
    if (!text.starts_with(character)) return false;
    text.remove_prefix(1);
    return true;
}

// What follows the scheme, up to white space: that would end the line of a request.
std::string_view rest_of(std::string_view uri) {
    uri.remove_prefix(std::strlen(scheme_of(uri).prefix));
    return take_until(uri, " \t\n\v\f\r");
}

bool take_port(std::string_view& text, std::uint16_t* port) {
    const std::string_view digits = take_until(text, "/");
    const char* end = digits.data() + digits.size();
    const auto result = std::from_chars(digits.data(), end, *port);
    return result.ec == std::errc() && result.ptr == end && *port != 0;
}

template <std::size_t kSize>
void copy(std::string_view text, char (&out)[kSize]) {
    out[text.copy(out, kSize - 1)] = '\0';
}

}  // namespace

Scheme scheme_of(std::string_view uri) {
    const auto* found = std::ranges::find_if(
        kSchemes, [&](const Scheme& scheme) { return uri.starts_with(scheme.prefix); });
    return found != std::end(kSchemes) ? *found : Scheme{kNoProtocol, ""};
}

bool parse_http(std::string_view uri, M2MB_FOTA_HTTP_T* request) {
    const bool is_secure = scheme_of(uri).protocol == kHttps;
    std::string_view rest = rest_of(uri);
    const std::string_view host = take_until(rest, ":/");
    std::uint16_t port = is_secure ? kHttpsPort : kHttpPort;
    if (host.empty() || (skip(rest, ':') && !take_port(rest, &port)) || rest.size() < sizeof "/") {
        request->host[0] = request->path[0] = '\0';
        request->port = 0;
        return false;
    }
    copy(host, request->host);
    copy(rest, request->path);
    request->port = port;
    request->use_tls = is_secure;
    // What follows may be the right to read the package.
    const int shown = std::strcspn(request->path, "?");
    AGENT_TRACE(DEBUG, "URI Parser: Addr %s Port %d RESOURCE %.*s SSL %d", request->host, port,
                shown, request->path, is_secure);
    return true;
}

bool parse_ftp(std::string_view uri, M2MB_FOTA_FTP_T* request) {
    std::string_view rest = rest_of(uri);
    const std::string_view user = take_until(rest, ":");
    skip(rest, ':');
    const std::string_view password = take_until(rest, "@");
    skip(rest, '@');
    if (user.empty() || password.empty() || rest.empty()) {
        request->url[0] = request->user[0] = request->password[0] = '\0';
        return false;
    }
    copy(user, request->user);
    copy(password, request->password);
    std::snprintf(request->url, sizeof request->url, "ftp://%.*s", static_cast<int>(rest.size()),
                  rest.data());
    return true;
}

}  // namespace lwm2m::firmware
