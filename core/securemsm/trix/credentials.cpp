// Who asks for an opener, and when.
#include <cstring>

#include "core/securemsm/trix/internal.h"
#include "core/services/msg/msg.h"
#include "core/services/time/time.h"
#include "platform/secure/protocol/protocol.h"
#include "platform/tcbor/tcbor.h"

namespace {

// 3657 days of 86,400,000 ms: 3652 to 1 January 1980 and five more to the 6th, where GPS time
// begins.
constexpr std::uint64_t kMsFrom1970To1980 = 315'964'800'000;
constexpr int kNoRoom = 10;
constexpr int kEncodingError = 12;

int trix_cred_encode(std::uint32_t uid, void* buffer, std::uint32_t size, std::uint32_t* length) {
    TCBOREncodeContext out;
    TCBOREncode_Init(&out, buffer, size);
    TCBOREncode_OpenMap(&out);
    TCBOREncode_AddUInt64(&out, {.number = secure::kCredentialUid}, uid);
    TCBOREncode_AddUInt64(&out, {.number = secure::kCredentialTime},
                          time_get_ms_u64() + kMsFrom1970To1980);
    TCBOREncode_Close(&out);
    const tcbor::Error error = TCBOREncode_FinishGetSize(&out, length);
    if (error == tcbor::kOk) return 0;
    // Told apart from other errors and not logged, so a caller can see that only the size was
    // wrong.
    if (error == tcbor::kBufferTooSmall) return kNoRoom;
    MSG_ERROR("Encoding error %d occured\n", error);
    return kEncodingError;
}

}  // namespace

// With size 0 nothing is encoded and `length` is left as it was. Otherwise the buffer is zeroed
// first, so no old bytes follow the map, and again after a failure, so no half-written map
// remains.
int smcInvokeCred_GetCredentials(std::uint32_t uid, void* buffer, std::uint32_t size,
                                 std::uint32_t* length) {
    if (size == 0) return 0;
    if (buffer == nullptr) return kTrixInvalid;
    std::memset(buffer, 0, size);
    const int result = trix_cred_encode(uid, buffer, size, length);
    if (result != 0) std::memset(buffer, 0, size);
    return result;
}
