// For tests that compare messages byte by byte: the elements they are made of.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <string_view>

#include "platform/modem/node/service.h"

namespace testing_modem {

using modem::Bytes;

inline const Bytes kDone{0x02, 8, 0, 0, 0, 0, 0, 0, 0, 0, 0};  // the result of a success

inline Bytes refused(std::uint8_t error) { return {0x02, 8, 0, 1, 0, 0, 0, error, 0, 0, 0}; }

inline Bytes text(std::uint8_t tag, std::string_view value) {
    Bytes element{tag, static_cast<std::uint8_t>(value.size()), 0};
    element.insert(element.end(), value.begin(), value.end());
    return element;
}

inline Bytes word(std::uint8_t tag, std::uint8_t value) { return {tag, 4, 0, value, 0, 0, 0}; }

inline Bytes join(std::initializer_list<Bytes> parts) {
    Bytes all;
    for (const Bytes& part : parts) all.insert(all.end(), part.begin(), part.end());
    return all;
}

}  // namespace testing_modem
