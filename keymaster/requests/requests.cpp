/*
 * Carries out requests by one pattern: a context is filled from credentials, parameters and blob,
 * the row for its algorithm does the key work, and the result is written out. Generate, import,
 * export and characteristics own their context and drop it on return. A begin that succeeds gives
 * its context to the handle table, and update, finish and abort get it back from there by handle.
 * The row is looked up anew from the context's algorithm, so it may be used only after the
 * parameters or the blob have been accepted.
 */
#include "keymaster/requests/requests.h"

#include "keymaster/aes/aes.h"
#include "keymaster/authorisation/authorisation.h"
#include "keymaster/blob/blob.h"
#include "keymaster/ec/ec.h"
#include "keymaster/handles/handles.h"
#include "keymaster/handles/key_ids.h"
#include "keymaster/hmac/hmac.h"
#include "keymaster/requests/parameters.h"
#include "keymaster/requests/responses.h"
#include "keymaster/rsa/rsa.h"
#include "keymaster/services/services.h"

using namespace km;

// A handler's step: its failure is logged under the handler's name and ends the handler.
#define STEP(call) \
    if (const int step_error = (call)) return KM_FAILURE(step_error)

namespace {

constexpr const AlgorithmRow* kRows[] = {&kRsaRow, &kEcRow, &kAesRow, &kHmacRow};

// Null when there is no memory. A caller without credentials goes on without an application id.
Ptr<KeyContext> context_for(trix_object credentials) {
    Ptr<KeyContext> context = make<KeyContext>();
    // A null context yields kOk here, so it passes the log line and is left for the caller to turn
    // into kNoMemory.
    if (const int error = context ? getAppId(credentials, *context) : kOk) {
        KM_LOG("genKeyHandler call to getAppId failed with err: %d", error);
    }
    return context;
}

// An absent algorithm is looked up as 0. The result may be null until describe_new_key or
// load_blob has succeeded; the handlers dereference it without a check after that.
const AlgorithmRow* row_of(const KeyContext& context) {
    return km_algo_lookup(context.key.algorithm.value_or(0));
}

// The row is checked last, so a faulty parameter is reported with its own error even when the
// algorithm is missing too.
int describe_new_key(Bytes parameters, KeyContext& context, Origin origin) {
    if (const int error = parseGenImportKey(parameters, context)) return error;
    if (const int error = add_kmta_origin_tags(context, origin)) return error;
    return row_of(context) != nullptr ? kOk : kUnsupportedAlgorithm;
}

int deserializeGenKey(Bytes parameters, KeyContext& context) {
    return describe_new_key(parameters, context, kGenerated);
}
int deserializeImportKey(Bytes parameters, KeyContext& context) {
    return describe_new_key(parameters, context, kImported);
}

// The response to both is the blob and nothing else.
constexpr auto& serializeGenKey = serializeKeyBlob;
constexpr auto& serializeImportKey = serializeKeyBlob;

// After a success the key has a row.
int load_blob(MutableBytes blob, KeyContext& context) {
    return deserializeKeyBlobCommon(blob, context, km_rot_default(context), km_algo_lookup);
}

// A public key lies in the blob in the clear, and no row exports a secret one.
int deserializeExport(MutableBytes blob, KeyContext& context) {
    return deserializeKeyBlobCommon(blob, context, km_rot_default(context), km_algo_lookup, false);
}
constexpr auto& deserializeGetCharacteristics = load_blob;

// The parameters are parsed before the blob is loaded, because load_blob works on the same context
// and derives the root of trust from it. The purpose comes from the argument and is stored after
// parsing, so it replaces whatever the list may have left there.
int deserializeBegin(std::uint32_t purpose, MutableBytes blob, Bytes parameters,
                     KeyContext& context) {
    if (const int error = parseBeginInputs(parameters, context)) return error;
    if (!is_allowed(kTagPurpose, purpose)) return kInvalidTag;
    context.begin.purpose = purpose;
    KM_LOG("operation->algCtx.purpose: %u", purpose);
    return load_blob(blob, context);
}

// The row's prepare must run first: it settles whether the operation is a public one, which the
// key id check needs to know and which exempts the operation from user authentication. The
// algorithm itself starts only when these checks have passed.
int begin(const AlgorithmRow& row, KeyContext& context) {
    bool is_public = false;
    if (const int error = row.prepare(context, &is_public)) return error;
    if (const int error = km_check_key_id(context, is_public)) return error;
    if (const int error = is_public ? kOk : user_auth_begin(context)) return error;
    return row.begin(context);
}

// Null for a handle of no operation.
KeyContext* find_operation(std::uint64_t handle, Bytes parameters) {
    KeyContext* context = km_handle_find(handle);
    if (context != nullptr) log_parameters(parameters);
    return context;
}
constexpr auto& deserializeUpdate = find_operation;
constexpr auto& deserializeFinish = find_operation;
constexpr auto& deserializeAbort = km_handle_find;

// What comes before the algorithm's update or finish.
int admit(KeyContext& context, int (*authorise)(KeyContext&)) {
    // Prepare is run again at each update and finish, since is_public is not kept from the begin.
    // As there, a public operation skips the authorisation.
    bool is_public = false;
    if (const int error = row_of(context)->prepare(context, &is_public)) return error;
    return is_public ? kOk : authorise(context);
}

// Gives emptiness a single form: a null pointer with length 5 and a valid pointer with length 0
// both become a null span of size 0. An update with such an input therefore reports 0 bytes
// consumed.
Bytes or_nothing(Bytes bytes) {
    return bytes.data() != nullptr && !bytes.empty() ? bytes : Bytes();
}

}  // namespace

