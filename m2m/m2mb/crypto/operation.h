// One call of crypto.h from its first trace line to its last.
//
//     Operation operation(__func__);
//     if (context == nullptr) return operation.null_argument();
//     operation.send(kDigestSize, kMdFinal, context->id);
//     return operation.take(output, kDigestSize);
#pragma once

#include <cstdint>
#include <type_traits>

#include "m2m/m2mb/crypto/channel.h"
#include "m2m/m2mb/crypto/crypto.h"
#include "m2m/m2mb/crypto/secret.h"
#include "m2m/m2mb/os/owned.h"
#include "platform/bytes/bytes.h"
#include "platform/secure/icrypto/icrypto.h"

namespace crypto {

// Fields of a command, beside numbers of 8, 16 and 32 bits.
struct Data {
    const void* bytes;
    std::uint32_t length;
};
struct Zeros {
    std::uint32_t length;
};

class Operation {
  public:
    explicit Operation(const char* name);
    ~Operation();
    Operation(const Operation&) = delete;
    Operation& operator=(const Operation&) = delete;

    // Each of these sets the result, and answers it.
    int end(int result) { return result_ = result; }
    int null_argument();
    int invalid_length();
    int no_memory();

    // `payload` is the room behind the response's header.
    template <typename... Fields>
    int send(std::uint64_t payload, icrypto::Command id, const Fields&... fields) {
        const Secret command = make_records((size_of(fields) + ... + sizeof id), payload);
        if (!command) return result_;
        ByteWriter out(command.bytes());
        out.le32(id);
        (write(fields, out), ...);
        return exchange(command);
    }

    bool is_done() const { return result_ == m2mb::kDone; }
    int result() const { return result_; }
    int command_result() const { return command_result_; }

    // The payload, piece by piece. After a failure nothing is copied; a piece that is not there, or
    // is longer than `room`, is a failure.
    ByteReader& answer() { return answer_; }
    int take(void* output, std::uint32_t length, std::uint32_t room = UINT32_MAX);

    bool opens_channel();  // traces a failure

  private:
    template <typename Field>
    static std::uint64_t size_of(const Field& field) {
        if constexpr (std::is_class_v<Field>) {
            return field.length;
        } else {
            return sizeof field;
        }
    }
    static void write(std::uint8_t number, ByteWriter& out) { out.u8(number); }
    static void write(std::uint16_t number, ByteWriter& out) { out.le16(number); }
    static void write(std::uint32_t number, ByteWriter& out) { out.le32(number); }
    static void write(Data data, ByteWriter& out) { out.bytes(data.bytes, data.length); }
    static void write(Zeros zeros, ByteWriter& out) { out.fill(0, zeros.length); }

    Secret make_records(std::uint64_t command_size, std::uint64_t payload);
    int exchange(const Secret& command);

    const char* const name_;
    int result_ = m2mb::kFailed;
    int command_result_ = icrypto::kCarriedOut;
    Secret response_;
    ByteReader answer_{nullptr, 0};
};

// ---- What the kinds of context have in common. `name` is for the trace.

// Puts a context without an id into `*out`. False: the operation has its result.
template <typename Context>
bool make_context(Operation& operation, Context** out, std::uint32_t algorithm) {
    if (out == nullptr) {
        operation.null_argument();
        return false;
    }
    *out = m2mb::make<Context>().release();
    if (*out == nullptr) {
        operation.no_memory();
        return false;
    }
    (*out)->algorithm = algorithm;
    return true;
}

template <typename... Fields>
int ask_for_id(Operation& operation, M2MB_CRYPTO_CTX_T& context, icrypto::Command init,
               Fields... fields) {
    operation.send(sizeof context.id, init, fields...);
    return operation.take(&context.id, sizeof context.id);
}

// Passes the result of an init on.
template <typename Context>
int release_unless_done(int result, Context** out, int (*deinit)(Context*)) {
    if (result != m2mb::kDone) deinit(std::exchange(*out, nullptr));
    return result;
}

int free_context(const char* name, icrypto::Command command, M2MB_CRYPTO_CTX_T* context);

// The command's fields are the context, the length and the bytes.
int send_bytes(Operation& operation, icrypto::Command command, const M2MB_CRYPTO_CTX_T* context,
               const void* bytes, std::uint32_t length);

// For commands that take the capacity first, and answer a length and a blob.
template <typename Length, typename... Fields>
int export_blob(Operation& operation, icrypto::Command command, const M2MB_CRYPTO_CTX_T& context,
                void* blob, Length& length, const Fields&... more) {
    if (blob == nullptr) length = 0;
    const Length capacity = length;
    const std::uint64_t room = blob != nullptr ? capacity : 1;
    Length needed = 0;
    operation.send(sizeof needed + room, command, context.id, capacity, more...);
    operation.take(&needed, sizeof needed);
    if (blob != nullptr) operation.take(blob, needed, capacity);
    if (operation.is_done()) length = needed;
    return operation.result();
}

}  // namespace crypto
