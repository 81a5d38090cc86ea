// The parameters of the +M2M commands. What is malformed or out of range gives nothing.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "dataservices/iot_app/lwm2m/values/values.h"

namespace lwm2m_at {

// Only the trace shows them; the host reads ERROR.
enum Error : int {
    kRefused = -21,        // by the client
    kNoApplication = -31,  // also: an id map is loaded already
    kConflict = -40,
    kUnknownFormat = -41,
    kBadParameter = -51,
    kBadOrder = -53,
    kBadCount = -54,
    kNoMemory = -60,
    kReservedObject = -81,
    kNested = -82,
    kNoObservation = 174,
    kBadPath = 175,
    kUnknownMessage = 185,
    kMapNoMemory = 196,
    kBadResourcePair = 200,
    kBadObjectPair = 201,
    kNoContinuation = 203,
    kBadLine = 205,
    kNoData = 223,
    kNotWritten = 236,
};

inline constexpr std::size_t kLongestParameter = 512;

// Decimal, or hexadecimal behind "0x".
std::optional<std::uint32_t> to_number(std::string_view text, std::uint32_t most = UINT32_MAX);
std::optional<bool> to_flag(std::string_view text);
std::optional<double> to_float(std::string_view text);
std::optional<std::string_view> to_text(std::string_view quoted);  // not empty
std::optional<lwm2m_uri> to_path(std::string_view quoted);

// Of a type from 4 to 9. 0 or an `Error`; the value is the caller's, for `discard`.
int to_value(std::uint32_t type, std::string_view text, lwm2m_value* out);
void discard(lwm2m_value& value);  // wipes and frees what it owns

// Takes the part before the first `separator` off the text, and that too.
std::string_view take_until(std::string_view& text, char separator);

// A value that comes in pieces, each with the number of those still to come.
class Pieces {
  public:
    bool is_open() const { return remaining_ != 0; }

    // 0 or an `Error`, which drops the pieces so far.
    int add(const lwm2m_uri& path, std::uint32_t type, std::string_view text,
            std::uint32_t remaining);
    lwm2m_value take();  // after the last
    void drop();

  private:
    int join(lwm2m_value& piece);

    lwm2m_uri path_{};
    lwm2m_value value_{};
    std::uint32_t remaining_ = 0;
};

}  // namespace lwm2m_at
