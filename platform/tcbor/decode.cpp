/*
 * Turns a buffer into a flat sequence of items, one for each successful TCBORDecode_GetNext. A
 * call reads from the unread rest: read_one takes single heads, read_tagged folds the tags before
 * an item into it, and read_pair is used while the innermost open container is a map. Then
 * follow_nesting updates the stack of levels in the context, which decides how the next call
 * reads. TCBORDecode_Init must come first, as it sets the magic and the bottom level.
 */
#include "platform/bytes/bytes.h"
#include "platform/tcbor/head.h"
#include "platform/tcbor/tcbor.h"

using namespace tcbor;

namespace {

constexpr std::uint16_t kDecoderMagic = 0xB00F;
constexpr std::uint64_t kSelfDescribeTag = 55799;
constexpr unsigned kSelfDescribeBit = 63;
constexpr unsigned kFirstTwoByteSimpleValue = 32;

// Tags 0 to 3 change the type of the item they stand before.
struct TypeTag {
    std::uint64_t bit;
    Type content;
    Type result;
};
constexpr TypeTag kTypeTags[] = {
    {1 << 0, kText, kDateText},
    {1 << 1, kInt64, kDateEpoch},
    {1 << 2, kBytes, kPositiveBignum},
    {1 << 3, kBytes, kNegativeBignum},
};
constexpr std::uint64_t kTypeTagBits = 0xF;

std::uint64_t read_argument(ByteReader& in, std::uint8_t info) {
    switch (info) {
        case kOneByteFollows:
            return in.u8();
        case kTwoBytesFollow:
            return in.be16();
        case kFourBytesFollow:
            return in.be32();
        case kEightBytesFollow:
            return in.be64();
        default:
            return info;
    }
}

// One head, with the bytes of a string. A tag comes as an item of type kTag.
Error read_one(ByteReader& in, TCBORItem& item) {
    const std::uint8_t first = in.u8();
    const std::uint8_t major_type = first >> kMajorShift;
    const std::uint8_t info = first & kInfoMask;
    if (info > kEightBytesFollow) return kUnsupported;
    const std::uint64_t argument = read_argument(in, info);
    if (!in.ok()) return kEndOfInput;

    // Callers reuse one item, so the label and tag bits of an earlier call must go; label_type
    // falls back to kNone, which is 0.
    item = {};
    item.value.uint64 = argument;
    switch (major_type) {
        case kMajorUnsigned:
            item.type = argument > INT64_MAX ? kUInt64 : kInt64;
            return kOk;
        case kMajorNegative:
            if (argument > INT64_MAX) return kIntegerTooSmall;
            item.type = kInt64;
            // An argument of 99 gives -100. INT64_MAX gives INT64_MIN without overflow, which is
            // why the check above stops there.
            item.value.int64 = -1 - static_cast<std::int64_t>(argument);
            return kOk;
        case kMajorBytes:
        case kMajorText: {
            // Where size_t has 32 bits, a length of 2^32 + 1 would be cut to 1 and pass for a
            // short string; the cap keeps it huge.
            const auto bytes = in.bytes(argument > SIZE_MAX ? SIZE_MAX : argument);
            item.type = major_type == kMajorBytes ? kBytes : kText;
            item.value.string = {bytes.data(), bytes.size()};
            return in.ok() ? kOk : kEndOfInput;
        }
        case kMajorArray:
        case kMajorMap:
            item.type = major_type == kMajorArray ? kArray : kMap;
            item.value.count = argument;
            // The count has 16 bits, so 65536 would be stored as 0; the error keeps such an item
            // from opening a level.
            return argument > UINT16_MAX ? kTooManyItems : kOk;
        case kMajorTag:
            item.type = kTag;
            return kOk;
        default:
            if (info == kOneByteFollows && argument < kFirstTwoByteSimpleValue) {
                return kBadSimpleValue;
            }
            item.type = info >= kFalse && info <= kUndefined ? Type{info} : kOtherSimple;
            return kOk;
    }
}

// Compares the whole set of low tag bits with single bits, so two such tags at once match no
// entry: tags 2 and 3 give 4 | 8 = 12 and end in kBadTagContent.
Error apply_tags(TCBORItem& item) {
    const std::uint64_t bits = item.tag_bits & kTypeTagBits;
    if (bits == 0) return kOk;
    for (const TypeTag& tag : kTypeTags) {
        if (bits != tag.bit) continue;
        if (tag.result == kDateEpoch && item.type == kUInt64) return kDateOutOfRange;
        if (item.type != tag.content) break;
        item.type = tag.result;
        return kOk;
    }
    return kBadTagContent;
}

Error read_tagged(ByteReader& in, TCBORItem& item) {
    std::uint64_t tag_bits = 0;
    for (;;) {
        if (const Error error = read_one(in, item)) return error;
        if (item.type != kTag) break;
        const std::uint64_t tag = item.value.uint64;
        // Tag 63 would land on the self-describe bit, and a shift by 64 or more is undefined, so
        // other tags from 63 up leave no trace.
        if (tag < kSelfDescribeBit) tag_bits |= std::uint64_t{1} << tag;
        if (tag == kSelfDescribeTag) tag_bits |= std::uint64_t{1} << kSelfDescribeBit;
    }
    item.tag_bits = tag_bits;
    return apply_tags(item);
}

Error read_pair(ByteReader& in, Mode mode, TCBORItem& item) {
    TCBORItem label;
    if (const Error error = read_tagged(in, label)) return error;
    if (const Error error = read_tagged(in, item)) return error;
    const bool other_label = label.type == kInt64 || label.type == kUInt64 || label.type == kBytes;
    if (label.type != kText && (mode == Mode::kTextLabelsOnly || !other_label)) return kBadLabel;
    item.label_type = label.type;
    item.label = label.value;
    return kOk;
}

// A container counts in its parent when it is opened, so one last element may end several levels.
Error follow_nesting(TCBORDecodeContext& context, const TCBORItem& item) {
    // An empty container has no elements to wait for and takes no level, so it may stand even
    // inside the deepest one.
    const bool opens = (item.type == kArray || item.type == kMap) && item.value.count != 0;
    if (opens && context.current == &context.levels[kMaxNesting]) return kNestedTooDeep;
    // Level 0 has no count, so top-level items may go on to the end of the input. In 82 01 81 02
    // the inner array takes the outer count to 0 when it opens, and the 2 then closes both.
    if (context.current != context.levels) --context.current->remaining;
    if (opens) {
        *++context.current = {item.value.count, item.type == kMap ? kMajorMap : kMajorArray};
    }
    while (context.current != context.levels && context.current->remaining == 0) --context.current;
    return kOk;
}

}  // namespace

