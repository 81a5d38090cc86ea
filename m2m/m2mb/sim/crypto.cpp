// A crypto request: data from a file to the program, and its answer back.
#include "m2m/m2mb/crypto/crypto.h"

#include <algorithm>
#include <span>
#include <utility>

#include "m2m/m2mb/crypto/secret.h"
#include "m2m/m2mb/fs/file.h"
#include "m2m/m2mb/os/making.h"
#include "m2m/m2mb/sim/context.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_sim", TC_SIM);

namespace {

constexpr std::uint32_t kAnswerWaitMs = 20'000;

// Lies on the stack of the task that waits. Who takes it out of `g_waiting` ends it.
struct Request {
    const M2MB_SIM_T* context;
    M2MB_OS_SEM_T* ended;
    std::span<std::uint8_t> answer;
    std::uint8_t* answer_length;
    // Stays a failure unless an answer that fits arrives, or a result without an answer.
    int result = m2mb::kFailed;
};
Request* g_waiting;
// The number of the latest request; 0 until there has been one.
std::uint16_t g_run;

bool read_data(m2mb::File& file, std::span<std::uint8_t> data, M2MB_CRYPTO_AES_T* key,
               std::uint8_t* iv) {
    // A multiple of the 16-byte AES block, so that each full chunk can be deciphered in place by
    // itself. 2,000 bytes are read as 960, 960 and 80, with the same `iv` buffer passed along to
    // carry the chain.
    constexpr std::uint32_t kChunk = 960;
    for (std::uint32_t done = 0; done < data.size();) {
        const auto chunk = data.subspan(done, std::min(kChunk, data.size() - done));
        const int count = m2mb_fs_read(file.descriptor(), chunk.data(), chunk.size());
        TRACE(DEBUG, "m2mb_fs_read returns %d", count);
        // A file shorter than the stated length fails here too.
        if (count != std::ssize(chunk)) return false;
        done += count;
        TRACE(DEBUG, "dataRead %d", int(done));
        if (key != nullptr && m2mb_crypto_aes_cbc_encdec(key, M2MB_CRYPTO_DECRYPT, chunk.data(),
                                                         chunk.data(), count, iv) != m2mb::kDone) {
            return false;
        }
    }
    return true;
}

// Empty for a failure.
crypto::Secret load(const char* path, std::uint32_t length, M2MB_CRYPTO_AES_T* key,
                    std::uint8_t* iv) {
    m2mb::File file(path, M2MB_O_RDONLY);
    TRACE(DEBUG, "m2mb_fs_open(%s, M2MB_O_RDONLY) returns: %d", path, file.descriptor());
    TRACE(DEBUG, "%s", file.is_open() ? "open ok" : "open fail");
    if (!file.is_open()) return {};
    // At least one byte, because an empty buffer means failure and a length of 0 is allowed.
    crypto::Secret data(std::max(length, 1u));
    if (!data || !read_data(file, data.bytes().first(length), key, iv)) return {};
    const bool is_closed = file.close();
    TRACE(DEBUG, "m2mb_fs_close returns %d", is_closed ? 0 : -1);
    TRACE(DEBUG, "%s", is_closed ? "close ok" : "close fail");
    return is_closed ? std::move(data) : crypto::Secret{};
}

}  // namespace

void sim::abandon_crypto(const M2MB_SIM_T* context) {
    if (g_waiting == nullptr || g_waiting->context != context) return;
    // The request is out of `g_waiting` before the put, since the waiting task may then return and
    // its stack frame be gone.
    m2mb_os_sem_put(std::exchange(g_waiting, nullptr)->ended);
}

std::uint16_t m2mb_sim_crypto_run() { return g_run; }

int m2mb_sim_send_crypto_resp(std::uint8_t* answer, std::uint16_t length, std::int8_t result) {
    return m2mb_sim_answer_crypto(0, answer, length, result);
}

int m2mb_sim_answer_crypto(std::uint16_t run, std::uint8_t* answer, std::uint16_t length,
                           std::int8_t result) {
    TRACE(DEBUG, "Private m2mb_sim_send_crypto_resp");
    // The first byte is for the length and the data follow it, so the buffer holds one byte more
    // than `length`. It is written even when the answer comes too late.
    if (answer != nullptr) answer[0] = static_cast<std::uint8_t>(length);
    // An answer to an earlier request is dropped but still counts as done. Run 0 stands for
    // whichever request is waiting.
    if (run != 0 && run != g_run) return m2mb::kDone;
    Request* request = std::exchange(g_waiting, nullptr);
    if (request == nullptr) return m2mb::kDone;
    if (answer == nullptr) {
        request->result = result;
    } else if (length <= request->answer.size()) {
        std::copy_n(answer + 1, length, request->answer.begin());
        *request->answer_length = static_cast<std::uint8_t>(length);
        request->result = result;
    }
    // Also reached when the answer was too long: nothing is copied then, and the wait ends as a
    // failure. The request must not be touched after this put.
    m2mb_os_sem_put(request->ended);
    return m2mb::kDone;
}

int m2mb_sim_sendCrypto(const char* file, std::uint32_t length, bool decrypt, std::uint8_t* iv,
                        M2MB_CRYPTO_AES_T* key, std::uint8_t (&answer)[M2MB_SIM_LONGEST_ANSWER],
                        std::uint8_t* answer_length) {
    TRACE(DEBUG, "m2mb_sim_sendCrypto %lu %d", static_cast<unsigned long>(length), decrypt);
    if (decrypt && key == nullptr) return m2mb::kFailed;
    const crypto::Secret data = load(file, length, decrypt ? key : nullptr, iv);
    if (!data) return m2mb::kFailed;
    TRACE(DEBUG, "Private m2mb_sim_sendCrypto %d", int(length));

    M2MB_OS_SEM_T* ended = m2mb::make_semaphore("simCrypto");
    if (ended == nullptr) return m2mb::kFailed;
    M2MB_SIM_T* context = sim::current();
    Request request{context, ended, answer, answer_length};
    // Set before the event is told, because the answer may come from within the callback. The
    // semaphore keeps that put until the wait below.
    g_waiting = &request;
    // Goes from 65,535 to 1, as 0 is taken for any run.
    g_run = g_run % UINT16_MAX + 1;
    const M2MB_SIM_CRYPTO_T record{length, data.bytes().data()};
    // With the context released no answer is to be expected, so the request is ended here and the
    // wait returns at once.
    if (!sim::tell(context, M2MB_SIM_CRYPTO_IND, sizeof record, &record)) {
        sim::abandon_crypto(context);
    }
    // A module that is still opening its handle never hears of the request.
    if (m2mb_os_sem_get(ended, m2mb_os_ms2ticks(kAnswerWaitMs)) != M2MB_OS_SUCCESS) {
        sim::abandon_crypto(context);
        // After a timeout either the line above has ended the request, or an answer had already
        // taken it and may still be copying. In both cases one put comes, and only after it may
        // the semaphore and this stack frame go. Such a late answer still counts.
        m2mb_os_sem_get(ended, M2MB_OS_WAIT_FOREVER);
    }
    m2mb_os_sem_deinit(ended);
    return request.result;
}
