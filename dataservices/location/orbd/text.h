// A text that grows, with a NUL behind it. When memory has run out once, it is not `ok`.
#pragma once

#include <string_view>

#include "dataservices/location/store/loc_misc_utils.h"

namespace geon_orbd {

class Text {
  public:
    Text& operator<<(std::string_view more) {
        const std::size_t length = view().size();
        ok_ = ok_ && characters_.resize(length + more.size() + 1);
        if (ok_) more.copy(&characters_[length], more.size());
        return *this;
    }
    Text& operator<<(std::uint64_t number) {
        return *this << loc_util_uint64_to_string(number).text;
    }

    bool ok() const { return ok_; }
    const char* c_str() const { return characters_.empty() ? "" : characters_.begin(); }
    std::string_view view() const {
        return {c_str(), characters_.empty() ? 0 : characters_.size() - 1};
    }

  private:
    loc::List<char> characters_;
    bool ok_ = true;
};

}  // namespace geon_orbd
