// Messages between processors: how a service is described, and the coding of its messages.
//
// On the wire a message is a header of 7 bytes and elements {tag u8, length u16, value}, all
// little-endian and unpadded. In memory it is a plain structure. Both sides use the same
// description, one header a service; `dms.h` is a good one to copy. How to write one stands in
// `service.h`. The header defines the service's object, by which everybody names it: the
// firmware's clients and services (`core/mproc/pcx`), the modem's (`platform/modem/node`).
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "platform/bytes/bytes.h"

// What the calls of the message framework answer.
enum pcx_result : std::int32_t {
    kPcxOk = 0,
    kPcxFailed = -1,
    kPcxNoServer = -2,
    kPcxTimeout = -3,
    kPcxNotCoded = -4,  // the structure or the bytes do not fit the description
    kPcxNoMemory = -5,
    kPcxBadArgument = -17,  // also a size that differs from the message's structure
    kPcxBadHandle = -18,
};

// The error word of a response whose result word is 1.
enum pcx_service_error : std::uint32_t {
    kPcxErrorNone = 0,
    kPcxErrorMalformed = 1,
    kPcxErrorCallRefused = 14,
    kPcxErrorNotProvisioned = 16,
    kPcxErrorNothingToAbort = 22,
    kPcxErrorRefused = 23,
    kPcxErrorSettingRefused = 25,
    kPcxErrorFlowSuspended = 44,
    kPcxErrorBadArgument = 48,
    kPcxErrorNotAllowedNow = 52,  // this and 93 may come with the result word 0
    kPcxErrorNoSuchMessage = 80,
    kPcxErrorNoSuchProfile = 81,
    kPcxErrorNotReady = 93,
    kPcxErrorNotSupported = 94,
};

enum pcx_message_kind : std::uint8_t {
    kPcxRequest = 0,
    kPcxResponse = 1,
    kPcxIndication = 2,
};

struct pcx_header {
    static constexpr std::size_t kSize = 7;

    std::uint8_t kind = 0;
    std::uint16_t transaction = 0;
    std::uint16_t message = 0;
    std::uint16_t length = 0;  // of the elements that follow

    void write(ByteWriter& out) const;
    // False unless the whole header is there, its kind exists and exactly `length` bytes follow.
    bool read(ByteReader& in);
};

// The whole message that refuses a request: a result element alone.
std::array<std::uint8_t, pcx_header::kSize + 11> pcx_refusal(const pcx_header& request,
                                                             std::uint32_t error);

namespace pcx_idl {
struct Service;
}
using pcx_service_object = const pcx_idl::Service*;

// The size of a message's structure; 0 for a message without elements.
std::int32_t pcx_idl_get_message_c_struct_len(pcx_service_object service, std::uint32_t kind,
                                              std::uint32_t message, std::uint32_t* size);

// Elements only, without the header.
std::int32_t pcx_idl_message_encode(pcx_service_object service, std::uint32_t kind,
                                    std::uint32_t message, const void* structure,
                                    std::uint32_t structure_size, void* buffer,
                                    std::uint32_t buffer_size, std::uint32_t* length);
// Clears the structure first. Unknown tags are skipped.
std::int32_t pcx_idl_message_decode(pcx_service_object service, std::uint32_t kind,
                                    std::uint32_t message, const void* buffer, std::uint32_t length,
                                    void* structure, std::uint32_t structure_size);

// Enough for every encoding of that message; 0 when the service has no such message.
std::uint32_t pcx_idl_message_most(pcx_service_object service, std::uint32_t kind,
                                   std::uint32_t message);

std::uint32_t pcx_idl_service_id(pcx_service_object service);
