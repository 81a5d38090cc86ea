/*
 * Serves the objects that a client holds: km_service_invoke finds the handler for a service call
 * in a table, and a begun operation becomes an object of its own, invoked through
 * km_operation_invoke or km_operation_invoke_ext. Both kinds of record count their references and
 * are deleted at zero; an operation then aborts its handle. The shape of a call is checked here
 * before a handler of `requests` runs, and the sizes of outputs travel back through Response.
 */
#include "keymaster/entry/service.h"

#include "keymaster/entry/invocation.h"
#include "keymaster/requests/requests.h"
#include "keymaster/services/services.h"

using namespace km;

namespace {

struct IKeyrix {
    std::uint32_t references = 1;
    trix::Ref credentials;
};

struct Operation {
    std::uint32_t references = 1;
    std::uint64_t handle = 0;

    // A caller that drops an operation frees its place in the table.
    ~Operation() {
        // Zero is the value before operation_begin_handler fills it in, so a record whose handle
        // was not set has nothing to abort.
        if (handle != 0) operation_abort_handler(handle);
    }
};
using CSignOperation = Operation;
using CCipherOperation = Operation;

// Raises the vote for the length of a scope, so that early returns lower it too.
struct HighBandwidth {
    HighBandwidth() { km_bandwidth_vote(true); }
    ~HighBandwidth() { km_bandwidth_vote(false); }
};

// An output buffer of the invocation, whose size becomes what the handler has written.
struct Response : Output {
    // `size` refers into the argument itself. Given a buffer of 4096 bytes and 100 written, the
    // destructor leaves 100 there; it runs on errors too, so the argument checks stand before a
    // Response is made.
    Response(const Invocation& call, int position)
        : Output{call.buffer(position)}, size(call.args[position].b.size) {}
    ~Response() { size = written; }

