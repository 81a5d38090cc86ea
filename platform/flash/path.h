// Names of files. "x", "./x" and "/x" are one file; repeated slashes and a slash at the end count
// for nothing, and ".." stops at the root.
#pragma once

#include <string>
#include <string_view>

#include "platform/flash/fs_error.h"

namespace flash {

inline constexpr unsigned kLongestName = 255;
inline constexpr unsigned kLongestPath = 1023;  // as the caller writes it

// A clean path: a slash before each name, the root is "/".
class Path {
  public:
    // Reads no more than `kLongestPath` characters and one. Leaves `*out` alone when it fails.
    static fs_error::Number parse(const char* text, Path* out);

    Path() = default;
    explicit Path(std::string_view text);  // any text, any length

    const char* c_str() const { return text_.c_str(); }
    std::string_view text() const { return text_; }
    bool is_root() const { return text_.size() == 1; }
    Path parent() const;                          // the root's is the root
    Path operator/(std::string_view name) const;  // one name
    std::string name() const { return text_.substr(text_.rfind('/') + 1); }  // the last one

  private:
    std::string text_ = "/";
};

// Whether a path, as the caller writes it, ends in "." or "..". A listing has both, and who deletes
// all that it names is to keep the directory.
bool ends_in_dots(std::string_view path);

// Whether a clean path is `top` or lies below it.
bool is_below(std::string_view path, std::string_view top);

}  // namespace flash
