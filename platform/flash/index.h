// What the host's disk cannot keep of a file: its mode, owner and group. In memory while the image
// runs, in one file beside the tree from one clearing of the log to the next.
#pragma once

#include <map>
#include <string>

#include "platform/flash/record.h"

namespace flash {

class Index {
  public:
    // A file that somebody put there by hand has the default.
    Attributes get(std::string_view path, bool is_directory) const;

    void set(std::string_view path, const Attributes& attributes);
    void remove(std::string_view path);  // and all below
    void move(std::string_view from, std::string_view to);

    void load(int folder);
    bool save(int folder);  // in one step, unless nothing changed

  private:
    std::map<std::string, Attributes, std::less<>> entries_;
    bool is_saved_ = true;
};

}  // namespace flash
