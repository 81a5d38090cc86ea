#include <algorithm>
#include <optional>

#include "m2m/fota/agents/xkcf_layout.h"
#include "m2m/fota/base.h"
#include "m2m/fota/ico_buffer.h"
#include "m2m/m2mb/trace/trace.h"
#include "platform/bytes/bytes.h"

TRACE_SOURCE("fota_agent_xkcf", TC_FOTA);

namespace xkcf {
namespace {

struct Range {
    std::uint32_t least = 0, most = UINT32_MAX;
    constexpr bool has(std::uint32_t value) const { return least <= value && value <= most; }
};
constexpr Range exactly(std::uint32_t value) { return {value, value}; }
constexpr Range kCount{1, UINT32_MAX - 1};

struct Item {
    std::uint32_t container, id, offset, size;
    Range values = {};
    Range versions = {};  // of the header
};

constexpr Item magic_of(XKCF_CONTAINER container, std::uint32_t size = 4) {
    const Container& row = kContainers[container];
    return {container, row.magic_id, 0, size, exactly(row.magic)};
}

constexpr std::uint32_t kExtensionSize = 785920;
constexpr Item kItems[] = {
    magic_of(XKCF_HEADER, 2),
    {XKCF_HEADER, 1, 2, 1, {1, 255}},
    {XKCF_HEADER, 2, 3, 4, {0, 992}},
    {XKCF_HEADER, 3, 7, 8},
    {XKCF_HEADER, 4, 15, 2},
    {XKCF_HEADER, 5, 17, 2},
    {XKCF_HEADER, 6, 19, 17},
    {XKCF_HEADER, 7, 36, 25},
    {XKCF_HEADER, 8, 61, 32},
    {XKCF_HEADER, 9, 93, 2, {}, {0, 3}},
    {XKCF_HEADER, 10, 95, 4},
    {XKCF_HEADER, 11, 99, 8, {}, {4, 255}},
    {XKCF_HEADER, 12, 99, 32, {}, {3, 3}},
    {XKCF_HEADER, 12, 107, 32, {}, {4, 255}},
    magic_of(XKCF_FACTORY_LIST),
    {XKCF_FACTORY_LIST, 4097, 4, 4, kCount},
    {XKCF_FACTORY_LIST, 4098, 8, 1, {0, 4}},
    {XKCF_FACTORY_LIST, 4099, 9, 1, {0, 4}},
    {XKCF_FACTORY_LIST, 4100, 10, 1, {0, 1}},
    magic_of(XKCF_PROFILES),
    {XKCF_PROFILES, 8193, 4, 4, kCount},
    magic_of(XKCF_EXTENSION),
    {XKCF_EXTENSION, 10753, 4, 4, {0, kExtensionSize}},
    {XKCF_EXTENSION, 10754, 8, 4},
    {XKCF_EXTENSION, 10755, 0x200, kExtensionSize},
    magic_of(XKCF_OPERATOR_ITEMS),
    {XKCF_OPERATOR_ITEMS, 11009, 4, 4, kCount},
    {XKCF_OPERATOR_ITEMS, 11010, 8, 4},
    {XKCF_OPERATOR_ITEMS, 11011, 12, 4, {0, 0x20000}},
    {XKCF_OPERATOR_ITEMS, 11012, 16, 4},
};

// Ids and offsets count from those of the profile.
constexpr Item kProfileItems[] = {
    {XKCF_PROFILES, 0, 0, 4, exactly(kProfileMagic)},
    {XKCF_PROFILES, kProfileLength, 4, 4, kCount},
    {XKCF_PROFILES, 2, 8, 4},
    {XKCF_PROFILES, kProfileData, 12, kProfileDataSize},
};
constexpr std::uint32_t profile_offset(int profile) { return 8 + 30720 * profile; }

constexpr std::uint32_t kOperatorItemSize = 512;

std::optional<Item> find(std::uint32_t container, std::uint32_t id,
                         std::optional<std::uint32_t> version = {}) {
    for (const Item& item : kItems) {
        const bool is_in_version = !version || item.versions.has(*version);
        if (item.container == container && item.id == id && is_in_version) return item;
    }
    for (int profile = 0; container == XKCF_PROFILES && profile < kProfiles; ++profile) {
        if (id - kProfileIds[profile] >= std::size(kProfileItems)) continue;
        Item item = kProfileItems[id - kProfileIds[profile]];
        item.offset += profile_offset(profile);
        return item;
    }
    return {};
}

bool is_valid(const std::uint8_t* base, std::uint32_t container, std::uint32_t id) {
    return xkcf_item_check(container, id, load(base, container, id));
}

int fail(int result, const char* text) {
    TRACE(ERROR, "%s", text);
    return result;
}

}  // namespace

std::uint32_t load(const std::uint8_t* base, std::uint32_t container, std::uint32_t id) {
    const Item item = *find(container, id);
    ByteReader in(base + item.offset, item.size);
    return item.size == 1 ? in.u8() : item.size == 2 ? in.le16() : in.le32();
}

void store(std::uint8_t* base, std::uint32_t container, std::uint32_t id, std::uint32_t value) {
    const Item item = *find(container, id);
    ByteWriter out(base + item.offset, item.size);
    item.size == 1 ? out.u8(value) : item.size == 2 ? out.le16(value) : out.le32(value);
}

bool has_valid_start(const std::uint8_t* base, std::uint32_t container) {
    const std::uint32_t id = kContainers[container].magic_id;
    return is_valid(base, container, id) && is_valid(base, container, id + 1);
}

}  // namespace xkcf

