/*
 * Hands out three objects in turn, each giving the next. `CElfFile_invoke` starts the runtime and
 * gives the started object; opening that, for callers whose credentials pass `is_firmware`, gives
 * the service object; sending to that passes a command on to `carry_out`. Shutting down the
 * started object frees contexts and buffers and then releases the runtime. The objects carry no
 * state pointer, so what lasts between calls lives in the tables of contexts and buffers.
 */
#include "platform/secure/cryptoapp/contexts.h"
#include "platform/secure/cryptoapp/cryptoapp.h"
#include "platform/secure/tabase/tabase.h"
#include "platform/tcbor/tcbor.h"

// What the loader reads from the image.
extern "C" {

// A const at namespace scope is local to its file in C++, so the const definitions here say
// `extern` to be visible outside it.
extern const char* const TA_APP_NAME = icrypto::kName;
extern const char* const ta_version = "1.0";
extern const char* const ta_description = "None";
// n: the name; s: the service, in hexadecimal.
extern const char TA_METADATA[] = "n=com_test_app;s=1000";

extern const std::uint32_t ta_acceptBufSize = 0x2000;
extern const std::uint32_t ta_stackSize = 0x8000;
// Room for all contexts and for the buffers at their limit: 288 contexts plus 5 * 65535 = 327675
// bytes. Raising either limit raises this too.
extern const std::uint32_t ta_heapSize =
    icrypto::kMostContexts * sizeof(cryptoapp::Context) + icrypto::kBufferBytes;
extern const std::uint8_t ta_cryptoSelfTest = 0;
extern const std::uint8_t ta_multiSession = 1;
extern const std::uint8_t ta_filesNoPersist = 0;
extern const std::uint32_t TA_MAX_STORAGE_FILES = 0;
extern const std::uint32_t ta_minExecTimeout = 800;
extern const std::uint32_t ta_minWaitTimeout = 50;
extern const void* const ta_customProperties[1] = {};
extern const std::uint32_t TA_CUSTOM_PROPERTIES_NUM = 0;

std::uint32_t* ta_stackAddr = &app_stack_base;
std::uint32_t* ta_stackLimit = &app_stack_limit;
std::uint32_t* ta_heapAddr = &app_heap_base;
std::uint32_t* ta_heapLimit = &app_heap_limit;

}  // extern "C"

namespace cryptoapp {
namespace {

// Each object numbers its own operations: 0 means start, open or send, depending on whose function
// is called.
constexpr std::uint32_t kStart = 0;
enum StartedOperation : std::uint32_t { kOpen = 0, kShutDown = 1 };

Room bytes_of(const trix_arg& arg) { return {static_cast<std::uint8_t*>(arg.b.addr), arg.b.size}; }

bool is_word(Bytes bytes, std::uint32_t value) {
    return bytes.size() == sizeof value && ByteReader(bytes).le32() == value;
}

// The application's objects have no state, so their references need no count.
int otherwise(std::uint32_t op) {
    return op == kTrixRetain || op == kTrixRelease ? kTrixOk : kTrixInvalid;
}

std::int32_t service_invoke(void*, std::uint32_t op, trix_arg* args, trix_counts counts) {
    // The counts are compared before `args` is touched, since they say how many entries there are
    // and of what kind.
    if (op != icrypto::kSend || counts != icrypto::kSendCounts) return otherwise(op);
    if (!is_word(bytes_of(args[0]), icrypto::kSendWord) ||
        args[2].b.size < icrypto::kResponseHeader) {
        return kTrixInvalid;
    }
    // Success here means only that the command was passed on; how it went stands in the response
    // record.
    carry_out(bytes_of(args[1]), bytes_of(args[2]));
    return kTrixOk;
}

// All contexts are one table: a customer module could name that of the storage's transport key.
bool is_firmware(trix_object credentials) {
    constexpr std::uint32_t kGetValue = 1;
    constexpr std::string_view kCaller = "ccrd";
    constexpr int kUidLabel = 0;
    std::uint8_t map[64];
    trix_arg args[] = {trix_in(kCaller.data(), kCaller.size()), trix_out(map, sizeof map)};
    if (trix_invoke(credentials, kGetValue, args, trix_counts_pack(1, 1, 0, 0)) != 0) return false;

    TCBORDecodeContext in;
    TCBORDecode_Init(&in, map, args[1].b.size, tcbor::Mode::kNormal);
    for (TCBORItem item; TCBORDecode_GetNext(&in, &item) == tcbor::kOk;) {
        // The first byte string under label 0 decides, and it must be exactly four zero bytes. A
        // failed query, a map without that label or one that stops decoding gives false.
        if (item.label_type == tcbor::kInt64 && item.label.int64 == kUidLabel &&
            item.type == tcbor::kBytes) {
            const auto [uid, size] = item.value.string;
            return is_word({static_cast<const std::uint8_t*>(uid), size}, 0);
        }
    }
    return false;
}

std::int32_t started_invoke(void*, std::uint32_t op, trix_arg* args, trix_counts counts) {
    if (op == kShutDown) {
        // Both are freed while the runtime is still up, as `free_buffers` gives its memory back
        // through `vault_free`.
        free_contexts();
        free_buffers();
        return tabase_release();
    }
    if (op != kOpen || counts != trix_counts_pack(1, 0, 1, 1)) return otherwise(op);
    if (!is_word(bytes_of(args[0]), icrypto::kService) || !is_firmware(args[1].o)) {
        return kTrixError;
    }
    args[2].o = {service_invoke, nullptr};
    return kTrixOk;
}

}  // namespace
}  // namespace cryptoapp

std::int32_t CElfFile_invoke(void*, std::uint32_t op, trix_arg* args, trix_counts counts) {
    using namespace cryptoapp;
    if (op != kStart || counts != trix_counts_pack(0, 0, 2, 1)) return otherwise(op);
    tabase_start_record record{};
    record.version = kTabaseStartVersion;
    record.stack_size = ta_stackSize;
    record.heap_size = ta_heapSize;
    record.name = TA_APP_NAME;
    if (tabase_init(&record) != 0) return kTrixError;
    args[2].o = {started_invoke, nullptr};
    return kTrixOk;
}
