#include "m2m/m2mb/rm/record.h"

#include <algorithm>
#include <cstring>

#include "core/kernel/module/module.h"

namespace rm {
namespace {

constexpr std::uint32_t kSizeWord = 2;

std::uint32_t address(const void* pointer) { return reinterpret_cast<std::uint32_t>(pointer); }

}  // namespace

bool Record::take(void* of_module, std::uint32_t size) {
    original_ = static_cast<std::uint8_t*>(of_module);
    if (original_ != nullptr) {
        std::uint16_t given = 0;
        if (kron_copy_from_user(&given, sizeof given, original_, sizeof given) != 0) return false;
        given_ = given;
    }
    if (size == kAsGiven) size = given_;
    if (original_ == nullptr && size == 0) return true;

    // The copy, and behind it how it was before.
    const std::uint32_t room = std::max<std::uint32_t>((size + 3) & ~3u, M2MB_RM_LARGEST_RECORD);
    std::uint8_t* place = small_;
    if (room > M2MB_RM_LARGEST_RECORD) {
        large_.reset(static_cast<std::uint8_t*>(m2mb_os_malloc(2 * room)));
        place = large_.get();
        if (place == nullptr) return false;
    }
    std::memset(place, 0, room);
    common_ = std::min(size, given_);
    if (common_ != 0 && kron_copy_from_user(place, room, original_, common_) != 0) return false;
    const auto own_size = static_cast<std::uint16_t>(size);
    std::memcpy(place, &own_size, sizeof own_size);
    std::memcpy(place + room, place, room);
    bytes_ = place;
    before_ = place + room;
    return true;
}

void Record::give_back() const {
    for (std::uint32_t i = kSizeWord; i < common_; ++i) {
        if (bytes_[i] == before_[i]) continue;
        if (!kron_module_may_write(address(original_ + i), 1)) return;
        original_[i] = bytes_[i];
    }
}

std::uint32_t Record::word(std::uint32_t offset, std::uint32_t width) const {
    std::uint32_t word = 0;
    std::memcpy(&word, bytes_ + offset, width);
    return word;
}

void Record::set_word(std::uint32_t offset, std::uint32_t word) {
    std::memcpy(bytes_ + offset, &word, sizeof word);
    std::memcpy(before_ + offset, &word, sizeof word);
}

}  // namespace rm
