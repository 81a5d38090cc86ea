/*
 * Builds items in the caller's buffer and puts the head of an array or map in front of its content
 * when it closes, once the number of items is known. The add functions write label and tag through
 * add_labels, then head and bytes, and count the item in the innermost level. Bytes go through
 * insert, whose failure flag is separate from the context's error; state combines the two.
 * Initialise first, close what was opened, then finish.
 */
#include <cstring>

#include "platform/bytes/bytes.h"
#include "platform/tcbor/head.h"
#include "platform/tcbor/tcbor.h"

using namespace tcbor;

namespace {

constexpr std::uint16_t kOutBufMagic = 0x0B0F;
// Labels and values count separately, so a map holds at most 32767 pairs.
constexpr std::uint16_t kMaxItems = 65534;
constexpr std::uint32_t kInvalidLength = UINT32_MAX;

// Opens a gap at offset and fills it; an offset equal to used appends. After a failure nothing
// more is written and used stays as it was. With null data only used grows.
void insert(TCBOROutBuf& out, std::uint32_t offset, const void* data, std::uint32_t length) {
    if (out.magic != kOutBufMagic || length > out.capacity - out.used || offset > out.used) {
        out.failed = true;
    }
    if (out.failed || length == 0) return;
    if (out.data != nullptr) {
        std::memmove(out.data + offset + length, out.data + offset, out.used - offset);
        std::memcpy(out.data + offset, data, length);
    }
    out.used += length;
}

void insert_head(TCBOROutBuf& out, std::uint32_t offset, std::uint8_t major_type,
                 std::uint64_t argument, Width width = Width::kShortest) {
    std::uint8_t bytes[9];
    ByteWriter head(bytes);
    const std::uint8_t first = major_type << kMajorShift;
    // The argument picks the shortest form and width can only lengthen it: 1000 gives 19 03 e8,
    // and 2^32 takes eight bytes even with kFourBytes.
    if (argument > UINT32_MAX || width == Width::kEightBytes) {
        head.u8(first | kEightBytesFollow);
        head.be64(argument);
    } else if (argument > UINT16_MAX || width == Width::kFourBytes) {
        head.u8(first | kFourBytesFollow);
        head.be32(argument);
    } else if (argument > UINT8_MAX) {
        head.u8(first | kTwoBytesFollow);
        head.be16(argument);
    } else if (argument >= kOneByteFollows) {
        head.u8(first | kOneByteFollows);
        head.u8(argument);
    } else {
        head.u8(first | argument);
    }
    insert(out, offset, bytes, head.size());
}

// A full buffer is not stored in context.error, so items and levels are still counted after it and
// later closing calls find their level.
Error state(const TCBOREncodeContext& context) {
    if (context.error != kOk) return context.error;
    return context.out.failed ? kBufferTooSmall : kOk;
}

Error fail(TCBOREncodeContext& context, Error error) {
    if (context.error == kOk) context.error = error;
    return context.error;
}

Error count_item(TCBOREncodeContext& context) {
    if (context.current->items == kMaxItems) return fail(context, kTooManyItems);
    ++context.current->items;
    return state(context);
}

// A label is written as an item of its own, with empty Labels so that the recursion ends there,
// and it counts in the level. The tag comes after it because it belongs to the value; a tag is not
// counted.
void add_labels(TCBOREncodeContext& context, const Labels& labels) {
    if (labels.text != nullptr) {
        TCBOREncode_AddText(&context, {}, labels.text, std::strlen(labels.text));
    } else if (labels.number != kNoLabel) {
        TCBOREncode_AddInt64(&context, {}, labels.number);
    }
    if (labels.tag != kNoTag && context.error == kOk) {
        insert_head(context.out, context.out.used, kMajorTag, labels.tag);
    }
}

Error add_head(TCBOREncodeContext& context, const Labels& labels, MajorType major_type,
               std::uint64_t argument, Width width = Width::kShortest) {
    add_labels(context, labels);
    if (context.error != kOk) return context.error;
    insert_head(context.out, context.out.used, major_type, argument, width);
    return count_item(context);
}

Error add_string(TCBOREncodeContext& context, const Labels& labels, MajorType major_type,
                 const void* data, std::uint32_t length) {
    // Checked before anything is written, so no lone label is left behind.
    if (length == kInvalidLength) return fail(context, kBadLength);
    if (add_head(context, labels, major_type, length) == kOk) {
        insert(context.out, context.out.used, data, length);
    }
    return state(context);
}

// Writes only label and tag; start marks the place behind them where TCBOREncode_Close inserts the
// head.
Error open(TCBOREncodeContext& context, const Labels& labels, MajorType major_type, bool wrap) {
    add_labels(context, labels);
    if (context.error != kOk) return context.error;
    // Level 0 stands for the top, which leaves ten for open containers.
    if (context.current == &context.levels[kMaxNesting]) return fail(context, kNestedTooDeep);
    *++context.current = {context.out.used, 0, major_type, wrap};
    return state(context);
}

}  // namespace

