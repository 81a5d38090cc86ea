// Random data, digests, HMAC and CMAC.
#include <algorithm>

#include "m2m/m2mb/crypto/operation.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_crypto", TC_GENERIC);

using namespace crypto;
using namespace icrypto;

namespace {

// A MAC may be shorter: a CMAC uses 16 bytes of this room.
constexpr std::uint32_t kOneShotMacRoom = 32;  // at least

// For one-shots without an output. From the module layer's heap, which customer modules may read.
struct SharedOutput {
    // The buffer is allocated at the first use and then kept for later calls; nothing here frees
    // it.
    const std::uint32_t size;
    std::uint8_t* bytes = nullptr;
};
// One area per kind, so an HMAC does not overwrite a digest handed out earlier, but the next call
// of the same kind without an output does.
SharedOutput g_digest{100}, g_hmac{64}, g_cmac{M2MB_CRYPTO_CMAC_SIZE};

// Fetches the result of a one-shot command that has been sent already. With an output the caller
// keeps ownership; without one the pointer returned belongs to this module, must not be freed by
// the caller, and holds its content until the next such call of the same kind.
std::uint8_t* hand_out(Operation& operation, void* output, std::uint32_t length,
                       SharedOutput& shared) {
    // Checked before the shared area is touched, so a failed call leaves an earlier result
    // readable.
    if (!operation.is_done()) return nullptr;
    if (output == nullptr) {
        if (shared.bytes == nullptr) {
            shared.bytes = static_cast<std::uint8_t*>(m2mb_os_malloc(shared.size));
        }
        if (shared.bytes == nullptr) {
            operation.no_memory();
            return nullptr;
        }
        // Memset returns its first argument, so output now points at the shared area. Clearing all
        // of it removes the tail of a longer result: 64 bytes followed by 20 would otherwise leave
        // 44 old ones.
        output = std::memset(shared.bytes, 0, shared.size);
    }
    operation.take(output, length);
    return static_cast<std::uint8_t*>(output);
}

// Returns a null pointer so that the one-shots can refuse and leave in one statement.
std::uint8_t* invalid_parameter(const char* name) {
    TRACE(ERROR, "Function: %s. Result [ FAIL ] Error: Invalid parameter\n", name);
    return nullptr;
}

// 0 for an unknown type.
std::uint32_t one_shot_length(std::uint32_t type) {
    const std::uint32_t length = m2mb_crypto_md_digest_length(type);
    if (length == 0) {
        TRACE(ERROR,
              "Function: crypto_md. Result [ FAIL ] Error: Invalid m2mb_crypto_md_digest_length, "
              "md_info [%d]  \n",
              int(type));
    }
    return length;
}

// A channel that does not open lets the command fail.
template <typename Context>
int init(const char* name, Context** out, std::uint32_t algorithm, Command command,
         int (*deinit)(Context*)) {
    Operation operation(name);
    init_crypto_lib();
    if (!make_context(operation, out, algorithm)) return operation.result();
    // The matching deinit is passed in so that a context whose command failed can be released by
    // the routine for its own type.
    return release_unless_done(ask_for_id(operation, **out, command), out, deinit);
}

int update_with_some(const char* name, Command command, const M2MB_CRYPTO_CTX_T* context,
                     const void* data, std::uint32_t length) {
    Operation operation(name);
    // Comes before the look at the context, so a zero length is reported as such even with a null
    // context. HMAC updates do not pass through here.
    if (length == 0) return operation.invalid_length();
    return send_bytes(operation, command, context, data, length);
}

int finish(const char* name, Command command, const M2MB_CRYPTO_CTX_T* context, void* output) {
    Operation operation(name);
    if (context == nullptr || output == nullptr) return operation.null_argument();
    // The caller states no size, so output must have room for the length derived here from the
    // context's algorithm.
    const std::uint32_t length = m2mb_crypto_final_length(*context);
    // The result of send is not looked at; a failure stays with the operation and comes out of the
    // take below.
    operation.send(length, command, context->id);
    return operation.take(output, length);
}

}  // namespace

