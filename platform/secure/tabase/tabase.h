// libtabase, the library that every trusted application links against.
//
// The secure world loads it once for all its applications. It also works without one, so that a
// test can call an application's entry directly. Unless a line says otherwise, a function answers 0
// or one of the positive errors below.
#pragma once

#include <cstddef>
#include <cstdint>

#include "platform/secure/objects/objects.h"

inline constexpr int kVaultNotVerified = 30;  // a tag or a signature is wrong
inline constexpr int kVaultBadArgument = 38;
inline constexpr int kVaultNoMemory = 41;
inline constexpr int kVaultFailure = 49;

inline constexpr std::uint32_t kTabaseStartVersion = 0x00020001;
inline constexpr std::uint32_t kGpErrorGeneric = 0xFFFF0000;

// What an application tells of itself when it starts. The library uses the version and the heap's
// size.
struct tabase_start_record {
    std::uint32_t version;
    void* regions;
    void* region_list;
    trix_object start_object;
    trix_object gp_entry;
    std::uint32_t code_start, code_end, data_start, data_end;
    std::uint32_t stack_size, heap_size;
    std::uint32_t stack_address, heap_address;
    const std::uint8_t* identifier;  // 16 bytes
    std::uint8_t multi_session;
    const char* version_text;
    const char* description;
    const void* custom_properties;
    std::uint32_t custom_property_count;
    std::uint8_t files_no_persist;
    std::uint32_t most_storage_files;
    std::uint8_t crypto_self_test;
    const char* name;
    std::uint32_t least_execution_timeout, least_wait_timeout;
};
static_assert(sizeof(tabase_start_record) == 108 && offsetof(tabase_start_record, name) == 96);

extern "C" {

// ---- Start and end

int tabase_init(const tabase_start_record* record);
int tabase_release();  // frees what is left on the application's heap

// Applications are reached by object invocations only: the three steps answer 0, the two entries
// `kGpErrorGeneric`.
int GPAppLib_init();
int GPAppLib_appInit();
int GPAppLib_appShutdown();
std::uint32_t GPAppLib_handleRequest(void* context, ...);
std::uint32_t CApp_openSession(void* context, trix_arg* args);

// Only their addresses are used: stacks and heaps have no fixed place here.
extern std::uint32_t app_stack_base, app_stack_limit, app_heap_base, app_heap_limit;

// Ends the calling application: its pending and later invocations answer -1.
[[noreturn]] void vault_err_fatal();

// ---- Heap, log and time

// Null for 0, and when the application's blocks together would pass its heap's size.
void* vault_malloc(std::size_t size);
void vault_free(void* block);  // null is ignored; what is no block of this application is fatal

// One line in the log ring, cut at 511 characters.
[[gnu::format(printf, 2, 3)]] void vault_log(std::uint8_t level, const char* format, ...);

std::uint64_t vault_get_uptime();  // milliseconds of the firmware's clock

// ---- Secrets

// The number of bytes produced: `length`, or 0.
std::uint32_t vault_prng_getdata(void* buffer, std::uint32_t length);

// HKDF-SHA256 over `key`, or for null over the device's own secret; then `key_length` means
// nothing. Label and context go in with their lengths. At most 8160 bytes.
int vault_kdf(const void* key, std::uint32_t key_length, const void* label,
              std::uint32_t label_length, const void* context, std::uint32_t context_length,
              void* out, std::uint32_t out_length);

// ---- The firmware's listeners

// Waits until the listener has answered; other applications run meanwhile. `response` gets the
// beginning of the listener's buffer.
int vault_request_service(std::uint32_t listener, const void* request, std::uint32_t request_length,
                          void* response, std::uint32_t response_length);

}  // extern "C"
