// The packets of MQTT 3.1.1, in the caller's buffers.
//
// An `encode` gives the packet's length, or 0 when it does not fit or a field is out of range. A
// `decode` takes one whole packet and gives 1, or 0 for a malformed one; texts point into it.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

namespace mqttpacket {

enum Type : std::uint8_t {
    kConnect = 1,
    kConnack,
    kPublish,
    kPuback,
    kPubrec,
    kPubrel,
    kPubcomp,
    kSubscribe,
    kSuback,
    kUnsubscribe,
    kUnsuback,
    kPingreq,
    kPingresp,
    kDisconnect,
};
constexpr Type type_of(std::uint8_t first_byte) { return static_cast<Type>(first_byte >> 4); }

inline constexpr std::uint8_t kDupBit = 0x08;  // of a PUBLISH's first byte
inline constexpr std::uint8_t kHighestQos = 2;
inline constexpr std::uint8_t kRefused = 0x80;  // a code of a SUBACK

using Out = std::span<std::uint8_t>;
using In = std::span<const std::uint8_t>;

struct Connect {
    struct Will {
        std::string_view topic, message;
        std::uint8_t qos;
        bool retain;
    };
    std::uint16_t keep_alive_s;
    bool clean_session;
    std::string_view client_id;
    std::optional<Will> will = {};
    std::optional<std::string_view> user = {}, password = {};  // a password needs a user
};
struct Connack {
    bool session_present;
    std::uint8_t code;
};
struct Publish {
    bool dup;
    std::uint8_t qos;  // decoded as it stands, also 3
    bool retain;
    std::uint16_t id;  // not sent with QoS 0
    std::string_view topic, payload;
};
struct Ack {  // PUBACK, PUBREC, PUBREL or PUBCOMP; decoded also UNSUBACK
    Type type;
    std::uint16_t id;
};
struct Subscribe {
    std::uint16_t id;
    std::span<const std::string_view> filters;
    In qos;  // one for each
};
struct Suback {
    std::uint16_t id;
    In codes;
};
struct Unsubscribe {
    std::uint16_t id;
    std::span<const std::string_view> filters;
};

// With an `out` that has no address, they only tell the length.
int encode(Out out, const Connect& packet);
int encode(Out out, const Publish& packet);
int encode(Out out, const Ack& packet);
int encode(Out out, const Subscribe& packet);
int encode(Out out, const Unsubscribe& packet);
int encode(Out out, Type bare);  // PINGREQ or DISCONNECT

int decode(In in, Connack& packet);
int decode(In in, Publish& packet);
int decode(In in, Ack& packet);
int decode(In in, Suback& packet);

// The remaining length, as its bytes arrive.
struct Length {
    enum Progress { kMore, kWhole, kMalformed };
    Progress add(std::uint8_t byte);

    std::uint32_t value = 0;
    std::uint8_t bytes = 0;
};

}  // namespace mqttpacket
