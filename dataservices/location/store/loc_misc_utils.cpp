#include "dataservices/location/store/loc_misc_utils.h"

#include <cctype>
#include <cstdio>

#include "dataservices/location/store/store.h"
#include "dataservices/location/task/log.h"

IOTAPP_LOG_SOURCE("loc_misc_utils");

namespace {

constexpr std::size_t kNone = std::string_view::npos;
constexpr std::size_t kMostDigits = 19, kMostIntDigits = 10;

bool is_digit(char character) { return character >= '0' && character <= '9'; }

bool take(std::string_view& text, char character) {
    if (!text.starts_with(character)) return false;
    text.remove_prefix(1);
    return true;
}

std::string_view skip(std::string_view text, std::string_view characters) {
    return text.substr(std::min(text.find_first_not_of(characters), text.size()));
}

bool starts_in_any_case(std::string_view text, std::string_view start) {
    return std::ranges::equal(
        text.substr(0, start.size()), start,
        [](unsigned char a, unsigned char b) { return std::tolower(a) == std::tolower(b); });
}

}  // namespace

std::string_view loc_util_trim(std::string_view text) {
    std::string_view inner = skip(text, kLocBlanks);
    inner = inner.substr(0, inner.find_last_not_of(kLocBlanks) + 1);
    if (inner.size() != text.size()) {
        LOC_LOG(LOW, "Trimmed spaces from [%.*s]", int(text.size()), text.data());
    }
    return inner;
}

std::optional<std::string_view> loc_util_http_header_value(std::string_view name,
                                                           std::string_view header) {
    header = header.substr(0, header.find("\r\n\r\n"));
    while (!starts_in_any_case(header, name)) {
        const std::size_t end = header.find('\n');
        if (end == kNone) return std::nullopt;
        header.remove_prefix(end + 1);
    }
    const std::string_view rest = skip(header.substr(name.size()), " \t");
    const auto end =
        std::ranges::find_if(rest, [](unsigned char c) { return c <= ' ' || c == 0x7F; });
    if (end == rest.begin()) return std::nullopt;
    return std::string_view(rest.begin(), end);
}

int loc_util_split_string(std::string_view text, std::span<std::string_view> fields,
                          char delimiter) {
    if (fields.empty()) return -1;
    int count = 0;
    for (std::string_view& field : fields) {
        field = text.substr(0, text.find(delimiter));
        ++count;
        text.remove_prefix(field.size());
        if (!take(text, delimiter)) break;
    }
    return count;
}

std::uint64_t loc_util_string_to_uint64(std::string_view text) {
    std::uint64_t number = 0;
    for (const char digit : text.substr(0, kMostDigits)) {
        if (!is_digit(digit)) return 0;
        number = number * 10 + (digit - '0');
    }
    return number;
}

double loc_util_string_to_double(std::string_view text) {
    text = text.substr(0, kMostDigits);
    const bool is_negative = take(text, '-');
    if (!is_negative) take(text, '+');
    double digits = 0, scale = 1;
    bool is_fraction = false;
    for (const char character : text) {
        if (character == '.' && !std::exchange(is_fraction, true)) continue;
        if (!is_digit(character)) return 0;
        digits = digits * 10 + (character - '0');
        if (is_fraction) scale *= 10;
    }
    return (is_negative ? -digits : digits) / scale;
}

std::int32_t loc_util_string_to_int(std::string_view text) {
    text = skip(text, kLocBlanks);
    const bool is_negative = take(text, '-');
    std::uint32_t number = 0;
    for (const char digit : text.substr(0, kMostIntDigits)) {
        if (!is_digit(digit)) break;
        number = number * 10 + (digit - '0');
    }
    return static_cast<std::int32_t>(is_negative ? -number : number);
}

LocNumberText loc_util_uint64_to_string(std::uint64_t number) {
    LocNumberText out;
    std::snprintf(out.text, sizeof out.text, "%llu", number);
    return out;
}

LocNumberText loc_util_double_to_string(double number) {
    LocNumberText out;
    std::snprintf(out.text, sizeof out.text, "%.7f", number);
    return out;
}

int loc_util_read_file(const char* path, loc::List<char>* content) {
    constexpr int kUnreadable = -1, kNoMemory = -3;
    *content = {};
    const int size = LocFSIface::fileSize(path);
    if (size <= 0) return size;
    if (!content->resize(size)) {
        LOC_LOG(ERROR, "SSL_cert_store: No memory for EFS file");
        return kNoMemory;
    }
    if (LocFSIface::read(content->begin(), size, size, path) == content->size()) return 0;
    LOC_LOG(ERROR, "SSL_cert_store: Reading EFS file failed");
    *content = {};
    return kUnreadable;
}
