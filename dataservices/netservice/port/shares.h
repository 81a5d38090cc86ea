// What each user of the stack leaves to the others of what is scarce. A number means something only
// beside its neighbours: the less somebody leaves, the more waits for it.
#pragma once

#include <cstdint>

// Of the 32 largest packet buffers, whose free ones `pk_free_count` tells.
namespace net::left_by {

inline constexpr std::uint32_t kNeighbour = 2;   // the question for a neighbour's address
inline constexpr std::uint32_t kTcpSegment = 2;  // that arrives
inline constexpr std::uint32_t kSender = 3;      // whose socket holds nothing yet
inline constexpr std::uint32_t kRepair = 4;      // of a stream in which segments are missing
inline constexpr std::uint32_t kTlsSender = kSender + 2;  // a record takes two segments
inline constexpr std::uint32_t kToModule = 6;   // of a host on the USB cable to the module itself
inline constexpr std::uint32_t kBurst = 8;      // of a stream, whose own acknowledgments need them
inline constexpr std::uint32_t kTlsReader = 8;  // what has been deciphered
inline constexpr std::uint32_t kFragments = 8;  // that come one behind the other
inline constexpr std::uint32_t kBusySender = 10;     // whose socket holds a little
inline constexpr std::uint32_t kHost = 12;           // on the USB cable to the network
inline constexpr std::uint32_t kBacklog = 16;        // of a sender; half of them
inline constexpr std::uint32_t kSlowFragments = 20;  // some of which may be lost
inline constexpr std::uint32_t kUnread = 20;         // datagrams; more than any sender leaves

}  // namespace net::left_by

// Of the 64 packets that a channel to the modem takes. Beyond the first number somebody is held
// back, but for a few packets of its own.
namespace net::under_way {

inline constexpr std::uint32_t kMostForModules = 20, kFewOfAModule = 4, kNearlyFull = 60;
inline constexpr std::uint32_t kMostForHost = 47, kFewOfTheHost = 2;

}  // namespace net::under_way
