// A program as the modem's SIM card: it gets the command APDUs that a card would, and answers them.
// The modem's secure-data commands reach it too, as state signals and crypto requests (crypto.cpp).
//
// The context of the last init is the current one. It gets every event but another one's APDUs.
// Calls answer `m2mb::kDone` when their request is on its way; the modem's answer is only traced.
#pragma once

#include <cstdint>

#include "m2m/m2mb/result/result.h"

struct M2MB_SIM_T;
struct M2MB_CRYPTO_AES_T;

inline constexpr std::uint32_t M2MB_SIM_LONGEST_COMMAND = 300;  // a longer one is dropped
inline constexpr std::uint32_t M2MB_SIM_LONGEST_RESPONSE = 1024;

// A record, and what it points to, is good until the next event of that number.
enum M2MB_SIM_EVENT : std::uint8_t {
    M2MB_SIM_APDU_IND = 3,  // M2MB_SIM_APDU_T
    M2MB_SIM_CONNECT_IND = 4,
    M2MB_SIM_STATE_ON_IND = 5,
    M2MB_SIM_STATE_OFF_IND = 6,
    M2MB_SIM_CRYPTO_IND = 7,  // M2MB_SIM_CRYPTO_T; answer it with `m2mb_sim_send_crypto_resp`
};

struct M2MB_SIM_APDU_T {
    std::uint32_t length;
    std::uint8_t bytes[M2MB_SIM_LONGEST_COMMAND];
};
struct M2MB_SIM_CRYPTO_T {
    std::uint32_t length;
    const std::uint8_t* data;
};
static_assert(sizeof(M2MB_SIM_APDU_T) == 304 && sizeof(M2MB_SIM_CRYPTO_T) == 8);

using M2MB_SIM_CALLBACK = void (*)(M2MB_SIM_T* handle, std::uint32_t event, std::uint16_t size,
                                   const void* record, void* user_data);

// There is no deinit: a customer module's context lives until the module stops.
int m2mb_sim_init(M2MB_SIM_T** out, M2MB_SIM_CALLBACK callback, void* user_data);

// Sends nothing: the card asks no questions.
int m2mb_sim_send_apdu(M2MB_SIM_T* handle, const std::uint8_t* data, std::uint16_t length);
// Answers the last command APDU.
int m2mb_sim_send_remote_apdu_resp(M2MB_SIM_T* handle, const std::uint8_t* data,
                                   std::uint16_t length);
// With 1 the card is there, else it is gone. A watchdog request goes first, with the number in the
// file "wd_sim", or 130.
int m2mb_sim_select_sim(M2MB_SIM_T* handle, std::uint8_t available);
int m2mb_sim_send_remote_reset_req(M2MB_SIM_T* handle);
int m2mb_sim_send_watchdog_req(M2MB_SIM_T* handle, std::uint32_t value);  // held to 1 ... 255

// The answer's bytes begin at `answer[1]`; its first byte gets the length. It may be null. A result
// of `m2mb::kDone` is a success.
int m2mb_sim_send_crypto_resp(std::uint8_t* answer, std::uint16_t length, std::int8_t result);

// ---- For the firmware

// `m2mb_sim_init` in two steps: the second makes the context the current one, and must not come
// before its callback knows whom to tell.
M2MB_SIM_T* m2mb_sim_init_internal(M2MB_SIM_CALLBACK callback, void* user_data);  // null: failed
void m2mb_sim_make_current(M2MB_SIM_T* handle);

// Ends the context, and takes its card out; a crypto request that waits for it fails.
void m2mb_sim_release(M2MB_SIM_T* handle);

int m2mb_sim_send_state_ind(std::uint32_t argument);  // 1 is "on". `kFailed`: there is no context

// The number of the latest crypto request. An answer that names an earlier one comes too late, and
// does nothing; 0 names the latest.
std::uint16_t m2mb_sim_crypto_run();
int m2mb_sim_answer_crypto(std::uint16_t run, std::uint8_t* answer, std::uint16_t length,
                           std::int8_t result);

inline constexpr std::uint32_t M2MB_SIM_LONGEST_ANSWER = 255;
// Hands the first bytes of a file to the program, deciphered with AES-CBC if so asked, and waits
// 20 seconds for its answer. Gives its result; `kFailed` also when the file is too short, or the
// answer too long. Without an answer `*answer_length` stays as it is. One task at a time.
int m2mb_sim_sendCrypto(const char* file, std::uint32_t length, bool decrypt, std::uint8_t* iv,
                        M2MB_CRYPTO_AES_T* key, std::uint8_t (&answer)[M2MB_SIM_LONGEST_ANSWER],
                        std::uint8_t* answer_length);
