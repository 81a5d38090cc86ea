/*
 * Turns encoded parameter lists into km_param values and applies them to a KeyContext.
 * km_cbor_read_params() fetches the next value, finds the tag for its label in kLabels and
 * converts the value as the type within the tag demands. for_each_parameter() runs this over a
 * list and hands each result to a function: one for new keys, one for operations, one for the
 * caller's application id and one for the log. Strings in a km_param are only borrowed, so the
 * functions that keep one assign it to a buffer of the context.
 */
#include "keymaster/requests/parameters.h"

#include "keymaster/services/services.h"
#include "platform/bytes/bytes.h"

using namespace km;

namespace {

// Returned when a value comes before any integer label.
constexpr int kNoLabel = 12;
constexpr std::size_t kLongestNonce = 16;
constexpr std::uint32_t kGetCredential = 1;
constexpr std::size_t kCredentialsRoom = 128;

// The type of a tag, held in its bits from 28 up: 0x20000001 >> 28 is 2, kEnums.
enum TagType {
    kEnum = 1,
    kEnums = 2,
    kUnsigned = 3,
    kUnsigneds = 4,
    kLong = 5,
    kBool = 7,
    kBytes = 9,
    kLongs = 10
};
constexpr unsigned kTypeShift = 28;

constexpr std::uint32_t kAlgorithms[] = {kRsa, kEc, kAes, kHmac};
constexpr std::uint32_t kPurposes[] = {kEncrypt, kDecrypt, kSign, kVerify};
constexpr std::uint32_t kDigests[] = {kNoDigest, kMd5, kSha1, kSha224, kSha256, kSha384, kSha512};
constexpr std::uint32_t kPaddings[] = {kNoPadding,       kOaep,           kPss,
                                       kPkcs1Encryption, kPkcs1Signature, kPkcs7};
constexpr std::uint32_t kBlockModes[] = {kEcb, kCbc, kCtr, kGcm};
constexpr std::uint32_t kCurves[] = {kP224, kP256, kP384, kP521};

struct LabelRow {
    Label label;
    Tag tag;
    // Filled for the enumerated tags only. is_allowed() answers false for a row without a list, so
    // a new enumerated tag needs one here or all its values are refused.
    std::span<const std::uint32_t> allowed = {};
};
// Both keys and operations are read through this table. A label that is not in it makes the reader
// fail with kInvalidTag.
constexpr LabelRow kLabels[] = {
    {kLabelAlgorithm, kTagAlgorithm, kAlgorithms},
    {kLabelKeySize, kTagKeySize},
    {kLabelPurpose, kTagPurpose, kPurposes},
    {kLabelDigest, kTagDigest, kDigests},
    {kLabelPadding, kTagPadding, kPaddings},
    {kLabelBlockMode, kTagBlockMode, kBlockModes},
    {kLabelCurve, kTagCurve, kCurves},
    {kLabelNonce, kTagNonce},
    {kLabelPublicExponent, kTagPublicExponent},
    {kLabelMacLength, kTagMinMacLength},
    {kLabelApplicationData, kTagApplicationData},
    {kLabelCallerNonce, kTagCallerNonce},
    {kLabelApplicationId, kTagApplicationId},
};

bool is_integer(tcbor::Type type) { return type == tcbor::kInt64 || type == tcbor::kUInt64; }
bool is_string(tcbor::Type type) { return type == tcbor::kBytes || type == tcbor::kText; }
bool is_bool(tcbor::Type type) { return type == tcbor::kFalse || type == tcbor::kTrue; }

// Passes over items that are not plain values, such as arrays, but keeps their label. The values
// inside an array have none of their own and so take over the last one: a purpose label with [2,
// 3] gives two purpose parameters.
int next_value(ParameterList& list, TCBORItem& item) {
    do {
        if (const int error = TCBORDecode_GetNext(&list.decoder, &item)) return error;
        if (is_integer(item.label_type)) list.label = item.label.int64;
    } while (!is_integer(item.type) && !is_string(item.type) && !is_bool(item.type));
    return list.label ? kOk : kNoLabel;
}

int convert(ParameterList& list, const TCBORItem& item, km_param& parameter) {
    const bool integer = is_integer(item.type);
    switch (parameter.tag >> kTypeShift) {
        case kEnum:
        case kEnums:
            // Compared in 64 bits before the value is narrowed, so 2^32 + 1 can't pass as 1.
            if (!integer || !is_allowed(parameter.tag, item.value.uint64)) return kInvalidTag;
            parameter.value = item.value.uint64;
            return kOk;
        case kUnsigned:
        case kUnsigneds:
            // Anything else, such as a string or 2^31, is no error here: the value stays at the 0
            // that km_cbor_read_params() put there. The same goes for the long types below.
            if (integer && item.value.uint64 <= INT32_MAX) parameter.value = item.value.uint64;
            return kOk;
        case kLong:
        case kLongs:
            if (integer) parameter.long_value = item.value.uint64;
            return kOk;
        case kBytes:
            parameter.string = is_string(item.type) ? item.value.string : tcbor::String{};
            if (integer) {
                // An integer given for a byte string becomes its 8 little-endian bytes, so 1 turns
                // into 01 and seven zeros. They live in the list, hence the string is valid only
                // as long as the list is and until the next such integer.
                ByteWriter(list.integer_as_bytes).le64(item.value.uint64);
                parameter.string = {list.integer_as_bytes.data(), list.integer_as_bytes.size()};
            }
            return kOk;
        case kBool:
            parameter.value = item.type == tcbor::kTrue;
            // Unlike a number of the wrong type, a value that is not a boolean is an error.
            return is_bool(item.type) ? kOk : kInvalidArgument;
        default:
            return kInvalidTag;
    }
}

// Ends with the first error of `apply`; one of the reader only ends the list.
int for_each_parameter(Bytes parameters, auto apply) {
    ParameterList list(parameters);
    for (km_param parameter; km_cbor_read_params(list, &parameter) == kOk;) {
        if (const int error = apply(parameter)) return error;
    }
    return kOk;
}

int take_application_data(const km_param& parameter, KeyContext& context, const char* parser) {
    // Being empty stands for not given yet, so a second value is refused only if the first had any
    // bytes.
    if (context.application_data.empty())
        return context.application_data.assign(parameter.string.bytes());
    KM_LOG("%s: operation->applicationData.data repeated", parser);
    return kInvalidArgument;
}

int apply_to_key(const km_param& parameter, KeyContext& context) {
    Characteristics& key = context.key;
    // A repeated single value replaces the earlier one. The tags that may hold several values are
    // added to a set instead.
    const auto set = [](auto& field, auto value) {
        field = value;
        return kOk;
    };
    switch (parameter.tag) {
        case kTagAlgorithm:
            return set(key.algorithm, parameter.value);
        case kTagKeySize:
            return set(key.key_bits, parameter.value);
        case kTagCurve:
            return set(key.curve, parameter.value);
        case kTagMinMacLength:
            return set(key.min_mac_bits, parameter.value);
        case kTagPublicExponent:
            return set(key.public_exponent, parameter.long_value);
        case kTagCallerNonce:
            return set(key.caller_nonce, true);  // also when it is given as false
        case kTagPurpose:
            return key.purposes.add(parameter.value) ? kOk : kUnsupportedPurpose;
        case kTagBlockMode:
            return key.block_modes.add(parameter.value) ? kOk : kUnsupportedBlockMode;
        case kTagDigest:
            return key.digests.add(parameter.value) ? kOk : kUnsupportedDigest;
        case kTagPadding:
            return key.paddings.add(parameter.value) ? kOk : kUnsupportedPadding;
        case kTagApplicationData:
            return take_application_data(parameter, context, "parseGenImportKey");
        // A request may not name the application id itself; getAppId() takes it from the caller's
        // credentials.
        case kTagApplicationId:
            return kInvalidTag;
        // Known tags that mean nothing for a key, such as the nonce, are ignored.
        default:
            return kOk;
    }
}

int apply_to_operation(const km_param& parameter, KeyContext& context) {
    BeginParameters& begin = context.begin;
    const auto set_once = [&](Word& field, int when_repeated) {
        // Stores the new value and looks at the old one: if there was one, the parameter was
        // repeated and the operation is refused.
        return std::exchange(field, parameter.value) ? when_repeated : kOk;
    };
    switch (parameter.tag) {
        case kTagPurpose:
            return set_once(begin.purpose, kUnsupportedPurpose);
        case kTagBlockMode:
            return set_once(begin.block_mode, kUnsupportedBlockMode);
        case kTagDigest:
            return set_once(begin.digest, kUnsupportedDigest);
        case kTagPadding:
            return set_once(begin.padding, kUnsupportedPadding);
        case kTagMinMacLength:
            // Here 0 means that no length was given, so only a repetition after another number is
            // noticed.
            return std::exchange(begin.mac_bits, parameter.value) != 0 ? kInvalidMacLength : kOk;
        case kTagNonce:
            // An empty nonce counts as none and may be followed by a real one.
            if (parameter.string.length == 0) return kOk;
            // 16 bytes are accepted and 17 refused, as is a second nonce.
            if (!begin.nonce.empty() || parameter.string.length > kLongestNonce)
                return kInvalidNonce;
            return begin.nonce.assign(parameter.string.bytes());
        case kTagApplicationData:
            return take_application_data(parameter, context, "parseBeginInputs");
        case kTagApplicationId:
            return kInvalidTag;
        default:
            return kOk;
    }
}

}  // namespace

