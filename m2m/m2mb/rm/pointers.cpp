#include "m2m/m2mb/rm/pointers.h"

#include "core/kernel/dxi/module_access.h"
#include "core/kernel/module/module.h"

namespace rm {
namespace {

std::uint64_t length_of(const M2MB_RM_LENGTH_T& length, const Record& request) {
    if (length.field == 0) return length.bytes;
    const std::uint64_t size = request.word(length.field, length.width);
    return length.factor != 0 ? size * request.word(length.factor) : size;
}

// Nothing is known of the text but that it begins there. -1: it has no end that may be read.
std::int64_t text_length(std::uint32_t address) {
    constexpr std::uint32_t kPiece = 64;
    const char* text = reinterpret_cast<const char*>(address);
    for (std::uint32_t i = 0;; i += kPiece) {
        const bool whole = kron_module_may_read(address + i, kPiece);
        for (std::uint32_t k = i; k < i + kPiece; ++k) {
            if (!whole && !kron_module_may_read(address + k, 1)) return -1;
            if (text[k] == '\0') return k;
        }
    }
}

}  // namespace

bool Pointers::check(const M2MB_RM_FAMILY_T& row, std::uint32_t subfunction, Record& request) {
    for (const M2MB_RM_POINTER_T& pointer : row.pointers) {
        if (pointer.subfunction != subfunction) continue;
        const std::uint32_t address = request.word(pointer.offset);
        if (address == 0) continue;
        const std::uint64_t length = length_of(pointer.length, request);
        const auto size = static_cast<std::uint32_t>(length);
        if (size != length) return false;
        const bool sound = pointer.use == M2MB_RM_READ    ? kron_module_may_read(address, size)
                           : pointer.use == M2MB_RM_WRITE ? kron_module_may_write(address, size)
                           : pointer.use == M2MB_RM_TEXT  ? copy_text(pointer.offset, request)
                                                          : kron_addr_in_module_code(address);
        if (!sound) return false;
    }
    return true;
}

bool Pointers::copy_text(std::uint32_t offset, Record& request) {
    if (count_ == kMostTexts) return false;
    m2mb::Ptr<char[]>& copy = texts_[count_++];
    copy.reset(m2mb_rm_copy_text(reinterpret_cast<const char*>(request.word(offset))));
    request.set_word(offset, reinterpret_cast<std::uint32_t>(copy.get()));
    return copy != nullptr;
}

}  // namespace rm

char* m2mb_rm_copy_text(const char* of_module) {
    const std::int64_t length = rm::text_length(reinterpret_cast<std::uint32_t>(of_module));
    if (length < 0) return nullptr;
    const auto size = static_cast<std::uint32_t>(length) + 1;
    m2mb::Ptr<char[]> copy(static_cast<char*>(m2mb_os_malloc(size)));
    if (copy == nullptr) return nullptr;
    return dxi_copy_text_from_module(copy.get(), size, of_module) ? copy.release() : nullptr;
}
