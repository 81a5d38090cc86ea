// The numbers that the firmware and the secure world agree on.
#pragma once

#include <cstdint>

namespace secure {

// Ids of monitor calls, with their arguments. Addresses are physical ones.
enum CallId : std::uint32_t {
    kBootCommand = 0x02000109,      // two words
    kWarmBootAddress = 0x02000111,  // entry, four masks, flags
    kReadRegister = 0x02000501,     // address
    kWriteRegister = 0x02000502,    // address, value
    kConventionQuery = 0x02000601,  // the id that is asked for
    kFeatureVersion = 0x02000603,   // feature
    kRandomBytes = 0x02000A01,      // address, length

    kLoadApplication = 0x32000101,    // length of the metadata, length, address
    kUnloadApplication = 0x32000102,  // application
    kFindApplication = 0x32000103,    // address and length of the name
    kApplicationRegion = 0x32000105,  // address, size
    kRegisterLog = 0x32000106,        // address, size
    kLoadLibrary = 0x32000107,        // like an application
    kUnloadLibrary = 0x32000108,

    kRegisterListenerOld = 0x32000201,   // listener, address, size
    kDeregisterListener = 0x32000202,    // listener
    kListenerAnswer = 0x32000203,        // listener, status
    kContinueOld = 0x32000204,           // session
    kListenerAnswerListed = 0x32000205,  // listener, status, address and length of a whitelist
    kRegisterListener = 0x32000206,
    kContinue = 0x32000207,

    kModuleMetadata = 0x32000301,  // address and length of a bare module's header
    kModuleRange = 0x32000302,     // address and length of all of it
    kModuleVerify = 0x32000303,
    kModuleDone = 0x32000304,

    kInvoke = 0x32000600,  // address and size of the invocation, and of a second buffer
};
inline constexpr std::uint32_t kFastCall = 0x80000000;
inline constexpr std::uint32_t kMostCallArguments = 10;

// What the monitor says of a call.
enum Status : std::int32_t {
    kDone = 0,
    kInterrupted = 1,  // not over yet
    kFailed = -1,      // also: no such id, or no world
    kBadArgument = -2,
    kBusy = -12,
};

// The first result word of the calls 0x32......
enum Outcome : std::uint32_t {
    kSuccess = 0,
    kNeedsListener = 1,  // then `kListenerId` and the listener
    kBlocked = 2,        // then a session, and the listener that is in its way
    kRefused = 0xFFFFFFFF,
};
// The second one says what the third one is.
inline constexpr std::uint32_t kApplicationId = 0xEE01;
inline constexpr std::uint32_t kListenerId = 0xEE02;

inline constexpr std::uint32_t kVersionFeature = 10;

// The log ring: 16 bits each for the number of wraps and the next place, then the text.
inline constexpr std::uint32_t kLogHeaderSize = 4;
inline constexpr std::uint32_t kLogTextSize = 4096;
inline constexpr std::uint32_t kLogRingSize = kLogHeaderSize + kLogTextSize;

// An invocation: handle, operation and counts, then for each argument two words: offset and size of
// a buffer, or the handle of an object.
inline constexpr std::uint32_t kInvocationHeaderSize = 12;
inline constexpr std::uint32_t kInvocationEntrySize = 8;
inline constexpr std::uint32_t kNoHandle = 0;    // an output object that is null
inline constexpr std::uint32_t kRootHandle = 1;  // as an argument: the null object

// The world's own objects.
inline constexpr std::uint32_t kRootGetOpener = 1;  // credentials in, opener out
inline constexpr std::uint32_t kOpenerOpen = 0;     // class id in, its object out
inline constexpr std::uint32_t kAppLoaderClass = 3;
inline constexpr std::uint32_t kLoaderLoadFromBuffer = 0;    // image in, controller out
inline constexpr std::uint32_t kControllerGetAppObject = 2;  // object out

// Labels in the CBOR map of a caller's credentials.
inline constexpr int kCredentialUid = 1;
inline constexpr int kCredentialTime = 6;

}  // namespace secure
