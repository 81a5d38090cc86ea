// A client's values in a file of /location/readonly/. Nothing is held in memory. From any thread.
#pragma once

#include <cstdint>
#include <string_view>

#include "dataservices/location/task/list.h"
#include "dataservices/location/task/os.h"

// Times are seconds since 1980.
inline constexpr std::uint32_t kLocNoTime = 0xFFFFFFFF;

class LocNvItems {
  public:
    // The file says whether it is open. The path must live on.
    explicit LocNvItems(const char* file);
    ~LocNvItems();

    loc::List<char> readItem(const char* name) const;  // empty when it is missing
    std::uint64_t readNumber(const char* name, std::uint64_t missing) const;
    // They pause for 50 ms.
    bool saveItem(const char* name, const char* value);
    bool saveNumber(const char* name, std::uint64_t value);

  private:
    const char* const file_;
    LocMutex mutex_;  // a write reads the whole file first
};
