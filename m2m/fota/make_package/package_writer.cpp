#include "m2m/fota/make_package/package_writer.h"

#include <lzo/lzo1x.h>

#include <algorithm>
#include <bit>
#include <cstdlib>

#include "m2m/fota/make_package/delta_bytes.h"
#include "m2m/fota/package/delta_header.h"
#include "platform/bytes/bytes.h"

namespace fota {
namespace {

Digest digest_of(std::string_view bytes) { return sha256(bytes.data(), bytes.size()); }

template <typename Header>
void put(const Header& header, std::string& package, std::size_t offset) {
    auto* const bytes = reinterpret_cast<std::uint8_t*>(package.data());
    header.encode(std::span<std::uint8_t, Header::kSize>(bytes + offset, Header::kSize));
}

std::string chunk_head(std::uint32_t size, std::uint32_t packed_size) {
    std::string head(kChunkHeadSize, '\0');
    ByteWriter out(head.data(), head.size());
    out.le32(size);
    out.le32(packed_size);
    return head;
}

std::string pack(std::string_view content, std::uint32_t block_size) {
    if (lzo_init() != LZO_E_OK) std::abort();
    std::string payload(kPackedMagic, sizeof kPackedMagic);
    payload.resize(kPackedHeadSize);
    std::vector<std::uint8_t> work(LZO1X_1_MEM_COMPRESS);
    std::vector<std::uint8_t> packed(block_size + block_size / 16 + 67);  // the worst case
    for (std::size_t offset = 0; offset < content.size(); offset += block_size) {
        std::vector<std::uint8_t> block(block_size, 0xFF);
        std::ranges::copy(content.substr(offset, block_size), block.begin());
        lzo_uint size = 0;
        lzo1x_1_compress(block.data(), block.size(), packed.data(), &size, work.data());
        payload += chunk_head(block_size, size);
        payload.append(packed.begin(), packed.begin() + size);
    }
    return payload + chunk_head(0, 0);
}

}  // namespace

PackageImage& PackageImage::from(std::string_view old_content) {
    header.check_source = 1;
    header.source_length = old_content.size();
    header.source_sha256 = digest_of(old_content);
    return *this;
}

PackageImage raw_image(std::uint16_t partition, std::string_view content) {
    PackageImage image{.payload = std::string(content)};
    image.header.partition = partition;
    image.header.agent_type = kRawAgent;
    image.header.install = image.header.keep_kcf = image.header.check_target = 1;
    image.header.target_length = content.size();
    image.header.target_sha256 = digest_of(content);
    return image;
}

PackageImage packed_image(std::uint16_t partition, std::string_view content,
                          std::uint32_t block_size) {
    PackageImage image = raw_image(partition, content);
    image.header.agent_type = kPackedAgent;
    image.payload = pack(content, block_size);
    return image;
}

PackageImage delta_image(std::uint16_t partition, std::string_view old_content,
                         std::string_view content, std::string_view delta,
                         std::uint32_t block_size) {
    ByteReader in(delta);
    kv_delta_header::Words words;
    for (std::uint32_t& word : words) word = in.le32();
    const auto header = std::bit_cast<kv_delta_header>(words);

    PackageImage image = raw_image(partition, content).from(old_content);
    image.header.agent_type = kDeltaAgent;
    delta::Output record;
    record.le32(header.ram_size);
    record.le32(block_size);
    record.le32(header.numBuffers * (header.sector_size / block_size));
    image.payload = record.bytes.append(delta);
    return image;
}

PackageImage profile_eraser(std::int16_t first_profile) {
    PackageImage image;
    image.header.partition = kKcfStore;
    image.header.agent_type = kSpecialAgent;
    image.header.install = 1;
    image.header.kcf_erase_from = first_profile;
    return image;
}

bool set_checks(std::vector<PackageImage>& images) {
    const auto partition = [](const PackageImage& image) { return image.header.partition; };
    for (auto image = images.begin(); image != images.end(); ++image) {
        const auto later = std::ranges::find(image + 1, images.end(), partition(*image), partition);
        if (later == images.end()) continue;
        upd_pkg_image_header &before = image->header, &after = later->header;
        if (after.check_source == 1 && (after.source_length != before.target_length ||
                                        after.source_sha256 != before.target_sha256)) {
            return false;
        }
        before.check_target = after.check_source = 0;
    }
    return true;
}

std::string Package::bytes() const {
    const std::uint32_t headers_size = upd_pkg_image_header::offset(images.size());
    std::string package(headers_size, '\0');
    for (std::size_t i = 0; i < images.size(); ++i) {
        upd_pkg_image_header image = images[i].header;
        image.payload_offset = package.size();
        image.payload_length = images[i].payload.size();
        if (images[i].last_word) images[i].last_word(image);
        put(image, package, image.offset(i));
        package += images[i].payload;
    }

    upd_pkg_header header{};
    std::ranges::copy(kPackageTag, header.tag);
    source_baseline.copy(header.source_baseline, sizeof header.source_baseline - 1);
    target_baseline.copy(header.target_baseline, sizeof header.target_baseline - 1);
    header.checked_length = headers_size - header.kCheckedFrom;
    header.image_count = images.size();
    if (last_word) last_word(header);
    put(header, package, 0);
    if (header.sha256 == Digest{}) {
        header.sha256 =
            digest_of(std::string_view(package).substr(header.kCheckedFrom, header.checked_length));
        put(header, package, 0);
    }
    return package;
}

}  // namespace fota
