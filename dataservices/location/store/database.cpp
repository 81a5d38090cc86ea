#include "core/storage/efs/efs.h"
#include "dataservices/location/store/loc_misc_utils.h"
#include "dataservices/location/store/store.h"
#include "dataservices/location/task/log.h"

IOTAPP_LOG_SOURCE("LocDBIface");

namespace {

constexpr std::size_t kNone = std::string_view::npos;

bool is_storable(std::string_view text) {
    return !text.empty() && text.find_first_of("=\n") == kNone;
}

// The platform writes beside the file and renames.
int replace(const char* file, std::initializer_list<std::string_view> pieces) {
    loc::List<char> text;
    for (const std::string_view piece : pieces) {
        if (!text.append(piece)) return -1;
    }
    if (efs_put(file, text.begin(), text.size(), kEfsWrite | kEfsCreate, kLocFileMode) == 0)
        return 0;
    LOC_LOG(ERROR, "write (%s) failed, errno %d", file, *efs_errno_ptr());
    return -1;
}

}  // namespace

std::optional<std::size_t> LocDBIface_searchKey(std::string_view text, std::string_view key) {
    for (std::size_t at = 0; at != kNone; at = text.find('\n', at)) {
        at = text.find_first_not_of(kLocBlanks, at);
        if (at == kNone) break;
        const std::string_view line = text.substr(at);
        if (line.starts_with(key) && line.substr(key.size()).starts_with('=')) return at;
    }
    return std::nullopt;
}

int LocDBIface::read(const char* file, std::string_view key, loc::List<char>* value) {
    loc::List<char> content;
    if (!is_storable(key) || loc_util_read_file(file, &content) != 0) return -1;
    const std::string_view text = loc::view(content);
    const auto line = LocDBIface_searchKey(text, key);
    if (!line) return -1;
    const std::size_t begin = *line + key.size() + 1, end = text.find('\n', begin);
    if (end == kNone) return -1;
    const std::string_view found = loc_util_trim(text.substr(begin, end - begin));
    *value = {};
    return !found.empty() && value->append(found) ? 0 : -1;
}

int LocDBIface::write(const char* file, std::string_view key, std::string_view value) {
    key = loc_util_trim(key);
    value = loc_util_trim(value);
    if (!is_storable(key) || !is_storable(value)) return -1;
    loc::List<char> entry, content;
    if (!entry.append(key) || !entry.add('=') || !entry.append(value) || !entry.add('\n') ||
        !entry.add('\0')) {
        return -1;
    }
    LOC_LOG(MEDIUM, "db file (%s), entry (%s)", file, entry.begin());

    efs_stat_buf status;
    const bool is_new = efs_stat(file, &status) != 0 && *efs_errno_ptr() == fs_error::kNotFound;
    if (!is_new && loc_util_read_file(file, &content) != 0) return -1;
    const std::string_view text = loc::view(content), added = entry.begin();
    const auto line = LocDBIface_searchKey(text, key);
    if (!line)
        return replace(file, {text, text.empty() || text.ends_with('\n') ? "" : "\n", added});
    const std::size_t end = text.find('\n', *line);
    const int result =
        replace(file, {text.substr(0, *line), added, end != kNone ? text.substr(end + 1) : ""});
    return end != kNone ? result : -1;
}