// The rows are held by pointer, and the projection reads the id through it, so `found` points at a
// pointer and is dereferenced once to give the row.
const AlgorithmRow* km_algo_lookup(std::uint32_t algorithm) {
    const auto found = std::ranges::find(kRows, algorithm, &AlgorithmRow::id);
    return found != std::end(kRows) ? *found : nullptr;
}

int genKeyHandler(trix_object credentials, Bytes parameters, Output& blob) {
    const Ptr<KeyContext> context = context_for(credentials);
    if (!context) return KM_FAILURE(kNoMemory);
    STEP(deserializeGenKey(parameters, *context));
    // Comes after the parameters are accepted, so a refused request does not start this.
    if (get_enable_spu_default() != 0) STEP(spuKmInit());
    STEP(row_of(*context)->generate(*context));
    STEP(serializeGenKey(blob, *context, *row_of(*context)));
    return kOk;
}

int importKeyHandler(trix_object credentials, Bytes parameters, std::uint32_t format, Bytes key,
                     Output& blob) {
    const Ptr<KeyContext> context = context_for(credentials);
    if (!context) return KM_FAILURE(kNoMemory);
    STEP(deserializeImportKey(parameters, *context));
    // Must precede the serialising: an import may complete the description from the key itself, as
    // rsa_import does with a missing public exponent, and the blob has to carry the completed one.
    STEP(row_of(*context)->import_key(*context, format, key));
    STEP(serializeImportKey(blob, *context, *row_of(*context)));
    return kOk;
}

int exportKeyHandler(trix_object credentials, MutableBytes blob, std::uint32_t format,
                     Output& key) {
    const Ptr<KeyContext> context = context_for(credentials);
    if (!context) return KM_FAILURE(kNoMemory);
    STEP(deserializeExport(blob, *context));
    STEP(row_of(*context)->export_key(*context, format, key));
    return kOk;
}

int getKeyCharacteristics(trix_object credentials, MutableBytes blob, Output& map) {
    const Ptr<KeyContext> context = context_for(credentials);
    if (!context) return KM_FAILURE(kNoMemory);
    STEP(deserializeGetCharacteristics(blob, *context));
    // Checked before anything is written, so a refused key leaves the output as it was. The key is
    // treated as not public here.
    STEP(km_check_key_id(*context, false));
    STEP(serializeGetCharacteristics(map, *context));
    return kOk;
}

// STEP serves only until the row is known. From then on a failure has to pass through the row's
// abort, so the result is collected instead of returned at once. That abort also runs when prepare
// or a check failed, before the row's begin was reached, and must cope with such a context.
int operation_begin_handler(trix_object credentials, std::uint32_t purpose, MutableBytes blob,
                            Bytes parameters, Output* output, std::uint64_t* handle) {
    Ptr<KeyContext> context = context_for(credentials);
    if (!context) return KM_FAILURE(kNoMemory);
    STEP(deserializeBegin(purpose, blob, parameters, *context));

    const AlgorithmRow& row = *row_of(*context);
    int result = begin(row, *context);
    // The context goes by reference because success moves it into the handle table; it must not be
    // touched after that. On failure it is still owned here, which the abort below relies on.
    if (result == kOk) result = km_serialize_begin(output, context, handle);
    if (result == kOk) return kOk;
    row.abort(*context);
    return KM_FAILURE(result);
}

int operation_update_handler(std::uint64_t handle, Bytes input, Bytes parameters, Output* output,
                             std::uint32_t* consumed) {
    KM_LOG("operation_handle: %zu", static_cast<std::size_t>(handle));
    KeyContext* context = deserializeUpdate(handle, parameters);
    if (context == nullptr) return KM_FAILURE(kInvalidHandle);

    input = or_nothing(input);
    int result = admit(*context, user_auth_update);
    if (result == kOk) result = row_of(*context)->update(*context, input, output);
    // The abort looks the handle up again and releases it, so `context` is dead afterwards. The
    // caller gets the update's error, not the abort's result. A successful update counts the whole
    // input as consumed.
    if (result != kOk) {
        operation_abort_handler(handle);
        return KM_FAILURE(result);
    }
    *consumed = input.size();
    KM_LOG("input_consumed: %u", *consumed);
    KM_LOG("output_length: %u", output != nullptr ? output->written : 0);
    return kOk;
}

int operation_finish_handler(std::uint64_t handle, Bytes input, Bytes parameters, Bytes signature,
                             Output* output) {
    KeyContext* context = deserializeFinish(handle, parameters);
    if (context == nullptr) return KM_FAILURE(kInvalidHandle);

    input = or_nothing(input);
    signature = or_nothing(signature);
    KM_LOG("input_length: %u", input.size());
    KM_LOG("signature_length: %u", signature.size());
    int result = admit(*context, user_auth_finish);
    if (result == kOk) result = row_of(*context)->finish(*context, input, signature, output);
    // Released on success and failure alike, so a finish cannot be repeated; `context` must not be
    // used below this line.
    km_handle_release(handle);
    // On failure std::exchange sets `written` to 0 and hands its old value to erase: with 48 bytes
    // written, 48 are erased and the caller sees a length of 0.
    if (result != kOk) {
        // What was deciphered before a wrong tag or padding showed is not handed out.
        if (output != nullptr) erase(output->buffer.data(), std::exchange(output->written, 0));
        return KM_FAILURE(result);
    }
    KM_LOG("output_length: %u", output != nullptr ? output->written : 0);
    return kOk;
}

// The row's abort needs the context, so it comes before the release. Once the handle is found the
// result is kOk.
int operation_abort_handler(std::uint64_t handle) {
    KeyContext* context = deserializeAbort(handle);
    if (context == nullptr) return KM_FAILURE(kInvalidHandle);
    row_of(*context)->abort(*context);
    km_handle_release(handle);
    return kOk;
}
