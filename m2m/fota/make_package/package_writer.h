// Makes update packages.
//
//     fota::Package package;
//     package.images = {fota::raw_image(fota::kApps, apps), fota::packed_image(16, qdsp)};
//     const std::string bytes = package.bytes();
//
// A test can give any field a wrong value: most are plain members, and those that `bytes` works out
// pass through the two hooks.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "m2m/fota/package/package.h"

namespace fota {

inline constexpr std::uint32_t kBoardBlockSize = 128 * 1024;

struct PackageImage {
    upd_pkg_image_header header{};
    std::string payload = {};
    // Sees the header when the payload's place and length are in it.
    std::function<void(upd_pkg_image_header&)> last_word = {};

    // The module takes the package only when the partition begins with these bytes.
    PackageImage& from(std::string_view old_content);
};

// After the update the partition begins with `content`, and that is checked.
PackageImage raw_image(std::uint16_t partition, std::string_view content);
PackageImage packed_image(std::uint16_t partition, std::string_view content,
                          std::uint32_t block_size = kBoardBlockSize);
// `delta` is one of `write_delta` between the two contents. The old one is checked too.
PackageImage delta_image(std::uint16_t partition, std::string_view old_content,
                         std::string_view content, std::string_view delta,
                         std::uint32_t block_size = kBoardBlockSize);
PackageImage profile_eraser(std::int16_t first_profile);  // a special-case image

// Sources are checked before the first image is installed, targets behind the last: only a
// partition's first and last image can tell how. False: one is made for something else than what
// the image before it leaves, and the installation would stop there for good.
[[nodiscard]] bool set_checks(std::vector<PackageImage>& images);

struct Package {
    std::string source_baseline = {}, target_baseline = {};  // cut to 63 characters
    std::vector<PackageImage> images = {};
    // Sees the header before the digest is made. One that it stores stays.
    std::function<void(upd_pkg_header&)> last_word = {};

    std::string bytes() const;
};

}  // namespace fota
