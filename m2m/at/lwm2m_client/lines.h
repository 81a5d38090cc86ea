// What the host reads.
#pragma once

#include <functional>
#include <string_view>

#include "core/memory/heap.h"
#include "dataservices/iot_app/lwm2m/values/values.h"

namespace lwm2m_at {

// A text that grows in the heap. Without memory it stays as it is, and is no longer ok.
class Text {
  public:
    [[gnu::format(printf, 2, 3)]] Text& add(const char* format, ...);
    Text& add_path(const lwm2m_uri& path);  // in quotes
    Text& add_float(double number);
    void clear() { length_ = 0; }

    bool ok() const { return ok_; }
    const char* c_str() const { return length_ != 0 ? bytes_.get() : ""; }
    std::string_view view() const { return {c_str(), length_}; }

  private:
    heap::Ptr<char> bytes_;
    std::size_t length_ = 0, size_ = 0;
    bool ok_ = true;
};

// Gives `take` each line of a resource's value, without the name before it: one for each resource
// instance, and several for a long text. 0 or an `Error`.
int value_lines(const lwm2m_uri& path, const lwm2m_value& value,
                const std::function<void(const char* line)>& take);

int answer(const char* name, const Text& text);  // and OK; 0 or an `Error`

}  // namespace lwm2m_at
