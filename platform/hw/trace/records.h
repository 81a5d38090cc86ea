// A trace is records back to back, little-endian:
//
//     0  E0 a software event, D0 an entity's data; 1 more with a time
//     1  the stimulus port
//     2  the number of the event or the entity
//     3  the writer's option
//     4  the payload's length, 16 bits
//     6  the 19.2 MHz counter, 64 bits, in a record with a time; then the payload
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "platform/bytes/bytes.h"

namespace hw::trace {

inline constexpr std::uint8_t kEventRecord = 0xE0;
inline constexpr std::uint8_t kDataRecord = 0xD0;
inline constexpr std::uint8_t kWithTime = 1;

struct Record {
    std::uint8_t kind, port, number, option;
    std::uint64_t time;
    std::span<const std::uint8_t> payload;
};

// For the host's side: up to the first one that is not whole.
inline std::vector<Record> read_records(ByteReader in) {
    std::vector<Record> records;
    for (;;) {
        Record record{in.u8(), in.u8(), in.u8(), in.u8(), 0, {}};
        const std::uint16_t length = in.le16();
        if ((record.kind & kWithTime) != 0) record.time = in.le64();
        record.kind &= ~kWithTime;
        record.payload = in.bytes(length);
        if (!in.ok() || (record.kind != kEventRecord && record.kind != kDataRecord)) return records;
        records.push_back(record);
    }
}

}  // namespace hw::trace
