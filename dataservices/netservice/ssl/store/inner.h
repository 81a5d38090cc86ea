// What the store's files share.
#pragma once

#include "core/services/msg/msg.h"
#include "dataservices/netservice/ssl/store/store.h"

// Logs the error, and is the result.
#define SSL_STORE_FAIL(result, format, ...) \
    (MSG_TEXT(kMsgError, format __VA_OPT__(, ) __VA_ARGS__), static_cast<int>(result))

int ssl_store_read_decrypted(const char* path, ssl::Secret& plain);

[[nodiscard]] bool ssl_store_delete_all();  // credentials and sessions of each type

void ssl_cache_forget(const char* path);  // after the file has changed

namespace ssl {

inline constexpr int kFileMode = 0777;

int fetch_key();  // unless it is there; makes it for a new device, or when it is lost

}  // namespace ssl
