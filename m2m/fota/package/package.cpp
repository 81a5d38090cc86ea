#include "m2m/fota/package/package.h"

#include <concepts>
#include <type_traits>

#include "platform/bytes/bytes.h"

namespace {

// Each layout stands once: `field(offset, member)` reads or writes.
void header_layout(auto& header, auto field) {
    field(36, header.tag);
    field(50, header.source_baseline);
    field(114, header.target_baseline);
    field(190, header.sha256);
    field(446, header.checked_length);
    field(450, header.image_count);
}

void image_layout(auto& image, auto field) {
    field(16, image.partition);
    field(18, image.source_length);
    field(22, image.target_length);
    field(26, image.source_sha256);
    field(58, image.target_sha256);
    field(218, image.payload_length);
    field(222, image.payload_offset);
    field(226, image.agent_type);
    field(228, image.check_source);
    field(230, image.check_target);
    field(232, image.install);
    field(234, image.reboot_after);
    field(236, image.keep_kcf);
    field(238, image.apps_marker);
    field(240, image.kcf_erase_from);
    field(242, image.restore_marker);
}

auto reading(std::span<const std::uint8_t> bytes) {
    return [=]<typename T>(std::size_t offset, T& member) {
        ByteReader in(bytes.subspan(offset));
        if constexpr (std::integral<T>) {
            member = static_cast<T>(sizeof member == 2 ? in.le16() : in.le32());
        } else {
            in.copy(&member, sizeof member);
        }
    };
}

auto writing(std::span<std::uint8_t> bytes) {
    return [=]<typename T>(std::size_t offset, const T& member) {
        ByteWriter out(bytes.subspan(offset));
        if constexpr (std::integral<T>) {
            sizeof member == 2 ? out.le16(member) : out.le32(member);
        } else {
            out.bytes(&member, sizeof member);
        }
    };
}

}  // namespace

upd_pkg_header upd_pkg_header::decode(std::span<const std::uint8_t, kSize> bytes) {
    upd_pkg_header header{};
    header_layout(header, reading(bytes));
    return header;
}

void upd_pkg_header::encode(std::span<std::uint8_t, kSize> bytes) const {
    header_layout(*this, writing(bytes));
}

upd_pkg_image_header upd_pkg_image_header::decode(std::span<const std::uint8_t, kSize> bytes) {
    upd_pkg_image_header image{};
    image_layout(image, reading(bytes));
    return image;
}

void upd_pkg_image_header::encode(std::span<std::uint8_t, kSize> bytes) const {
    image_layout(*this, writing(bytes));
}
