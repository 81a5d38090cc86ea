// The .device files as text: one device, its properties and their variants by chip version.
#pragma once

#include <cstdint>
#include <string>
#include <variant>
#include <vector>

namespace devices {

using Words = std::vector<std::uint32_t>;
using Bytes = std::vector<std::uint8_t>;
struct Structure {
    std::string header;
    std::string object;
};
using Value = std::variant<std::uint32_t, std::string, Words, Bytes, Structure>;

struct Property {
    std::string name;
    Value value;
};

struct Variant {
    std::uint32_t version;
    std::vector<Property> properties;
};

struct Device {
    std::string name;  // empty: addressed by id
    std::uint32_t id = 0;
    std::vector<Property> properties;
    std::vector<Variant> variants;
};

// Reads one file's text. A fault gives "LINE: what is wrong" in `fault`, which is empty otherwise.
Device parse(const std::string& text, std::string& fault);

}  // namespace devices