// Returns the number of bytes delivered, and 0 for a refused argument or a failed command.
std::uint32_t m2mb_crypto_prng_get_data(void* buffer, std::uint32_t length) {
    Operation operation(__func__);
    init_crypto_lib();
    if (buffer == nullptr) {
        TRACE(ERROR,
              " Function: m2mb_crypto_prng_get_data . Result: [ FAIL ] .NULL argument error\n");
        return 0;
    }
    if (length == 0) {
        TRACE(ERROR, " Function: m2mb_crypto_prng_get_data . Result: [ FAIL ] .Zero data length\n");
        return 0;
    }
    std::uint32_t count = 0;
    // Added in 64 bits because a length near 2^32 would wrap: 0xFFFFFFFF + 4 would ask for 3
    // bytes.
    operation.send(std::uint64_t{length} + sizeof count, kRandom, length);
    // The reply starts with its count, followed by the data, so the two takes must keep this
    // order. The count starts at zero in case this one fails.
    operation.take(&count, sizeof count);
    return operation.take(buffer, count, length) == m2mb::kDone ? count : 0;
}

// ---- Digests

int m2mb_crypto_md_init(M2MB_CRYPTO_MD_T** out) {
    return init(__func__, out, M2MB_CRYPTO_MD_NONE, kMdInit, m2mb_crypto_md_deinit);
}

int m2mb_crypto_md_setup(M2MB_CRYPTO_MD_T* context, std::uint32_t type) {
    Operation operation(__func__);
    if (context == nullptr) {
        TRACE(ERROR,
              "Function: m2mb_crypto_md_setup. Result [ FAIL ] Error: Invalid  NULL parameter \n");
        return m2mb::kFailed;
    }
    // The final reads the digest length from algorithm, so an unknown type is stored as 0 there
    // while type keeps the raw value. The command is sent regardless, and its refusal is the
    // result.
    context->algorithm = m2mb_crypto_md_digest_length(type) != 0 ? type : 0;
    context->type = type;
    return operation.send(0, kMdSetup, context->id, type);
}

int m2mb_crypto_md_update(M2MB_CRYPTO_MD_T* context, const void* data, std::uint32_t length) {
    return update_with_some(__func__, kMdUpdate, context, data, length);
}

int m2mb_crypto_md_final(M2MB_CRYPTO_MD_T* context, void* output) {
    return finish(__func__, kMdFinal, context, output);
}

int m2mb_crypto_md_deinit(M2MB_CRYPTO_MD_T* context) {
    return free_context(__func__, kMdFree, context);
}

std::uint8_t* m2mb_crypto_md(std::uint32_t type, const void* data, std::uint32_t length,
                             void* output) {
    Operation operation(__func__);
    init_crypto_lib();
    if (data == nullptr || length == 0) return invalid_parameter(__func__);
    // Settles the size before anything is sent, since it is both the check of the type and the
    // room for the reply.
    const std::uint32_t size = one_shot_length(type);
    if (size == 0) return nullptr;
    operation.send(size, kMdOneShot, type, length, Data{data, length});
    return hand_out(operation, output, size, g_digest);
}

// ---- HMAC

int m2mb_crypto_hmac_init(M2MB_CRYPTO_HMAC_T** out) {
    return init(__func__, out, M2MB_CRYPTO_ALGO_HMAC, kHmacInit, m2mb_crypto_hmac_deinit);
}

int m2mb_crypto_hmac_setup(M2MB_CRYPTO_HMAC_T* context, std::uint32_t type, const void* key,
                           std::uint32_t key_length) {
    Operation operation(__func__);
    if (context == nullptr) return operation.null_argument();
    // M2MB_CRYPTO_MD_NONE keeps the type of an earlier setup, which allows a change of key alone.
    if (type != M2MB_CRYPTO_MD_NONE) {
        context->md_info = type;
        TRACE(DEBUG, "Function: crypto_hmac_setup. changed ctx->md_info = %d  ", int(type));
    }
    // The stated length is sent unchanged, but a null key contributes no bytes, so nothing is read
    // through the null pointer.
    return operation.send(0, kHmacSetup, context->id, context->md_info, key_length,
                          Data{key, key != nullptr ? key_length : 0});
}

int m2mb_crypto_hmac_update(M2MB_CRYPTO_HMAC_T* context, const void* data, std::uint32_t length) {
    Operation operation(__func__);
    return send_bytes(operation, kHmacUpdate, context, data, length);
}

int m2mb_crypto_hmac_final(M2MB_CRYPTO_HMAC_T* context, void* output) {
    return finish(__func__, kHmacFinal, context, output);
}

int m2mb_crypto_hmac_reset(M2MB_CRYPTO_HMAC_T* context) {
    Operation operation(__func__);
    return context != nullptr ? operation.end(m2mb::kDone) : operation.null_argument();
}

