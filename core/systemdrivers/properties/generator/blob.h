// The devices as the firmware reads them: one blob and what goes beside it.
//
// Blob, little-endian: size, offsets of the names, texts, byte sequences and word sequences, count
// of numbered devices, then {id, offset of the block} for each. A block is a run of records, a tag
// word (type in the top byte, offset of the name below) and the value, ended by `kEndOfBlock`.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "core/systemdrivers/properties/generator/source.h"

namespace devices {

struct NamedDevice {
    std::string name;
    std::uint32_t block;
};

struct Directory {
    std::vector<std::uint8_t> blob;
    std::vector<NamedDevice> named;
    std::vector<Structure> structures;
};

Directory build(const std::vector<Device>& devices);

// The C++ source that holds it.
std::string source_of(const Directory& directory);

}  // namespace devices
