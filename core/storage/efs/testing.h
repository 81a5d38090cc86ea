// For tests of what is kept in files.
#pragma once

#include <gtest/gtest.h>

#include <string>
#include <string_view>

#include "core/storage/efs/efs.h"

namespace testing_efs {

// The whole file, with its folders.
inline void put(const std::string& path, std::string_view content) {
    const auto size = static_cast<std::int32_t>(content.size());
    EXPECT_EQ(efs_put(path.c_str(), content.data(), size, kEfsCreate | kEfsDirectories, 0644), 0);
}

inline std::string content(const std::string& path) {
    efs_stat_buf status;
    if (efs_stat(path.c_str(), &status) != 0) return "(none)";
    std::string text(status.size, '\0');
    const auto size = static_cast<std::int32_t>(text.size());
    return efs_get(path.c_str(), text.data(), size) == size ? text : "(unreadable)";
}

}  // namespace testing_efs