int m2mb_crypto_hmac_deinit(M2MB_CRYPTO_HMAC_T* context) {
    return free_context(__func__, kHmacFree, context);
}

std::uint8_t* m2mb_crypto_hmac(std::uint32_t type, const void* key, std::uint32_t key_length,
                               const void* input, std::uint32_t length, void* output) {
    Operation operation(__func__);
    init_crypto_lib();
    if (key == nullptr || key_length == 0 || input == nullptr || length == 0) {
        return invalid_parameter(__func__);
    }
    const std::uint32_t size = one_shot_length(type);
    if (size == 0) return nullptr;
    // A 28-byte MAC still asks for 32 bytes of room, a 64-byte one for 64; hand_out then takes
    // just size bytes.
    operation.send(std::max(size, kOneShotMacRoom), kHmacOneShot, type, key_length, length,
                   Data{key, key_length}, Data{input, length});
    return hand_out(operation, output, size, g_hmac);
}

// ---- CMAC

int m2mb_crypto_cmac_init(M2MB_CRYPTO_CMAC_T** out) {
    return init(__func__, out, M2MB_CRYPTO_ALGO_CMAC, kCmacInit, m2mb_crypto_cmac_deinit);
}

int m2mb_crypto_cmac_setup(M2MB_CRYPTO_CMAC_T* context, const void* key, std::uint32_t key_length) {
    Operation operation(__func__);
    if (context == nullptr || key == nullptr) return operation.null_argument();
    if (key_length != 16 && key_length != 24 && key_length != 32) {
        TRACE(ERROR,
              "Function: m2mb_crypto_cmac_setup. Result: [FAILL] Wrong key length parameter [%d]  "
              "\n",
              int(key_length));
        return operation.end(m2mb::kInvalid);
    }
    // Turns 16, 24 and 32 into 1, 2 and 3. The check above guarantees that no other value gets
    // here.
    context->key_size_code = key_length / 8 - 1;
    return operation.send(0, kCmacSetup, context->id, context->key_size_code, key_length,
                          Data{key, key_length});
}

int m2mb_crypto_cmac_update(M2MB_CRYPTO_CMAC_T* context, const void* data, std::uint32_t length) {
    return update_with_some(__func__, kCmacUpdate, context, data, length);
}

int m2mb_crypto_cmac_final(M2MB_CRYPTO_CMAC_T* context, void* output) {
    return finish(__func__, kCmacFinal, context, output);
}

int m2mb_crypto_cmac_reset(M2MB_CRYPTO_CMAC_T* context) {
    Operation operation(__func__);
    if (context == nullptr) return operation.null_argument();
    // Sends the identifier without a key: the one from setup stays in force, and the text gathered
    // so far is dropped.
    return operation.send(0, kCmacReset, context->id);
}

int m2mb_crypto_cmac_deinit(M2MB_CRYPTO_CMAC_T* context) {
    return free_context(__func__, kCmacFree, context);
}

std::uint8_t* m2mb_crypto_cmac(std::uint32_t type, const void* key, std::uint32_t key_length,
                               const void* input, std::uint32_t length, void* output) {
    Operation operation(__func__);
    init_crypto_lib();
    // Refuses an empty key but not an odd size; a key of 20 bytes goes out with the command and
    // fails there.
    if (key == nullptr || key_length == 0 || input == nullptr || length == 0) {
        return invalid_parameter(__func__);
    }
    operation.send(kOneShotMacRoom, kCmacOneShot, type, key_length, length, Data{key, key_length},
                   Data{input, length});
    return hand_out(operation, output, M2MB_CRYPTO_CMAC_SIZE, g_cmac);
}

// For a digest context the algorithm is itself the digest type, so type 6 gives 32 bytes. An HMAC
// context holds a marker there and keeps its type in md_info; the cast relies on that marker being
// set on HMAC contexts alone. After a setup with an unknown type the lookup is made with 0.
std::uint32_t m2mb_crypto_final_length(const M2MB_CRYPTO_CTX_T& context) {
    if (context.algorithm == M2MB_CRYPTO_ALGO_CMAC) return M2MB_CRYPTO_CMAC_SIZE;
    if (context.algorithm == M2MB_CRYPTO_ALGO_HMAC) {
        return m2mb_crypto_md_digest_length(
            static_cast<const M2MB_CRYPTO_HMAC_T&>(context).md_info);
    }
    return m2mb_crypto_md_digest_length(context.algorithm);
}
