#include "m2m/m2mb/info/ico.h"

#include <algorithm>
#include <array>
#include <iterator>

#include "m2m/fota/flash.h"
#include "m2m/fota/ico_buffer.h"
#include "m2m/m2mb/os/os.h"
#include "m2m/m2mb/os/static_mutex.h"
#include "platform/bytes/bytes.h"

namespace {

constexpr std::uint16_t kMark = 0xFEDC;
constexpr std::uint32_t kRecordSize = 992;
constexpr std::uint32_t kLeastRead = 1024;
constexpr int kVariantTries = 10;

struct Item {
    std::uint32_t number;
    std::uint16_t offset, size;
    std::uint8_t first_version = 0, last_version = 255;
};
constexpr Item kItems[] = {
    {0, 0, 2},   {1, 2, 1},      {2, 3, 4},          {3, 7, 8},        {4, 15, 2},
    {5, 17, 2},  {6, 19, 17},    {7, 36, 25},        {8, 61, 32},      {9, 93, 2, 0, 3},
    {10, 95, 4}, {11, 99, 8, 4}, {12, 99, 32, 3, 3}, {12, 107, 32, 4},
};

struct {
    m2mb::StaticMutex mutex;
    std::array<std::uint8_t, kRecordSize> record{};
    std::uint8_t variant = ICO_UNKNOWN_VARIANT;
} g;

bool has_mark() { return ByteReader(g.record).le16() == kMark; }

bool read_record(fota_flash flash) {
    fota_flash_info info;
    if (m2mb_fota_base_flash_get_info(flash, &info) != 0 || info.page_kb == 0) return false;
    const std::uint32_t page_size = info.page_kb * 1024;
    const std::uint32_t pages = (kLeastRead + page_size - 1) / page_size;
    // The serial bridge asks before this layer has its heap.
    const fota::IcoBuffer buffer(pages * page_size);
    if (buffer.get() == nullptr) return false;
    if (m2mb_fota_base_flash_read_pages(flash, 0, pages, buffer.get()) != 0) return false;
    std::copy_n(buffer.get(), kRecordSize, g.record.begin());
    return true;
}

// With the mutex held. A record without the mark is read again: an update may be rewriting it.
bool load() {
    if (has_mark()) return true;
    fota_flash flash = nullptr;
    if (m2mb_fota_base_flash_open(&flash, "ico") != 0) return false;
    const bool is_read = read_record(flash);
    m2mb_fota_base_flash_close(&flash);
    return is_read;
}

std::uint32_t size_of(std::uint32_t item) {  // 0: there is none
    const Item* found = std::ranges::find(kItems, item, &Item::number);
    return found != std::end(kItems) ? found->size : 0;
}

std::uint8_t read_variant() {
    std::array<std::uint8_t, 8> identifier;
    std::array<std::uint8_t, 25> hardware;
    const bool is_known =
        ico_item_get(ICO_IDENTIFIER, identifier.data(), identifier.size()) == ICO_OK &&
        identifier != decltype(identifier){} &&
        ico_item_get(ICO_HARDWARE, hardware.data(), hardware.size()) == ICO_OK;
    return is_known ? hardware[1] : ICO_UNKNOWN_VARIANT;
}

}  // namespace

void* ico_item_alloc(std::uint32_t item, std::uint32_t* length) {
    const std::uint32_t size = size_of(item);
    void* buffer = size != 0 ? m2mb_os_calloc(size) : nullptr;
    if (length != nullptr) *length = buffer != nullptr ? size : 0;
    return buffer;
}

void ico_item_free(void* buffer) {
    if (buffer != nullptr) m2mb_os_free(buffer);
}

int ico_item_get(std::uint32_t item, void* out, std::uint32_t length) {
    if (out == nullptr || length == 0 || length != size_of(item)) return ICO_FAILED;
    const Lock lock(g.mutex);
    if (!load() || (item != ICO_MARK && !has_mark())) return ICO_FAILED;
    const std::uint8_t version = g.record[kItems[ICO_VERSION].offset];
    const Item* place = std::ranges::find_if(kItems, [=](const Item& one) {
        return one.number == item && one.first_version <= version && version <= one.last_version;
    });
    if (place == std::end(kItems)) return ICO_ABSENT;
    ByteReader in(g.record);
    return in.skip(place->offset) && in.copy(out, length) ? ICO_OK : ICO_FAILED;
}

std::uint8_t ico_get_hw_variant() {
    const Lock lock(g.mutex);
    for (int i = 0; i < kVariantTries && g.variant == ICO_UNKNOWN_VARIANT; ++i) {
        g.variant = read_variant();
    }
    return g.variant;
}

std::uint8_t ico_get_hw_variant_field(std::uint32_t field) {
    if (field == 0) return ico_get_hw_variant() & 0xF;
    if (field == 1) return ico_get_hw_variant() >> 4 & 0x7;
    return ICO_UNKNOWN_VARIANT;
}
