// Parameter lists: CBOR maps with small labels, read as the keymaster's tags.
#pragma once

#include <array>
#include <cstdint>
#include <optional>

#include "keymaster/context/context.h"
#include "platform/tcbor/tcbor.h"

namespace km {

// The top four bits are the type.
enum Tag : std::uint32_t {
    kTagPurpose = 0x20000001,
    kTagAlgorithm = 0x10000002,
    kTagKeySize = 0x30000003,
    kTagBlockMode = 0x20000004,
    kTagDigest = 0x20000005,
    kTagPadding = 0x20000006,
    kTagCallerNonce = 0x70000007,
    kTagMinMacLength = 0x30000008,
    kTagCurve = 0x1000000A,
    kTagPublicExponent = 0x500000C8,
    kTagApplicationId = 0x90000259,
    kTagApplicationData = 0x900002BC,
    kTagNonce = 0x900003E9,
};

struct ParameterList {
    explicit ParameterList(Bytes list) {
        TCBORDecode_Init(&decoder, list.data(), list.size(), tcbor::Mode::kNormal);
    }
    ParameterList(const ParameterList&) = delete;

    TCBORDecodeContext decoder;
    std::optional<std::int64_t> label;  // the last one; an array's elements stand under it
    std::array<std::uint8_t, 8> integer_as_bytes{};
};

bool is_allowed(Tag tag, std::uint64_t value);  // for an enumeration

}  // namespace km

struct km_param {
    km::Tag tag;
    union {
        std::uint64_t long_value;
        std::uint32_t value;
        tcbor::String string;  // lasts until the next parameter is read
    };
};
static_assert(sizeof(km_param) == 12);

// 0, or `tcbor::kEndOfInput` after the last parameter, or an error of the codec's or the service's.
[[nodiscard]] int km_cbor_read_params(km::ParameterList& list, km_param* parameter);

[[nodiscard]] int getAppId(trix_object credentials, km::KeyContext& context);
[[nodiscard]] int parseGenImportKey(km::Bytes parameters, km::KeyContext& context);
[[nodiscard]] int parseBeginInputs(km::Bytes parameters, km::KeyContext& context);

// Update and finish use no parameter; this logs their tags.
void log_parameters(km::Bytes parameters);
