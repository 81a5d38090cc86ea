// For tests that watch or answer monitor calls.
#pragma once

#include <vector>

#include "platform/bytes/bytes.h"
#include "platform/hw/registers.h"
#include "platform/secure/monitor/monitor.h"

namespace testing_monitor {

// A request in a legacy command buffer.
struct Command {
    std::uint32_t service, command;
    std::vector<std::uint8_t> request;

    bool operator==(const Command&) const = default;
};

// A monitor that knows only the legacy convention. It reads and writes registers, and shows every
// command to `seen`.
inline void be_legacy(std::function<void(const Command&)> seen) {
    constexpr std::uint32_t kRead = 0x01401221;
    secure::script_monitor([=](const secure::Call& call) -> secure::Scripted {
        if (call.kind == secure::Call::kArmv8) return {secure::kFailed};
        if (call.kind == secure::Call::kLegacyRegister) {
            if (call.id == kRead) return {secure::kDone, {hw::read32(call.args[0])}};
            hw::write32(call.args[0], call.args[1]);
            return {secure::kDone};
        }
        ByteReader header(call.buffer.subspan(4));
        const auto begin = call.buffer.begin() + header.le32();
        const auto end = call.buffer.begin() + header.le32();
        seen({call.id >> 10, call.id & 0x3FF, {begin, end}});
        return {secure::kDone};
    });
}

// Adds the id of every call to `ids`, and lets it go its way.
inline void record(std::vector<std::uint32_t>* ids) {
    secure::script_monitor([=](const secure::Call& call) -> std::optional<secure::Scripted> {
        ids->push_back(call.id);
        return std::nullopt;
    });
}

}  // namespace testing_monitor
