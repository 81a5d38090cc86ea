// What the pins and the two buses share: a name opens a device, and a descriptor stands for it.
#pragma once

#include <charconv>
#include <cstdint>
#include <string_view>

#include "m2m/m2mb/list/handles.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/result/result.h"

namespace m2mb {

// What follows one of the two beginnings. Null: the name has neither.
inline const char* name_behind(const char* name, std::string_view one, std::string_view other) {
    if (name == nullptr) return nullptr;
    for (const std::string_view beginning : {one, other}) {
        if (std::string_view(name).starts_with(beginning)) return name + beginning.size();
    }
    return nullptr;
}

// 1 to `most`; 0 when the text is anything else, or null.
inline std::uint32_t device_number(const char* text, std::uint32_t most) {
    const std::string_view digits = text != nullptr ? text : "";
    std::uint32_t number = 0;
    const bool is_whole = std::from_chars(digits.begin(), digits.end(), number).ptr == digits.end();
    return is_whole && number <= most ? number : 0;
}

// The open devices of one kind. `Device` has an `int descriptor`, and `is_same(other)`. Descriptors
// count up, so what is still on its way to a closed device finds none. All calls are made with
// `mutex()` held.
template <typename Device>
class Devices {
  public:
    // A copy of `wanted` with its descriptor. Null: it is open already, or there is no memory.
    Device* open(const Device& wanted) {
        if (is_open(wanted)) return nullptr;
        Ptr<Device> device = make<Device>();
        if (device == nullptr) return nullptr;
        *device = wanted;
        do {
            last_ = last_ % INT32_MAX + 1;
        } while (find(last_) != nullptr);
        device->descriptor = last_;
        return open_.add(device.get()) ? device.release() : nullptr;
    }

    int close(int descriptor) {
        Device* device = find(descriptor);
        if (!open_.remove(device)) return kDeviceError;
        m2mb_os_free(device);
        return kDeviceOk;
    }

    Device* find(int descriptor) const {
        return open_.find([=](const Device& one) { return one.descriptor == descriptor; });
    }
    bool is_open(const Device& wanted) const {
        return open_.find([&](const Device& one) { return one.is_same(wanted); }) != nullptr;
    }
    int count() const { return open_.count(); }
    StaticMutex& mutex() { return open_.mutex; }

  private:
    HandleList<Device> open_;
    int last_ = 0;
};

}  // namespace m2mb