void TCBOREncode_Init(TCBOREncodeContext* context, void* buffer, std::uint32_t capacity) {
    *context = {};
    // The buffer must not run past the end of the address space. Null with UINT32_MAX gets through
    // even with 32-bit pointers, so measuring works there.
    const bool wraps_around = capacity > UINTPTR_MAX - reinterpret_cast<std::uintptr_t>(buffer);
    context->out = {static_cast<std::uint8_t*>(buffer), 0, capacity, kOutBufMagic, wraps_around};
    context->current = context->levels;
    context->current->major_type = kMajorArray;
}

Error TCBOREncode_AddInt64(TCBOREncodeContext* context, const Labels& labels, std::int64_t value) {
    // -500 is written as 499, and INT64_MIN becomes INT64_MAX without overflow.
    return value < 0 ? add_head(*context, labels, kMajorNegative, -1 - value)
                     : add_head(*context, labels, kMajorUnsigned, value);
}

Error TCBOREncode_AddUInt64(TCBOREncodeContext* context, const Labels& labels, std::uint64_t value,
                            Width width) {
    return add_head(*context, labels, kMajorUnsigned, value, width);
}

Error TCBOREncode_AddBool(TCBOREncodeContext* context, const Labels& labels, bool value) {
    return add_head(*context, labels, kMajorSimple, value ? kTrue : kFalse);
}

Error TCBOREncode_AddBytes(TCBOREncodeContext* context, const Labels& labels, const void* data,
                           std::uint32_t length) {
    return add_string(*context, labels, kMajorBytes, data, length);
}

Error TCBOREncode_AddText(TCBOREncodeContext* context, const Labels& labels, const char* text,
                          std::uint32_t length) {
    return add_string(*context, labels, kMajorText, text, length);
}

Error TCBOREncode_OpenArray(TCBOREncodeContext* context, const Labels& labels) {
    return open(*context, labels, kMajorArray, false);
}

Error TCBOREncode_OpenMap(TCBOREncodeContext* context, const Labels& labels, bool wrap) {
    return open(*context, labels, kMajorMap, wrap);
}

Error TCBOREncode_Close(TCBOREncodeContext* context) {
    if (context->error != kOk) return context->error;
    if (context->current == context->levels) return fail(*context, kNothingToClose);

    // The level is popped first, so that count_item below counts the container in its parent.
    // Outer levels start at or before this one, so moving the bytes behind it leaves their start
    // correct.
    const TCBOREncodeContext::Level level = *context->current--;
    TCBOROutBuf& out = context->out;
    insert_head(out, level.start, level.major_type,
                level.major_type == kMajorMap ? level.items / 2 : level.items);
    // This head goes in front of the map's, and its length includes that one: 20 f5 becomes a1 20
    // f5, then 43 a1 20 f5.
    if (level.wrap) insert_head(out, level.start, kMajorBytes, out.used - level.start);
    return count_item(*context);
}

Error TCBOREncode_Finish(TCBOREncodeContext* context, std::span<const std::uint8_t>* result) {
    std::uint32_t length = 0;
    const Error error = TCBOREncode_FinishGetSize(context, &length);
    if (error == kOk) *result = {context->out.data, context->out.data != nullptr ? length : 0};
    return error;
}

Error TCBOREncode_FinishGetSize(TCBOREncodeContext* context, std::uint32_t* length) {
    if (context->error != kOk) return context->error;
    // Returned but not stored as the context's error, so the caller may close the rest and finish
    // again.
    if (context->current != context->levels) return kStillOpen;
    if (context->out.failed) return kBufferTooSmall;
    *length = context->out.used;
    return kOk;
}
