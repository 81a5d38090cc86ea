#include "dataservices/location/api/loc_cfg.h"

#include <cstring>

#include "core/storage/efs/efs.h"
#include "dataservices/location/store/loc_misc_utils.h"
#include "dataservices/location/task/log.h"

IOTAPP_LOG_SOURCE("loc_cfg");

namespace {

using Table = std::span<const loc_config_entry>;

constexpr std::size_t kLongestLine = 159;

void clear_flags(Table table) {
    for (const loc_config_entry& entry : table) {
        if (entry.is_set != nullptr) *entry.is_set = false;
    }
}

// How many entries have taken it.
std::size_t apply(std::string_view line, Table table) {
    const std::size_t sign = line.find('=');
    if (sign == line.npos || line.starts_with('#') || line.starts_with('\r')) return 0;
    const std::string_view name = loc_util_trim(line.substr(0, sign)),
                           text = loc_util_trim(line.substr(sign + 1));
    if (name.empty() || text.empty()) return 0;
    const loc_config_line parsed{name, text, loc_util_string_to_int(text)};
    return std::ranges::count_if(
        table, [&](const auto& entry) { return loc_set_config_entry(entry, parsed) == 0; });
}

int set_text(const loc_config_entry& entry, std::string_view text) {
    if (text.size() >= entry.size) {
        LOC_LOG(ERROR, "PARAM %s is longer than %u characters", entry.name, entry.size - 1);
        return -1;
    }
    char* const value = static_cast<char*>(entry.value);
    value[text.copy(value, text.size())] = '\0';
    if (entry.is_set != nullptr) *entry.is_set = true;
    LOC_LOG(MEDIUM, "loc_set_config_entry: PARAM %s = %s", entry.name, value);
    return 0;
}

struct Line {
    // Up to a line feed. False at the end of the file.
    bool read(int file) {
        length = 0;
        char character;
        while (efs_read(file, &character, 1) == 1) {
            if (character == '\n') return true;
            if (length < kLongestLine) text[length] = character;
            ++length;
        }
        return length != 0;
    }

    char text[kLongestLine];
    std::size_t length;  // also of what has not fit
};

}  // namespace

void loc_read_conf(const char* path, Table table) {
    const int file = efs_open(path, kEfsRead);
    if (file < 0) return LOC_LOG(HIGH, "%s does not open, errno %d", path, *efs_errno_ptr());
    loc::LogSettings settings = loc::log_settings;
    const loc_config_entry logging[] = {loc_number_entry("DEBUG_LEVEL", settings.level),
                                        loc_number_entry("TIMESTAMP", settings.timestamp)};
    loc_read_conf_r(file, table);
    efs_lseek(file, 0, 0);
    loc_read_conf_r(file, logging);
    efs_close(file);
    loc::log_settings = settings;
}

int loc_read_conf_r(int file, Table table) {
    if (efs_stat_buf status; efs_fstat(file, &status) != 0) return -1;
    clear_flags(table);
    Line line;
    for (std::size_t set = 0; set < table.size() && line.read(file);) {
        if (line.length <= kLongestLine) {
            set += apply({line.text, line.length}, table);
        } else {
            LOC_LOG(ERROR, "a line of %zu characters is skipped", line.length);
        }
    }
    return 0;
}

int loc_update_conf(std::string_view text, Table table) {
    if (text.empty() || table.empty()) return -1;
    clear_flags(table);
    int lines = 0;
    for (std::size_t set = 0; set < table.size() && !text.empty(); ++lines) {
        const std::string_view line = text.substr(0, text.find('\n'));
        set += apply(line, table);
        text.remove_prefix(std::min(line.size() + 1, text.size()));
    }
    return lines;
}

int loc_set_config_entry(const loc_config_entry& entry, const loc_config_line& line) {
    if (line.name != entry.name || entry.value == nullptr) return -1;
    if (entry.type == 's') return set_text(entry, line.text);
    if (entry.type != 'n') {
        LOC_LOG(ERROR, "%s: PARAM %s parameter type must be n or s", __func__, entry.name);
        return -1;
    }
    const std::int64_t number = line.number;  // a narrower value takes the low bytes
    std::memcpy(entry.value, &number, std::min<std::size_t>(entry.size, sizeof number));
    if (entry.is_set != nullptr) *entry.is_set = true;
    LOC_LOG(MEDIUM, "%s: PARAM %s = %d", __func__, entry.name, line.number);
    return 0;
}

void loc_util_trim_space(char* text) {
    const std::string_view inner = loc_util_trim(text);
    std::memmove(text, inner.data(), inner.size());
    text[inner.size()] = '\0';
}