void TCBORDecode_Init(TCBORDecodeContext* context, const void* buffer, std::uint32_t length,
                      Mode mode) {
    *context = {};
    context->data = static_cast<const std::uint8_t*>(buffer);
    context->length = length;
    context->magic = kDecoderMagic;
    context->mode = mode;
    context->current = context->levels;
    // The bottom level counts as an array, so top-level items are read without labels.
    context->current->major_type = kMajorArray;
}

Error TCBORDecode_GetNext(TCBORDecodeContext* context, TCBORItem* item) {
    // A zeroed context lacks the magic and stops here, before its null data is used. Once a read
    // has run past the end, later calls stop here too.
    if (context->magic != kDecoderMagic || context->out_of_input) return kEndOfInput;
    if (context->offset == context->length) return kEndOfInput;

    ByteReader in(context->data + context->offset, context->length - context->offset);
    const Error error = context->current->major_type == kMajorMap
                            ? read_pair(in, context->mode, *item)
                            : read_tagged(in, *item);
    context->offset = context->length - in.left();
    context->out_of_input = !in.ok();
    if (error != kOk) return error;

    // Done before follow_nesting, so an array level is opened and labels come out as plain
    // elements. 32767 pairs double to 65534; 32768 would no longer fit in 16 bits.
    if (item->type == kMap && context->mode == Mode::kMapsAsArrays) {
        if (item->value.count > UINT16_MAX / 2) return kTooManyItems;
        item->type = kArray;
        item->value.count *= 2;
    }
    item->nesting_level = context->current - context->levels;
    return follow_nesting(*context, *item);
}
