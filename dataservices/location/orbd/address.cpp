#include "dataservices/location/orbd/address.h"

#include <charconv>

#include "dataservices/location/task/log.h"

IOTAPP_LOG_SOURCE("OrbdDataRequest");

namespace geon_orbd {
namespace {

constexpr std::size_t kNone = std::string_view::npos;
constexpr std::uint16_t kHttpPort = 80, kHttpsPort = 443;

std::string_view trimmed(std::string_view text) {
    constexpr std::string_view kBlanks = " \t\n\v\f\r";
    text.remove_prefix(std::min(text.find_first_not_of(kBlanks), text.size()));
    return text.substr(0, text.find_last_not_of(kBlanks) + 1);
}

// Such a character would end the request's line.
bool has_blank(std::string_view text) {
    return std::ranges::any_of(text, [](unsigned char character) { return character <= ' '; });
}

bool read_port(std::string_view text, std::uint16_t* port) {
    const auto [end, error] = std::from_chars(text.begin(), text.end(), *port);
    return error == std::errc{} && end == text.end() && *port != 0;
}

bool forced(bool is_secure, const OrbdConfig& config) {
    if (config.forceHttp && config.forceHttps) {
        LOC_LOG(ERROR, "invalid configuration: ORBD_FORCE_HTTP and ORBD_FORCE_HTTPS are both set");
    } else if (is_secure ? config.forceHttp : config.forceHttps) {
        is_secure = !is_secure;
        LOC_LOG(HIGH, "Enforcing isSecure: %d", is_secure);
    }
    return is_secure;
}

const char* duration_suffix(std::uint32_t hours) {
    if (hours == 24) return "_24h";
    if (hours == 168) return "";
    if (hours != 72)
        LOC_LOG(ERROR, "Invalid file duration in config %d days, default to 3 days",
                int(hours / 24));
    return "_72h";
}

void write_with_duration(Text& out, std::string_view path, std::uint32_t hours) {
    const std::size_t dot = path.find('.');
    if (dot != kNone) {
        out << path.substr(0, dot) << duration_suffix(hours) << path.substr(dot);
    } else {
        out << path;
        LOC_LOG(HIGH, "No . char in fileName [%s]", out.c_str());
    }
}

}  // namespace

Region regionOf(std::string_view path, const OrbdConfig& config) {
    constexpr std::string_view kStem = "orbd3";
    if (!config.urlRegionUpdate) {
        LOC_LOG(MEDIUM, "ORBD URL region update not allowed by config.");
        return Region::kUnknown;
    }
    const std::size_t stem = path.find(kStem), dot = path.find('.', stem);
    if (dot == kNone) {
        LOC_LOG(HIGH, "path unexpected [%.*s]", int(path.size()), path.data());
        return Region::kUnknown;
    }
    return path.find_first_of("bc", stem + kStem.size()) < dot ? Region::kSecure : Region::kPlain;
}

Status Address::read(std::string_view url, DownloadType type, Region region,
                     const OrbdConfig& config) {
    url = trimmed(url);
    const int length = url.size();
    LOC_LOG(HIGH, "download from %.*s...", length, url.data());
    isSecure = url.starts_with(kHttps);
    if (!isSecure && !url.starts_with(kHttp)) {
        LOC_LOG(ERROR, "unsupported url %.*s", length, url.data());
        return Status::kBadUrl;
    }
    const std::string_view rest = url.substr((isSecure ? kHttps : kHttp).size());
    const std::string_view server = rest.substr(0, rest.find('/')),
                           file = rest.substr(server.size());
    const std::string_view name = server.substr(0, server.find(':'));
    if (file.empty() || name.empty() || has_blank(rest) ||
        (name != server && !read_port(server.substr(name.size() + 1), &port))) {
        LOC_LOG(ERROR, "invalid url %.*s", length, url.data());
        return Status::kBadUrl;
    }

    const bool is_assistance = type == DownloadType::kAssistance;
    if (is_assistance || region == Region::kUnknown) region = regionOf(file, config);
    isSecure = forced(isSecure, config) || region == Region::kSecure;
    if (port == 0) port = isSecure ? kHttpsPort : kHttpPort;
    host << name;
    if (is_assistance && config.urlDurationUpdate) {
        write_with_duration(path, file, config.fileDurationHours());
    } else {
        path << file;
    }
    LOC_LOG(HIGH, "FINAL hostname:%s port:%d path:%s", host.c_str(), port, path.c_str());
    return host.ok() && path.ok() ? Status::kSuccess : Status::kNoMemory;
}

}  // namespace geon_orbd