bool km::is_allowed(Tag tag, std::uint64_t value) {
    const LabelRow* row = std::ranges::find(kLabels, tag, &LabelRow::tag);
    // A tag that is not in the table has no allowed values.
    return row != std::end(kLabels) && std::ranges::count(row->allowed, value) != 0;
}

int km_cbor_read_params(ParameterList& list, km_param* parameter) {
    TCBORItem item;
    if (const int error = next_value(list, item)) return error;
    // next_value() succeeds only when a label is there, so it can be dereferenced.
    const LabelRow* row = std::ranges::find(kLabels, *list.label, &LabelRow::label);
    if (row == std::end(kLabels)) return kInvalidTag;
    *parameter = {row->tag, {0}};
    // The value was just set to 0, which is what remains where convert() accepts an item without
    // storing it.
    return convert(list, item, *parameter);
}

// Asks the credentials object for the entry under kName and reads the answer as a parameter list.
// Only the application id is taken from it and other tags are passed over. If the answer has none,
// the result is still kOk and the id stays empty.
int getAppId(trix_object credentials, KeyContext& context) {
    constexpr std::uint8_t kName[] = {'c', 'c', 'r', 'd'};
    std::array<std::uint8_t, kCredentialsRoom> room{};
    MutableBytes answer = room;
    // One input and one output, matching the counts packed below.
    trix_arg args[] = {in(kName), out(answer)};
    if (const int error =
            invoke(credentials, kGetCredential, args, trix_counts_pack(1, 1, 0, 0), &answer)) {
        return KM_FAILURE(error);
    }
    return for_each_parameter(answer, [&](const km_param& parameter) {
        if (parameter.tag != kTagApplicationId) return kOk;
        // A second id is refused, so that a later one can't replace the first.
        if (context.application_id.empty())
            return context.application_id.assign(parameter.string.bytes());
        KM_LOG("%s: operation->applicationId.data repeated", "getAppId");
        return kInvalidArgument;
    });
}

int parseGenImportKey(Bytes parameters, KeyContext& context) {
    ParameterList list(parameters);
    km_param skipped;
    int result;
    while ((result = km_cbor_read_params(list, &skipped)) == kOk) continue;
    if (result != tcbor::kEndOfInput) {
        KM_LOG("Error parsing tcbor %d", result);
        return kInvalidArgument;
    }
    // Set for every key, whatever its parameters say.
    context.key.no_auth_required = true;
    return for_each_parameter(
        parameters, [&](const km_param& parameter) { return apply_to_key(parameter, context); });
}

int parseBeginInputs(Bytes parameters, KeyContext& context) {
    // Made in a single pass, so the parameters before an item that can't be read stay applied. The
    // same holds for those before one that is refused, but then the error is returned.
    return for_each_parameter(parameters, [&](const km_param& parameter) {
        return apply_to_operation(parameter, context);
    });
}

void log_parameters(Bytes parameters) {
    for_each_parameter(parameters, [](const km_param& parameter) {
        // Only the tags are logged, not the values, among which application data may be.
        KM_LOG("tag: %u", parameter.tag);
        return kOk;
    });
}