using namespace xkcf;

bool xkcf_item_check(std::uint32_t container, std::uint32_t id, std::uint32_t value) {
    const auto item = find(container, id);
    return item && item->values.has(value);
}

int xkcf_item_locate(std::uint8_t* base, std::uint32_t container, std::uint32_t id,
                     std::uint8_t** out) {
    if (base == nullptr || out == nullptr) return XKCF_NULL;
    if (container >= std::size(kContainers)) return XKCF_NO_CONTAINER;
    const std::uint32_t magic_id = kContainers[container].magic_id;
    if (!is_valid(base, container, magic_id)) return XKCF_WRONG_MAGIC;
    const std::uint32_t second = load(base, container, magic_id + 1);
    if (second == 0 && container != XKCF_EXTENSION) {
        return container == XKCF_PROFILES ? XKCF_NO_PROFILES : XKCF_NO_CONTAINER;
    }
    const auto item = find(container, id, container == XKCF_HEADER ? second : 0);
    if (!item) return XKCF_NO_ITEM;
    *out = base + item->offset;
    return XKCF_OK;
}

int xkcf_item_set(std::uint8_t* base, std::uint32_t container, std::uint32_t id,
                  std::uint32_t value) {
    std::uint8_t* place;
    const int found = xkcf_item_locate(base, container, id, &place);
    const bool repairs = container == XKCF_HEADER && id <= kHeaderVersionId && found != XKCF_NULL;
    if (found != XKCF_OK && !repairs) return found;
    const std::uint32_t size = find(container, id)->size;
    const bool fits = size == sizeof value || (size < sizeof value && value >> 8 * size == 0);
    if (!fits || !xkcf_item_check(container, id, value)) return XKCF_BAD_VALUE;
    store(base, container, id, value);
    return XKCF_OK;
}

int xkcf_store_valid() {
    const fota::IcoBuffer bytes(kRewrittenSize);
    if (bytes.get() == nullptr ||
        !m2mb_fota_base_partition_data_read(fota::kKcfStore, 0, bytes.get(), kRewrittenSize)) {
        return 0;
    }
    return std::ranges::all_of(kItems, [&](const Item& item) {
        if (item.container == XKCF_OPERATOR_ITEMS || item.size > sizeof(std::uint32_t)) return true;
        return is_valid(bytes.get() + kContainers[item.container].offset, item.container, item.id);
    });
}

int xkcf_profile_count(std::uint32_t* count) {
    if (count == nullptr) return -1;
    for (*count = 0; *count < kProfiles; ++*count) {
        std::uint8_t magic[4];
        const std::uint32_t offset = kContainers[XKCF_PROFILES].offset + profile_offset(*count);
        if (!m2mb_fota_base_partition_data_read(fota::kKcfStore, offset, magic, sizeof magic)) {
            return -1;
        }
        if (ByteReader(magic).le32() != kProfileMagic) break;
    }
    return 0;
}

int XKCF_ico_oe_items_read(void* buffer, std::uint32_t size, std::uint32_t* item_count,
                           std::uint32_t* item_size) {
    constexpr Container kOperator = kContainers[XKCF_OPERATOR_ITEMS];
    constexpr std::uint32_t kMagicAndCount = 8;
    if (buffer == nullptr) return fail(-1, "Error, src_buf= NULL");
    const fota::Partition partition(fota::kKcfStore);
    if (!partition.ok()) return fail(-2, "Error, info get");
    TRACE(LOG, "XKCF_ico_oe_items_read BlockSize:%d PartitionSize=%d", int(partition.block_size()),
          int(partition.size()));
    if (!m2mb_fota_base_partition_data_read(fota::kKcfStore, kOperator.offset, buffer, size)) {
        return fail(-3, "Error, m2mb_fota_base_partition_data_read");
    }
    const auto* base = static_cast<const std::uint8_t*>(buffer);
    if (size < kMagicAndCount || !has_valid_start(base, XKCF_OPERATOR_ITEMS)) {
        return fail(-4, "Error, ico_field_is_valid");
    }
    if (item_count == nullptr || item_size == nullptr) return fail(-5, "Error, items_nbr= NULL");
    *item_count = load(base, XKCF_OPERATOR_ITEMS, kOperator.magic_id + 1);
    *item_size = kOperatorItemSize;
    TRACE(LOG, "XKCF_ico_oe_items_read Done items_counter=%d", int(*item_count));
    return 0;
}
