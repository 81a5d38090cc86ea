#include "m2m/fota/flash.h"

#include <algorithm>
#include <cstring>
#include <iterator>
#include <string_view>

#include "m2m/fota/partition.h"
#include "m2m/m2mb/os/static_mutex.h"

namespace {

struct Layer {
    m2mb::StaticMutex mutex;  // of all partitions and transfer buffers
    fota_flash_partition partitions[3];
};
Layer& g = *new Layer;  // a partition may be open when the program ends

bool is_open(const fota_flash_partition& partition) { return partition.users != 0; }

// As the device compares them.
bool is_same_name(std::string_view a, std::string_view b) {
    for (std::string_view* name : {&a, &b}) {
        if (name->starts_with("0:")) name->remove_prefix(2);
    }
    const auto lower = [](char letter) {
        return letter >= 'A' && letter <= 'Z' ? static_cast<char>(letter + 'a' - 'A') : letter;
    };
    return std::ranges::equal(a, b, {}, lower, lower);
}

std::string_view name_of(const fota_flash_partition& partition) {
    const char* name = partition.info.name;
    return {name, strnlen(name, sizeof partition.info.name)};
}

int check(fota_flash flash) {
    if (flash == nullptr) return kFotaFlashBadArgument;
    if (std::ranges::none_of(g.partitions, is_open)) return kFotaFlashNotInitialised;
    const bool is_known = std::ranges::any_of(g.partitions, [=](const fota_flash_partition& each) {
        return &each == flash && is_open(each);
    });
    return is_known ? kFotaFlashOk : kFotaFlashBadArgument;
}

// A range with nothing in it is a bad argument, too.
int check(fota_flash flash, const void* memory, std::uint32_t first, std::uint32_t count,
          std::uint32_t fota_flash_info::*usable) {
    if (const int wrong = check(flash)) return wrong;
    const std::uint32_t end = flash->info.*usable;
    const bool is_inside = first < end && count <= end - first;
    return memory != nullptr && count != 0 && is_inside ? kFotaFlashOk : kFotaFlashBadArgument;
}

}  // namespace

int fota_flash_open(fota_flash* out, const char* name) {
    if (out == nullptr || name == nullptr) return kFotaFlashBadArgument;
    *out = nullptr;
    const Lock lock(g.mutex);
    fota_flash free = nullptr;
    for (fota_flash_partition& partition : g.partitions) {
        if (!is_open(partition)) {
            if (free == nullptr) free = &partition;
        } else if (is_same_name(name_of(partition), name)) {
            ++partition.users;
            *out = &partition;
            return kFotaFlashOk;
        }
    }
    if (free == nullptr) return kFotaFlashFailure;
    if (const int failed = free->fota_flash_attach(name)) return failed;
    free->users = 1;
    *out = free;
    return kFotaFlashOk;
}

int fota_flash_close(fota_flash* flash) {
    if (flash == nullptr) return kFotaFlashBadArgument;
    const Lock lock(g.mutex);
    if (const int wrong = check(*flash)) return wrong;
    if (--(*flash)->users == 0) (*flash)->fota_flash_detach();
    *flash = nullptr;
    return kFotaFlashOk;
}

int fota_flash_get_info(fota_flash flash, fota_flash_info* out) {
    const Lock lock(g.mutex);
    if (const int wrong = check(flash)) return wrong;
    if (out == nullptr) return kFotaFlashBadArgument;
    *out = flash->info;
    return kFotaFlashOk;
}

int fota_flash_read_pages(fota_flash flash, std::uint32_t first, std::uint32_t count,
                          void* buffer) {
    const Lock lock(g.mutex);
    const int wrong = check(flash, buffer, first, count, &fota_flash_info::usable_pages);
    return wrong ? wrong : flash->read(first, count, static_cast<std::uint8_t*>(buffer));
}

int fota_flash_write_pages(fota_flash flash, std::uint32_t first, std::uint32_t count,
                           const void* data) {
    const Lock lock(g.mutex);
    const int wrong = check(flash, data, first, count, &fota_flash_info::usable_pages);
    return wrong ? wrong : flash->write(first, count, static_cast<const std::uint8_t*>(data));
}

int fota_flash_erase_blocks(fota_flash flash, std::uint32_t first, std::uint32_t count) {
    const Lock lock(g.mutex);
    const int wrong = check(flash, flash, first, count, &fota_flash_info::usable_blocks);
    return wrong ? wrong : flash->fota_flash_erase_good_blocks(first, count);
}

int fota_flash_read_bytes(fota_flash flash, std::uint32_t offset, std::uint32_t length,
                          void* buffer) {
    const Lock lock(g.mutex);
    if (const int wrong = check(flash)) return wrong;
    if (buffer == nullptr || length == 0) return kFotaFlashBadArgument;
    const std::uint32_t page_size = flash->page_size;
    const std::uint64_t size = std::uint64_t{flash->info.usable_pages} * page_size;
    if (std::uint64_t{offset} + length > size) return kFotaFlashFailure;
    auto* out = static_cast<std::uint8_t*>(buffer);
    while (length != 0) {
        const std::uint32_t in_page = offset % page_size;
        std::uint32_t count = std::min(page_size - in_page, length);
        if (count == page_size) {  // whole pages go where they belong
            count = length / page_size * page_size;
            const int failed = flash->read(offset / page_size, count / page_size, out);
            if (failed) return failed;
        } else {
            if (const int failed = flash->read(offset / page_size, 1, flash->page.get())) {
                return failed;
            }
            std::memcpy(out, flash->page.get() + in_page, count);
        }
        offset += count;
        length -= count;
        out += count;
    }
    return kFotaFlashOk;
}

int m2mb_fota_base_flash_result_map(int result) {
    switch (result) {
        case kFotaFlashOk:
            return 0;
        case kFotaFlashFailure:
            return -1;
        case kFotaFlashNotInitialised:
            return -170000;
        case kFotaFlashBadArgument:
            return -2;
        case kFotaFlashNoMemory:
            return -3;
        case kFotaFlashNoBlock:
            return -170001;
        default:
            return -170002;
    }
}

int m2mb_fota_base_flash_open(fota_flash* out, const char* name) {
    return m2mb_fota_base_flash_result_map(fota_flash_open(out, name));
}

int m2mb_fota_base_flash_close(fota_flash* flash) {
    return m2mb_fota_base_flash_result_map(fota_flash_close(flash));
}

int m2mb_fota_base_flash_get_info(fota_flash flash, fota_flash_info* out) {
    return m2mb_fota_base_flash_result_map(fota_flash_get_info(flash, out));
}

int m2mb_fota_base_flash_read_pages(fota_flash flash, std::uint32_t first, std::uint32_t count,
                                    void* buffer) {
    return m2mb_fota_base_flash_result_map(fota_flash_read_pages(flash, first, count, buffer));
}

int m2mb_fota_base_flash_write_pages(fota_flash flash, std::uint32_t first, std::uint32_t count,
                                     const void* data) {
    return m2mb_fota_base_flash_result_map(fota_flash_write_pages(flash, first, count, data));
}

int m2mb_fota_base_flash_erase_blocks(fota_flash flash, std::uint32_t first, std::uint32_t count) {
    return m2mb_fota_base_flash_result_map(fota_flash_erase_blocks(flash, first, count));
}
