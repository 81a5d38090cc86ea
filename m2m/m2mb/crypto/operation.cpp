/*
 * Carries a crypto call to the secure world and brings its answer back. An Operation lasts as long
 * as the call: send() gets both records from make_records(), writes the fields and lets exchange()
 * pass them on, which leaves the reader at the payload for take(). The result starts as a failure,
 * and take() copies only while it is done, so callers may chain these steps without a test between
 * them.
 */
#include "m2m/m2mb/crypto/operation.h"

#include <algorithm>

#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_crypto", TC_GENERIC);

namespace crypto {
namespace {

// Customer modules choose the lengths, and the heap is the firmware's.
constexpr std::uint32_t kLargestRecord = 257 * 1024;

}  // namespace

Operation::Operation(const char* name) : name_(name) {
    TRACE(DEBUG, "[m2mb_crypto] Function: %s : Start", name_);
}

Operation::~Operation() {
    TRACE(DEBUG, "[m2mb_crypto] Function: %s : End.  Result [%d] ", name_, result_);
}

int Operation::null_argument() {
    TRACE(ERROR, "Function: %s. Result [ ERROR ], NULL argument parameter\n", name_);
    return end(m2mb::kInvalid);
}

int Operation::invalid_length() {
    TRACE(ERROR, "Function: %s. Result: [ FAIL ]  Error: Invalid len parameter\n", name_);
    return end(m2mb::kInvalid);
}

int Operation::no_memory() {
    TRACE(ERROR, "Function: %s. Result: [ FAIL ]  Error: Memory allocation error\n", name_);
    return end(m2mb::kFailed);
}

int Operation::take(void* output, std::uint32_t length, std::uint32_t room) {
    // An earlier failure keeps its own code, since is_done() is asked first. The length may come
    // from the answer, so it is held against the room before anything is copied.
    if (is_done() && (length > room || !answer_.copy(output, length))) end(m2mb::kFailed);
    return result_;
}

bool Operation::opens_channel() {
    const int error = init_crypto_lib();
    if (error != 0) {
        TRACE(ERROR, "Function: %s. Result: [ FAIL ]  Error: %d on init_crypto_lib \n", name_,
              error);
    }
    return error == 0;
}

// Sizes are summed in 64 bits: a length of 4294967295 with 12 bytes of fields stays 4294967307 and
// is invalid, where 32 bits would wrap to 11. Sizes from 263169 up to INT32_MAX end as a memory
// failure.
Secret Operation::make_records(std::uint64_t command_size, std::uint64_t payload) {
    const std::uint64_t response_size = icrypto::kResponseHeader + payload;
    const std::uint64_t larger = std::max(command_size, response_size);
    if (larger > INT32_MAX) {
        invalid_length();
        return {};
    }
    if (larger <= kLargestRecord) {
        Secret command(command_size);
        // Kept in the operation because `answer_` reads from it after send() has dropped the
        // command.
        response_ = Secret(response_size);
        if (command && response_) return command;
    }
    no_memory();
    return {};
}

int Operation::exchange(const Secret& command) {
    if (const int error =
            send_cmd_to_tz(command.data(), command.size(), response_.data(), response_.size())) {
        TRACE(ERROR, "Function: {%s} TZA call: [ FAIL ] - Error : [%d] \n", name_, error);
        return end(m2mb::kFailed);
    }
    answer_ = ByteReader(response_.bytes());
    answer_.le32();
    command_result_ = answer_.le32();
    const int api_result = answer_.le32();
    // The second word tells whether the command was carried out; only then does the third one
    // count.
    end(command_result_ == icrypto::kCarriedOut ? api_result : m2mb::kFailed);
    if (!is_done()) {
        TRACE(ERROR, "Function: {%s} Result: [ FAIL ] - Error TZA: [%d] M2MB [%d] \n", name_,
              command_result_, api_result);
    }
    return result_;
}

int free_context(const char* name, icrypto::Command command, M2MB_CRYPTO_CTX_T* context) {
    Operation operation(name);
    if (context == nullptr) return operation.null_argument();
    // Owns the context before the command goes out, so its memory is freed even if the secure
    // world refuses. No caller may use the context again, whatever the result.
    const m2mb::Ptr<M2MB_CRYPTO_CTX_T> owner(context);
    return operation.send(0, command, context->id);
}

int send_bytes(Operation& operation, icrypto::Command command, const M2MB_CRYPTO_CTX_T* context,
               const void* bytes, std::uint32_t length) {
    if (context == nullptr || bytes == nullptr) return operation.null_argument();
    return operation.send(0, command, context->id, length, Data{bytes, length});
}

}  // namespace crypto

std::uint32_t m2mb_crypto_get_algo(const M2MB_CRYPTO_CTX_T* context) {
    crypto::Operation operation(__func__);
    if (context == nullptr) {
        TRACE(ERROR, "Function: m2mb_crypto_get_algo. Result: [FAIL]  Error: NULL Ctx\n");
        return 0;
    }
    // Stays 0 if the command fails, as take() then copies nothing.
    std::uint32_t algorithm = 0;
    operation.send(sizeof algorithm, icrypto::kGetAlgorithm, context->id);
    operation.take(&algorithm, sizeof algorithm);
    return algorithm;
}

int m2mb_crypto_ctx_serialize(const M2MB_CRYPTO_CTX_T* context, void* buffer) {
    constexpr int kSize = sizeof context->id;
    // Asked before the context is tested, so a module can learn the size without having one.
    if (buffer == nullptr) return kSize;
    if (context == nullptr) return crypto::Operation(__func__).null_argument();
    ByteWriter(buffer, kSize).le32(context->id);
    return kSize;
}
