// The tagged command to the crypto application in the trusted execution environment.
#pragma once

#include <concepts>
#include <initializer_list>

#include "m2m/m2mb/secure_ms/record.h"

namespace secure_ms {

using icrypto::Tag;

// A number of its type's size, or at most 65,535 bytes of the caller's.
struct TaggedItem {
    TaggedItem(Tag item_tag, Bytes value) : tag(item_tag), size(value.size()), data(value.data()) {}
    template <std::unsigned_integral Number>
    TaggedItem(Tag item_tag, Number value) : tag(item_tag), size(sizeof value), number(value) {}

    TaggedItem only_if(bool is_wanted) const {
        TaggedItem item = *this;
        item.is_sent = is_wanted;
        return item;
    }

    Tag tag;
    std::uint16_t size;
    const void* data = nullptr;
    std::uint32_t number = 0;
    bool is_sent = true;
};

TaggedItem key(Tag tag, const M2MB_CRYPTO_CTX_T* context);  // left out for null

// Fills `answer` whole, or not at all. `declined` is the error when the command was sound and could
// not be done. `name` is for the trace.
[[nodiscard]] Error tee_send(const char* name, std::initializer_list<TaggedItem> items,
                             std::span<std::uint8_t> answer = {},
                             Error declined = M2MB_SECURE_MS_CRYPTO_FAILURE);

}  // namespace secure_ms
