// The entries of a value file, which is outside input.
#pragma once

#include <optional>
#include <string_view>

namespace lwm2m {

class ValueFile {
  public:
    struct Entry {
        int resource;
        int resource_instance;
        std::string_view value;  // with its inner line ends
    };

    // With `joins_lines`, the lines up to the next "5_0=" belong to a value.
    ValueFile(std::string_view text, bool joins_lines) : rest_(text), joins_lines_(joins_lines) {}

    // Nothing at the end, and from a malformed line on.
    std::optional<Entry> next();
    bool is_malformed() const { return is_malformed_; }

  private:
    std::string_view take_continued(std::string_view first_line);

    std::string_view rest_;
    bool joins_lines_;
    bool is_malformed_ = false;
};

// The one-line value of that resource's instance 0.
std::optional<std::string_view> find_value(std::string_view text, int resource);

}  // namespace lwm2m
