/*
 * Turns a caller's path into one clean form, so that the other functions can work on plain text.
 * Parsing limits the raw text first; then the names are taken one by one, each either appended,
 * skipped, or, for "..", undone by going to the parent. "a/../b//" becomes "/b".
 */
#include "platform/flash/path.h"

#include <algorithm>
#include <cstring>

using fs_error::Number;

namespace flash {
namespace {

// Takes the first name and the slash behind it.
std::string_view take_name(std::string_view& path) {
    const std::string_view name = path.substr(0, path.find('/'));
    // The last name has no slash behind it, so one character more would pass the end.
    path.remove_prefix(std::min(name.size() + 1, path.size()));
    return name;
}

bool has_long_name(std::string_view path) {
    while (!path.empty()) {
        if (take_name(path).size() > kLongestName) return true;
    }
    return false;
}

}  // namespace

Path::Path(std::string_view text) {
    while (!text.empty()) {
        const std::string_view name = take_name(text);
        if (name == "..") {
            *this = parent();
        } else if (!name.empty() && name != ".") {
            *this = *this / name;
        }
    }
}

Number Path::parse(const char* text, Path* out) {
    if (text == nullptr) return fs_error::kBadArgument;
    // Looking one character past the limit tells 1023, which is allowed, from anything longer.
    const std::string_view whole(text, ::strnlen(text, kLongestPath + 1));
    if (whole.empty()) return fs_error::kNotFound;
    if (whole.size() > kLongestPath || has_long_name(whole)) return fs_error::kNameTooLong;
    *out = Path(whole);
    return fs_error::kNone;
}

Path Path::parent() const {
    Path above;
    if (const std::size_t end = text_.rfind('/'); end != 0) above.text_ = text_.substr(0, end);
    return above;
}

Path Path::operator/(std::string_view name) const {
    Path below = *this;
    if (!is_root()) below.text_ += '/';
    below.text_ += name;
    return below;
}

bool ends_in_dots(std::string_view path) {
    const std::string_view name = path.substr(path.rfind('/') + 1);
    return name == "." || name == "..";
}

bool is_below(std::string_view path, std::string_view top) {
    if (top == "/") return true;
    // The slash matters: "/ab" starts with "/a" but is not below it.
    return path.starts_with(top) && (path.size() == top.size() || path[top.size()] == '/');
}

}  // namespace flash
