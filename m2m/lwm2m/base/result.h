// Results in the manner of CoAP (class * 100 + detail), and the last one of the calling agent.
#pragma once

namespace lwm2m {

// Of the calls that answer 0 or a negative number.
inline constexpr int kFailed = -1;
inline constexpr int kBadArgument = -2;

enum Result : int {
    kOk = 200,
    kCreated = 201,
    kDeleted = 202,
    kChanged = 204,
    kContent = 205,
    kBadRequest = 400,
    kUnauthorized = 401,
    kNotFound = 404,
    kNotAllowed = 405,
    kInternalError = 500,
    kUnavailable = 503,  // now; the peer may ask again
    // The agent's own
    kOutOfMemory = 999,
    kAlreadyDefined = 1000,
    kDefinedDifferently = 1001,
    kInstanceExists = 1002,
};

}  // namespace lwm2m

// One cell of 16 bits for each task of the table, and one for all other tasks.
int Lwm2m_GetLastError();
void Lwm2m_SetLastError(int result);
constexpr bool Lwm2m_IsSuccess(int result) { return result >= 200 && result <= 299; }
