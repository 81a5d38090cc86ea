#include "m2m/lwm2m/core/value_file.h"

#include "m2m/lwm2m/base/trace.h"
#include "m2m/lwm2m/core/scan.h"
#include "m2m/lwm2m/core/tree_files.h"

TRACE_SOURCE("lwm2m_core", TC_LWM2M);

namespace lwm2m {

namespace {

constexpr std::size_t kJoinedLimit = 512;

void drop_line_end(std::string_view* text) {
    if (text->ends_with('\n')) text->remove_suffix(text->ends_with("\r\n") ? 2 : 1);
}

std::optional<int> take_id(std::string_view* line, std::string_view separator) {
    const auto id = take_number(line);
    if (!id || *id < 0 || *id > kLastInstanceId || !take(line, separator)) return std::nullopt;
    return static_cast<int>(*id);
}

}  // namespace

std::optional<ValueFile::Entry> ValueFile::next() {
    if (rest_.empty() || is_malformed_) return std::nullopt;
    std::string_view line = take_line(&rest_);
    const bool fits = line.size() <= kLineLimit;
    const std::optional<int> resource = take_id(&line, "_");
    const std::optional<int> id = resource ? take_id(&line, "=") : std::nullopt;
    if (!id || !fits) {
        AGENT_TRACE(ERROR, "## Matches (%d) not correct; file possibly malformed!",
                    resource.has_value() + id.has_value());
        is_malformed_ = true;
        return std::nullopt;
    }
    const std::string_view value = joins_lines_ ? take_continued(line) : line;
    return Entry{*resource, *id, value.substr(0, value.find('\0'))};
}

std::string_view ValueFile::take_continued(std::string_view first_line) {
    while (!rest_.empty() && !begins_resource(rest_.substr(0, rest_.find('\n')))) take_line(&rest_);
    std::string_view joined(first_line.data(), rest_.data());
    drop_line_end(&joined);
    drop_line_end(&joined);  // and one empty line
    if (joined.find('\n') == joined.npos) return first_line;
    if (joined.size() <= kJoinedLimit) return joined;
    AGENT_TRACE(WARNING, "Warning - resource value could be compromised for multiline values.");
    return first_line.size() < kJoinedLimit ? joined.substr(0, kJoinedLimit) : first_line;
}

std::optional<std::string_view> find_value(std::string_view text, int resource) {
    ValueFile file(text, true);
    while (auto entry = file.next()) {
        if (entry->resource != resource || entry->resource_instance != 0) continue;
        return take_line(&entry->value);
    }
    return std::nullopt;
}

}  // namespace lwm2m
