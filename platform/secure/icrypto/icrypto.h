// What the firmware and the crypto application (platform/secure/cryptoapp) agree on.
//
// An invocation carries the word 1, a command record and room for a response record. Words have 32
// bits and are little-endian; data follows its length.
//
//     command:   id, the context's id where there is one, fields
//     response:  a word without meaning, `Result`, 1 for success or 0, payload
#pragma once

#include <cstdint>

namespace icrypto {

inline constexpr char kName[] = "com_test_app";
inline constexpr std::uint32_t kService = 4096;  // for the firmware only
inline constexpr std::uint32_t kSend = 0;        // its one operation
inline constexpr std::uint32_t kSendCounts = 0x12;
inline constexpr std::uint32_t kSendWord = 1;

inline constexpr std::uint32_t kResponseHeader = 12;

enum Result : std::uint32_t {
    kCarriedOut = 0,
    kMalformed = 1,
    kUnknownContext = 2,  // or buffer, or one of another kind
    kNoMemory = 3,
};

// What the application has room for, and how much of it all customer modules together may hold.
inline constexpr std::uint32_t kLargestBuffer = 65535;
inline constexpr std::uint32_t kMostContexts = 288, kModuleContexts = 256;
inline constexpr std::uint32_t kMostBuffers = 255, kModuleBuffers = 224;
inline constexpr std::uint32_t kBufferBytes = 5 * kLargestBuffer;
inline constexpr std::uint32_t kModuleBufferBytes = 4 * kLargestBuffer;

// The payload of `kFetchLog`: this much room for text, then its length.
inline constexpr std::uint32_t kLogSize = 2048;

enum Command : std::uint32_t {
    kMdInit = 2,
    kMdUpdate = 3,
    kMdFinal = 4,
    kMdOneShot = 5,
    kMdSetup = 6,
    kMdFree = 7,
    kHmacInit = 8,
    kHmacSetup = 9,
    kHmacUpdate = 10,
    kHmacFinal = 11,
    kHmacOneShot = 12,
    kHmacFree = 14,
    kCmacInit = 15,
    kCmacSetup = 16,
    kCmacUpdate = 17,
    kCmacFinal = 18,
    kCmacOneShot = 19,
    kCmacReset = 20,
    kCmacFree = 21,
    kRsaInit = 22,
    kRsaGenerate = 23,
    kRsaEncrypt = 26,
    kRsaDecrypt = 27,
    kRsaSign = 28,
    kRsaVerify = 29,
    kRsaImportKey = 30,
    kRsaImportPublic = 31,
    kRsaExportPublic = 32,
    kRsaExportBlob = 33,
    kRsaImportBlob = 34,
    kRsaFree = 35,
    kEccInit = 36,
    kEccDomain = 37,
    kEccGenerate = 38,
    kEcdh = 39,
    kEcdsaSign = 40,
    kEcdsaVerify = 41,
    kEccImportPublic = 42,
    kEccImportPrivate = 43,
    kEccExportPublic = 45,
    kEccImportBlob = 46,
    kEccExportBlob = 47,
    kEccFree = 48,
    kAesInit = 49,
    kAesGenerate = 50,
    kAesCbc = 51,
    kAesEcb = 52,
    kAesImportKey = 53,
    kAesImportBlob = 54,
    kAesExportBlob = 55,
    kAesFree = 56,
    kDesInit = 57,
    kDesGenerate = 58,
    kDesCbc = 59,
    kDesEcb = 60,
    kDesImportTwoKeys = 61,
    kDesImportThreeKeys = 62,
    kDesImportKey = 63,
    kDesImportBlob = 64,
    kDesExportBlob = 65,
    kDesFree = 66,
    kRandom = 67,
    kGetAlgorithm = 69,
    kEccDomainByGroup = 70,
    kFetchLog = 71,
    kTagged = 72,
};

// ---- `kTagged`, for secure storage: items {16-bit tag, 16-bit length, value padded to 4 bytes}.
// One of them says what to do, the others with what. A buffer's id is one byte, never 0.

enum class Tag : std::uint16_t {
    kFirstKey = 0,  // a context's id
    kSecondKey = 1,
    kVectorOrRecord = 2,
    kLength = 3,
    kSource = 4,
    kDestination = 5,
    kSourceOffset = 6,
    kDestinationOffset = 7,
    kSignRecord = 8,  // answers the signature
    kSealRecord = 9,  // answers the record, enciphered when its attributes say so, and signed
    kAllocate = 10,   // a 16-bit size; answers the id
    kPut = 11,
    kPutExtended = 12,
    kPutRecord = 13,
    kDigest = 14,  // its type
    kFinish = 15,
    kCipher = 16,       // 1 encrypts, 0 decrypts
    kXor = 17,          // the length
    kRotate = 18,       // bits, to the left
    kWriteRecord = 19,  // a record; answers it sealed, with the source's bytes as its data
    kRead = 20,         // a buffer's id; answers as much as there is room for
    kFree = 21,
    kImport = 22,  // the record's data becomes the second key
    kFind = 23,    // a text with its NUL; answers the position
};
inline constexpr std::uint32_t kTags = 24;

// ---- The record of a stored item: signature, then 16 bits each of nothing, id, attributes and
// length, then the data, padded with zeros to whole AES blocks. The signature is over all behind
// it.

inline constexpr std::uint32_t kSignatureSize = 32;
inline constexpr std::uint32_t kRecordHeader = 40;
inline constexpr std::uint16_t kEnciphered = 0x20;  // the attribute: AES-CBC with a zero vector

constexpr std::uint32_t record_size(std::uint16_t length) {
    return kRecordHeader + ((length + 15u) & ~15u);
}

}  // namespace icrypto
