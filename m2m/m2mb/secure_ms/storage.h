// What the sources of secure storage share.
#pragma once

#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/secure_ms/folders.h"

struct M2MB_SECURE_MS_T {
    secure_ms::Item* item;             // null: new, and not yet written
    M2MB_CRYPTO_AES_T* transport_key;  // its own context
    secure_ms::Folder folder;          // that it writes to
    std::uint16_t id;
    std::uint16_t flags;
    bool is_modified;
    secure_ms::Record stored;  // of a modified item: what its file holds; empty for a new one
    secure_ms::Error error;
};

namespace secure_ms {

using Handle = M2MB_SECURE_MS_T;

inline constexpr std::uint16_t kKeyItem = 1;     // in generation 0: the blob of the transport key
inline constexpr std::uint16_t kDigestItem = 2;  // in each locked generation

// Guarded by the record mutex.
struct State {
    crypto::Secret transport_key;  // its blob; there from the end of the start on
    Folder generation = 0;         // the active one: those below it are locked
    std::uint32_t open_handles = 0;
};
State& state();

// Of the caller's calls without a handle: each customer module has its own, and the firmware one.
Error& last_error();

// It is held for the whole of a call, also while the secure world works.
M2MB_OS_MTX_T* record_mutex();

// A call's result; an error is left in each of the places.
template <typename... Places>
int result_of(Error error, Places&... places) {
    if (error != kNoError) ((places = error), ...);
    return m2mb::done_if(error == kNoError);
}

// ---- items.cpp

Error check_data(const Handle& handle);  // that there is any

// The two halves of a write. Between them the caller has the record filled and sealed.
[[nodiscard]] Error begin_write(const Handle& handle, std::uint32_t length, Record* blank);
[[nodiscard]] Error end_write(Handle& handle, Record sealed);

// ---- operator_items.cpp

// Whether the transport key may have a backup. Each start puts that back, so no other key would
// last.
[[nodiscard]] bool check_operator_items();

}  // namespace secure_ms
