// A server's request and the answer to it, as the transport hands them over.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string_view>

#include "m2m/lwm2m/base/address.h"
#include "m2m/lwm2m/base/agent.h"
#include "m2m/lwm2m/base/result.h"

namespace lwm2m {

inline constexpr int kNoFormat = -1;
inline constexpr int kLinkFormat = 40;
inline constexpr int kNoResponse = -2;                // as a response's code
inline constexpr std::size_t kAnswerSize = 6 * 1024;  // of an answer or a notification
inline constexpr std::size_t kTokenLimit = 10;

enum class Method : std::uint8_t {
    kGet = 0,
    kPut = 1,
    kPost = 2,
    kDelete = 3,
    kObserve = 4,
    kCancelObserve = 5,
};

struct Request {
    Method method = Method::kGet;
    Lwm2mCoreContext* context = nullptr;
    Address source;
    std::string_view path;   // "/3/0/1"; "/" for a request without one
    std::string_view query;  // "?pmin=10"; "?" or nothing for a request without one
    std::span<const std::uint8_t> token;
    int content_format = kNoFormat;  // of the payload; in the three kinds of GET, what is accepted
    std::span<const std::uint8_t> payload;
};

struct Response {
    int code = kBadRequest;  // 200 to 500, or `kNoResponse`
    int content_format = kNoFormat;
    std::span<std::uint8_t> buffer;  // the caller's, `kAnswerSize` bytes
    std::size_t length = 0;          // behind `kCreated` the bytes are the new instance's path
    int sequence = 0;                // of an observation's first value
};

// Fills the response. The result is 0 only for the code 200, and -1 else.
using RequestHandler = int (*)(const Request& request, Response* response);

}  // namespace lwm2m

// Every request comes here. A peer without an account gets `kUnauthorized`; a server that is
// disabled or not registered gets no answer. All others go to their endpoint's handler.
int Lwm2mCore_HandleCoapRequest(const lwm2m::Request& request, lwm2m::Response* response);

// The handler of the endpoint "/" and of all objects, instances and resources.
int Lwm2mCore_HandleObjectRequest(const lwm2m::Request& request, lwm2m::Response* response);
