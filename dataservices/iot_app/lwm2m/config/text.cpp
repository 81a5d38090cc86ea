#include <algorithm>
#include <cctype>
#include <charconv>

#include "core/storage/efs/efs.h"
#include "dataservices/iot_app/lwm2m/config/config.h"
#include "dataservices/iot_app/lwm2m/config/inner.h"
#include "dataservices/iot_app/lwm2m/support/support.h"

IOTAPP_LOG_SOURCE("lwm2m_config");

namespace lwm2m_client {
namespace {

bool is_word(std::string_view text, std::string_view lower_case) {
    return std::ranges::equal(text, lower_case,
                              [](unsigned char a, char b) { return std::tolower(a) == b; });
}

}  // namespace

heap::Ptr<char> read_text_file(const char* path) {
    efs_stat_buf status;
    if (efs_stat(path, &status) != 0 || status.size == 0) {
        LWM2M_LOG(ERROR, "access %s failure", path);
        return nullptr;
    }
    heap::Ptr<char> text(static_cast<char*>(lwm2m_calloc(status.size + 1, 1)));
    if (text == nullptr) {
        LWM2M_LOG(ERROR, "malloc memory failure for read config file!!");
        return nullptr;
    }
    const int file = efs_open(path, kEfsRead);
    if (file < 0) {
        LWM2M_LOG(ERROR, "Failed to open config file!!");
        return nullptr;
    }
    const int length = efs_read(file, text.get(), status.size);
    efs_close(file);
    if (length <= 0) {
        LWM2M_LOG(ERROR, "Failed to read from config file!!");
        return nullptr;
    }
    return text;
}

std::string_view skip_blanks(std::string_view text) {
    return text.substr(std::min(text.find_first_not_of(" \t\r\n"), text.size()));
}

std::optional<std::uint32_t> read_number(std::string_view text) {
    text = skip_blanks(text);
    if (text.starts_with('+')) text.remove_prefix(1);
    std::uint32_t number;
    if (std::from_chars(text.begin(), text.end(), number).ec != std::errc()) return std::nullopt;
    return number;
}

bool read_flag(std::string_view text) {
    text = skip_blanks(text);
    if (text.starts_with('-') || text.starts_with('+')) text.remove_prefix(1);
    const std::size_t first = text.find_first_not_of('0');
    return first != text.npos && text[first] >= '1' && text[first] <= '9';
}

std::uint8_t read_family(std::string_view text) {
    return is_word(text, "v6") ? kIpv6 : is_word(text, "v4v6") ? kDualIp : kIpv4;
}

Bindings read_bindings(std::string_view text) {
    const bool both = is_word(text, "ip_nonip");
    return {both || is_word(text, "ip"), both || is_word(text, "nonip")};
}

}  // namespace lwm2m_client