    std::size_t& size;
};

// The answer of a record with references to what is none of its own operations.
template <typename Record>
int count_references(Record* record, const Invocation& call) {
    if (call.op == kTrixRetain) ++record->references;
    // At zero the record is gone after this line; what follows may use `call` but not `record`.
    if (call.op == kTrixRelease && --record->references == 0) Delete()(record);
    return call.otherwise();
}

// ---- Operations

int update(const Operation& operation, const Invocation& call, Output* output, int consumed_at) {
    const HighBandwidth vote;
    std::uint32_t consumed = 0;
    const int result = operation_update_handler(operation.handle, call.buffer(0), call.buffer(1),
                                                output, &consumed);
    // Written on failure too, and then 0 unless the handler has set it.
    call.set_word(consumed_at, consumed);
    return result;
}

int finish(const Operation& operation, const Invocation& call) {
    const HighBandwidth vote;
    Response output(call, 2);
    return operation_finish_handler(operation.handle, call.buffer(0), call.buffer(1), {}, &output);
}

int finish_verify(const Operation& operation, const Invocation& call) {
    const HighBandwidth vote;
    const int result = operation_finish_handler(operation.handle, call.buffer(0), call.buffer(1),
                                                call.buffer(2), nullptr);
    // A wrong signature is an answer and not an error: the call succeeds and the word says 0. On
    // other errors the word stays as it was.
    if (result != kOk && result != kVerificationFailed) return result;
    call.set_word(3, result == kOk);
    return kOk;
}

std::int32_t km_operation_invoke(void* context, std::uint32_t op, trix_arg* args,
                                 trix_counts counts) {
    auto* operation = static_cast<CSignOperation*>(context);
    const Invocation call(op, args, counts);
    // set_word() writes four bytes without looking at the size, so the length of the word's buffer
    // is part of the match. The cipher variant has an output buffer at 2 and therefore its word at
    // 3.
    if (call.is(kUpdate, 0x12) && call.is_word(2)) return update(*operation, call, nullptr, 2);
    if (call.is(kFinish, 0x12)) return finish(*operation, call);
    if (call.is(kFinishVerify, 0x13) && call.is_word(3)) return finish_verify(*operation, call);
    return count_references(operation, call);
}

std::int32_t km_operation_invoke_ext(void* context, std::uint32_t op, trix_arg* args,
                                     trix_counts counts) {
    auto* operation = static_cast<CCipherOperation*>(context);
    const Invocation call(op, args, counts);
    if (call.is(kUpdate, 0x22) && call.is_word(3)) {
        Response output(call, 2);
        return update(*operation, call, &output, 3);
    }
    if (call.is(kFinish, 0x12)) return finish(*operation, call);
    return count_references(operation, call);
}

// ---- The service

int generate_key(trix_object credentials, const Invocation& call) {
    if (call.is_empty(0) || call.is_empty(1)) return kInvalidArgument;
    Response blob(call, 1);
    std::ranges::fill(blob.buffer, 0);
    const HighBandwidth vote;
    return genKeyHandler(credentials, call.buffer(0), blob);
}

int import_key(trix_object credentials, const Invocation& call) {
    // args[1] is the format word, whose length the table has already checked, so it is absent from
    // this test.
    if (call.is_empty(0) || call.is_empty(2) || call.is_empty(3)) return kInvalidArgument;
    Response blob(call, 3);
    std::ranges::fill(blob.buffer, 0);
    return importKeyHandler(credentials, call.buffer(0), call.word(1), call.buffer(2), blob);
}

int export_key(trix_object credentials, const Invocation& call) {
    if (call.is_empty(0) || call.is_empty(2)) return kInvalidArgument;
    Response key(call, 2);
    return exportKeyHandler(credentials, call.buffer(0), call.word(1), key);
}

int get_characteristics(trix_object credentials, const Invocation& call) {
    if (call.is_empty(0) || call.is_empty(1)) return kInvalidArgument;
    Response map(call, 1);
    return getKeyCharacteristics(credentials, call.buffer(0), map);
}

int begin(trix_object credentials, const Invocation& call, Output* output, Operation& operation) {
    const HighBandwidth vote;
    return operation_begin_handler(credentials, call.word(0), call.buffer(1), call.buffer(2),
                                   output, &operation.handle);
}

int begin_signature(trix_object credentials, const Invocation& call) {
    if (!is_signature_purpose(call.word(0))) return kIncompatiblePurpose;
    if (call.is_empty(1) || call.is_empty(2)) return kInvalidArgument;
    // The Ptr deletes the record when begin fails. On success release() hands the first reference,
    // counted from the start, to the client.
    Ptr<CSignOperation> operation = make<CSignOperation>();
    if (!operation) return kTrixNoMemory;
    if (const int error = begin(credentials, call, nullptr, *operation)) return error;
    call.args[3].o = {km_operation_invoke, operation.release()};
    return kOk;
}

int begin_cipher(trix_object credentials, const Invocation& call) {
    if (!is_cipher_purpose(call.word(0))) {
        KM_LOG("purpose %d invalid", call.word(0));
        return kIncompatiblePurpose;
    }
    if (call.is_empty(1) || call.is_empty(2)) return kInvalidArgument;
    Ptr<CCipherOperation> operation = make<CCipherOperation>();
    if (!operation) {
        KM_LOG("CCipherOperation alloc failed");
        return kTrixNoMemory;
    }
    Response response(call, 3);
    if (const int error = begin(credentials, call, &response, *operation)) {
        KM_LOG("operation_begin_handler failed with %d", error);
        return error;
    }
    call.args[4].o = {km_operation_invoke_ext, operation.release()};
    return kOk;
}

constexpr int kNoWord = -1;
// A call must match the operation, the counts and the word's length, and the functions here index
// args on the strength of that. 0x1013, for example, is three input buffers, one output buffer and
// one output object, in args[0] to args[4].
constexpr struct {
    ServiceOperation op;
    trix_counts counts;
    int word_at;  // the buffer that must be four bytes long
    int (*serve)(trix_object credentials, const Invocation& call);
} kServiceOperations[] = {
    {kGenerateKey, 0x11, kNoWord, generate_key},
    {kImportKey, 0x13, 1, import_key},
    {kExportKey, 0x12, 1, export_key},
    {kGetKeyCharacteristics, 0x11, kNoWord, get_characteristics},
    {kBegin, 0x1003, 0, begin_signature},
    {kBeginCipher, 0x1013, 0, begin_cipher},
};

std::int32_t km_service_invoke(void* context, std::uint32_t op, trix_arg* args,
                               trix_counts counts) {
    auto* service = static_cast<IKeyrix*>(context);
    const Invocation call(op, args, counts);
    for (const auto& row : kServiceOperations) {
        if (call.is(row.op, row.counts) && (row.word_at == kNoWord || call.is_word(row.word_at))) {
            return row.serve(service->credentials.get(), call);
        }
    }
    // What matches no row, even a known operation with the wrong counts, ends here: it is a
    // retain, a release or kTrixInvalid.
    return count_references(service, call);
}

}  // namespace

int km::make_service(trix_object credentials, trix_object* service) {
    Ptr<IKeyrix> record = make<IKeyrix>();
    if (!record) return kTrixNoMemory;
    // The record keeps its own reference to the credentials, so a client may drop its own while
    // the service lives.
    record->credentials = trix::Ref::retained(credentials);
    *service = {km_service_invoke, record.release()};
    return kOk;
}

int km_service_open(std::uint32_t uid, trix_object credentials, trix_object* service) {
    KM_LOG("Crypto (Keymaster) Service - uid: %d", uid);
    if (uid == kServiceId) return make_service(credentials, service);
    *service = {};
    return kTrixInvalid;
}
