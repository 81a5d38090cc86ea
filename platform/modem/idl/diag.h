// The link between the firmware's diagnostic service and the modem's: three serial channels, whose
// far end is there while it drives DTR. All numbers are little-endian.
//
// Data (the modem's messages, events and logs) and command (requests and their responses) carry
// frames: 7E, 01, length (16 bits), packet, 7E. Control carries messages back to back: id and
// length (32 bits each), then that many bytes.
#pragma once

#include <cstdint>

inline constexpr std::uint16_t kDiagLinkData = 0x0402;
inline constexpr std::uint16_t kDiagLinkControl = 0x0403;
inline constexpr std::uint16_t kDiagLinkCommand = 0x0404;

inline constexpr std::uint8_t kDiagLinkFlag = 0x7E;
inline constexpr std::uint8_t kDiagLinkVersion = 1;

enum diag_link_message : std::uint32_t {
    // From the modem, commands that it serves: 255 or 128 for the kind of table, the subsystem (255
    // none), then the first and the last code of each row; 16 bits each.
    kDiagLinkCommands = 1,
    // To the modem: the preset (8 bits), the first and the last id (16 bits each), then the masks:
    // for messages 32 bits an id, for the other two one bit, the lowest of a byte first.
    kDiagLinkMsgMasks = 2,
    kDiagLinkEventMasks = 3,
    kDiagLinkLogMasks = 4,
    // Both ways, and the first message of a side: 2 (32 bits), then the bits below (16).
    kDiagLinkFeatures = 8,
    kDiagLinkPresetCount = 12,  // from the modem, 8 bits
    kDiagLinkPreset = 13,       // to the modem: the one in use, 8 bits
    // To the modem: at what percentage of its buffer it stops and goes on, 8 bits each.
    kDiagLinkState = 17,
};

inline constexpr std::uint16_t kDiagLinkHasPresets = 0x20;
inline constexpr std::uint16_t kDiagLinkHasFrames = 0x40;
