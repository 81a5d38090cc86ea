// What the redo log and the index hold: records of steps that change the tree. On the disk a record
// is its pass, the length of its steps and a check sum over all other bytes, 4 bytes each, then the
// steps.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "platform/bytes/bytes.h"
#include "platform/flash/files.h"

namespace flash {

// Each can be done again on a tree where it, and what followed it, was done before: the result is
// the same after the last step. Only kMove cannot, so that it is alone in a log.
struct Step {
    enum Kind : std::uint8_t {
        kMake = 1,        // an empty file, or a directory, with its attributes
        kAttributes = 2,  // of what is there
        kWrite = 3,       // `data` from `number` on
        kResize = 4,      // to `number` bytes
        kRemove = 5,
        kMove = 6,  // to `target`, with the attributes
    };
    Kind kind;
    Path path;
    Path target = {};
    Attributes attributes = {};
    std::uint32_t number = 0;
    std::span<const std::uint8_t> data = {};
};
using Steps = std::vector<Step>;

inline constexpr std::size_t kHeaderSize = 12;

std::vector<std::uint8_t> encode(std::uint32_t pass, const Steps& steps);

// Takes one record; the data of its steps points into the bytes. False, with nothing taken, when
// there is no whole and sound one.
bool decode(ByteReader& in, std::uint32_t* pass, Steps* steps);

}  // namespace flash
