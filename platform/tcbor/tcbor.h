// CBOR (RFC 7049) with definite lengths, in buffers that the caller brings. Both worlds use it.
// Nothing is allocated, and nothing is read or written outside the buffer.
//
//     TCBOREncodeContext out;
//     TCBOREncode_Init(&out, buffer, sizeof buffer);
//     TCBOREncode_OpenMap(&out);
//     TCBOREncode_AddInt64(&out, {.number = 52}, 256);
//     TCBOREncode_Close(&out);
//     if (TCBOREncode_Finish(&out, &encoded) != tcbor::kOk) return kFailed;
//
//     TCBORDecodeContext in;
//     TCBORDecode_Init(&in, encoded.data(), encoded.size(), tcbor::Mode::kNormal);
//     for (TCBORItem item; TCBORDecode_GetNext(&in, &item) == tcbor::kOk;) use(item);
#pragma once

#include <cstdint>
#include <span>

namespace tcbor {

enum Error : std::uint8_t {
    kOk = 0,
    kBufferTooSmall = 1,
    kNestedTooDeep = 2,
    kTooManyItems = 3,
    kNothingToClose = 4,
    kUnsupported = 5,  // an indefinite length, or reserved additional information
    kEndOfInput = 6,   // also the normal end of a list
    kBadLength = 7,
    kIntegerTooSmall = 9,
    kBadLabel = 10,
    kStillOpen = 11,
    kDateOutOfRange = 13,
    kBadSimpleValue = 14,
    kBadTagContent = 15,
};

enum Type : std::uint8_t {
    kNone = 0,
    kInt64 = 2,
    kUInt64 = 3,  // only for 2^63 and above
    kArray = 4,
    kMap = 5,
    kBytes = 6,
    kText = 7,
    kPositiveBignum = 9,
    kNegativeBignum = 10,
    kDateText = 11,
    kDateEpoch = 12,
    kOtherSimple = 13,  // floating-point numbers too: `uint64` holds their bits
    kFalse = 20,
    kTrue = 21,
    kNull = 22,
    kUndefined = 23,
    kTag = 254,  // never handed out
};

enum class Mode : std::uint32_t { kNormal = 0, kTextLabelsOnly = 1, kMapsAsArrays = 2 };

// The least number of bytes behind an integer's first byte.
enum class Width { kShortest = 0, kFourBytes = 4, kEightBytes = 8 };

constexpr unsigned kMaxNesting = 10;
constexpr std::int64_t kNoLabel = INT64_MAX;
constexpr std::uint64_t kNoTag = UINT64_MAX;

// What is written in front of an item. A text label takes the place of a number.
struct Labels {
    const char* text = nullptr;
    std::int64_t number = kNoLabel;
    std::uint64_t tag = kNoTag;
};

// A string's bytes inside the decoder's input.
struct String {
    const std::uint8_t* data;
    std::uint32_t length;

    std::span<const std::uint8_t> bytes() const { return {data, length}; }
};

union Value {
    std::int64_t int64;
    std::uint64_t uint64;
    String string;
    std::uint16_t count;  // of an array's elements or a map's pairs
};

}  // namespace tcbor

struct TCBOROutBuf {
    std::uint8_t* data;  // null: only measure
    std::uint32_t used;
    std::uint32_t capacity;
    std::uint16_t magic;
    bool failed;
};

// A context points into itself: do not copy one that is in use.
struct TCBOREncodeContext {
    struct Level {
        std::uint32_t start;
        std::uint16_t items;
        std::uint8_t major_type;
        bool wrap;
    };
    TCBOROutBuf out;
    tcbor::Error error;
    Level levels[tcbor::kMaxNesting + 1];
    Level* current;
};

struct TCBORDecodeContext {
    struct Level {
        std::uint16_t remaining;
        std::uint8_t major_type;
    };
    const std::uint8_t* data;
    std::uint32_t length;
    std::uint32_t offset;
    std::uint16_t magic;
    bool out_of_input;
    tcbor::Mode mode;
    Level levels[tcbor::kMaxNesting + 1];
    Level* current;
};

struct TCBORItem {
    tcbor::Type type;
    std::uint8_t nesting_level;
    tcbor::Type label_type;  // kNone outside a map
    tcbor::Value value;
    tcbor::Value label;
    std::uint64_t tag_bits;  // bit n for tag n up to 62, bit 63 for tag 55799
};

// With a null buffer the encoder writes nothing and finishes with the length it would need.
void TCBOREncode_Init(TCBOREncodeContext* context, void* buffer, std::uint32_t capacity);

// The first error stays and ends all writing, so it is enough to check the finish.
tcbor::Error TCBOREncode_AddInt64(TCBOREncodeContext* context, const tcbor::Labels& labels,
                                  std::int64_t value);
tcbor::Error TCBOREncode_AddUInt64(TCBOREncodeContext* context, const tcbor::Labels& labels,
                                   std::uint64_t value,
                                   tcbor::Width width = tcbor::Width::kShortest);
tcbor::Error TCBOREncode_AddBool(TCBOREncodeContext* context, const tcbor::Labels& labels,
                                 bool value);
tcbor::Error TCBOREncode_AddBytes(TCBOREncodeContext* context, const tcbor::Labels& labels,
                                  const void* data, std::uint32_t length);
tcbor::Error TCBOREncode_AddText(TCBOREncodeContext* context, const tcbor::Labels& labels,
                                 const char* text, std::uint32_t length);
tcbor::Error TCBOREncode_OpenArray(TCBOREncodeContext* context, const tcbor::Labels& labels = {});
// With `wrap` the map is closed inside a byte string.
tcbor::Error TCBOREncode_OpenMap(TCBOREncodeContext* context, const tcbor::Labels& labels = {},
                                 bool wrap = false);
tcbor::Error TCBOREncode_Close(TCBOREncodeContext* context);

// The result is written only on success. A measuring encoder gives an empty span: ask for the size.
[[nodiscard]] tcbor::Error TCBOREncode_Finish(TCBOREncodeContext* context,
                                              std::span<const std::uint8_t>* result);
[[nodiscard]] tcbor::Error TCBOREncode_FinishGetSize(TCBOREncodeContext* context,
                                                     std::uint32_t* length);

// The input must outlive the items: strings are not copied.
void TCBORDecode_Init(TCBORDecodeContext* context, const void* buffer, std::uint32_t length,
                      tcbor::Mode mode);

// The next item in the order of the input. An array or map comes first, then what it holds.
[[nodiscard]] tcbor::Error TCBORDecode_GetNext(TCBORDecodeContext* context, TCBORItem* item);
