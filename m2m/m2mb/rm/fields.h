// The addresses in a request, for the rows of family.h. A null address is left to the operation.
//
//     rm::text(&T::name)                  the function gets a copy, good until it returns
//     rm::reads(&T::time)                 as many bytes as it points to
//     rm::reads(&T::key, 16)
//     rm::writes(&T::buffer, &T::length)  the length has 1, 2 or 4 bytes
//     rm::function(&T::callback)          in the module's code
#pragma once

#include <cstdint>
#include <type_traits>

#include "m2m/m2mb/rm/rm.h"

namespace rm {

template <typename T>
std::uint32_t to_word(T value) {
    if constexpr (std::is_pointer_v<T>) {
        return reinterpret_cast<std::uint32_t>(value);
    } else {
        static_assert(sizeof value <= sizeof(std::uint32_t) && !std::is_floating_point_v<T>);
        return static_cast<std::uint32_t>(value);
    }
}

template <typename T>
T from_word(std::uint32_t word) {
    if constexpr (std::is_pointer_v<T>) {
        return reinterpret_cast<T>(word);
    } else {
        return static_cast<T>(word);
    }
}

// What `offsetof` is for a name.
template <typename Request, typename Field>
consteval std::uint8_t offset_of(Field Request::*field) {
    union Overlay {
        char bytes[sizeof(Request)];
        Request request;
    };
    const Overlay overlay{};
    const void* const place = &(overlay.request.*field);
    std::uint8_t offset = 0;
    while (place != &overlay.bytes[offset]) ++offset;
    return offset;
}

template <typename Request>
struct Address {
    template <typename Field>
    consteval Address(Field Request::*field, M2MB_RM_USE how, M2MB_RM_LENGTH_T bytes = {})
        : offset(offset_of(field)), use(how), length(bytes) {
        static_assert(sizeof(Field) == sizeof(void*));
    }

    std::uint8_t offset;
    M2MB_RM_USE use;
    M2MB_RM_LENGTH_T length;
};

template <typename Request, typename Target>
consteval M2MB_RM_LENGTH_T extent(Target* Request::*) {
    return m2mb_rm_bytes(sizeof(Target));
}

template <typename Request, typename Field>
consteval M2MB_RM_LENGTH_T extent(Field Request::*, std::uint16_t bytes) {
    return m2mb_rm_bytes(bytes);
}

template <typename Request, typename Field, typename Length>
consteval M2MB_RM_LENGTH_T extent(Field Request::*, Length Request::*length) {
    // A short negative length would pass the check and grow on its way to the service.
    static_assert(std::is_integral_v<Length> &&
                  (sizeof(Length) == 4 || std::is_unsigned_v<Length>));
    return m2mb_rm_size_in(offset_of(length), sizeof(Length));
}

template <typename Request, typename Field, typename... Length>
consteval Address<Request> reads(Field Request::*field, Length... length) {
    return {field, M2MB_RM_READ, extent(field, length...)};
}

template <typename Request, typename Field, typename... Length>
consteval Address<Request> writes(Field Request::*field, Length... length) {
    return {field, M2MB_RM_WRITE, extent(field, length...)};
}

template <typename Request, typename Field>
consteval Address<Request> text(Field Request::*field) {
    return {field, M2MB_RM_TEXT};
}

template <typename Request, typename Field>
consteval Address<Request> function(Field Request::*field) {
    return {field, M2MB_RM_FUNCTION};
}

}  // namespace rm
