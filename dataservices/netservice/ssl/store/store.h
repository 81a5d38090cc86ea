// Credentials and sessions in files below "/datatx/private/ssl/", enciphered with a key that only
// the secure world can use. A file is a fresh nonce of 12 bytes, then the keymaster's ciphertext.
//
// files.cpp names, lists and deletes; conversion.cpp makes the plain contents; cipher.cpp keeps the
// key, and writes and reads; cache.cpp shares what has been read.
//
// Calls run in the caller's task, may wait for the secure world, and answer an `ssl::Result`.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <utility>

#include "dataservices/netservice/ssl/ssl.h"

namespace ssl {

inline constexpr std::uint8_t kSessionFile = 0;  // beside the `StoreType`s: it has a cache too
using Path = char[256];

// Whether it can only name a file in its own directory.
bool is_plain_name(std::string_view name);

}  // namespace ssl

// Makes the directories and the key, and closes "/datatx/private/" to tools and modules. 0 or -1; a
// key that cannot be had yet is no failure.
int ssl_store_init();

// -1 for a name of more than 63 characters, or 328 with `long_names`, and a path that does not fit.
int SSL_cert_get_abs_path(const char* name, std::uint8_t type, char* out, std::uint32_t out_size,
                          bool long_names);

// As their `dxi_Net_SSL_` sisters in requests/dxi_ssl.h.
int SSL_cert_store(const char* name, std::uint8_t type, const void* data, std::uint32_t length);
int SSL_cert_convert_and_store(const ssl_store_request* request, const char* name);
int SSL_cert_list(std::uint8_t type, ssl_name_list* list);
int Is_SSL_cert_file_exist(const char* name, std::uint8_t type);
// Whether it is gone for good. What cannot be looked at just now is not.
bool ssl_store_has_lost(const char* name, std::uint8_t type);

int ssl_store_write_encrypted(const char* path, const void* data, std::uint32_t length);
int ssl_store_write_session(const char* path, const void* data, std::uint32_t length);
int ssl_store_delete_efs_file(const char* path);

// The plain content of a file. It is read once for all who hold it, and stays the same for them
// when the file is stored again or deleted; who comes then gets the new one. -4 when it cannot be
// read.
[[nodiscard]] int ssl_cache_get(std::uint8_t type, const char* path, const std::uint8_t** data,
                                std::uint32_t* length);
int ssl_cache_release(std::uint8_t type, const void* data);  // the last release wipes it
// Whether the file has been stored again or deleted since.
bool ssl_cache_is_stale(std::uint8_t type, const void* data);

namespace ssl {

// Holds a file of the cache.
class Loaded {
  public:
    Loaded() = default;
    Loaded(Loaded&& other) { *this = std::move(other); }
    Loaded& operator=(Loaded&& other);
    ~Loaded() { release(); }

    [[nodiscard]] int load(std::uint8_t type, const char* path);  // as `ssl_cache_get`
    void release();

    explicit operator bool() const { return !bytes_.empty(); }
    std::span<const std::uint8_t> bytes() const { return bytes_; }
    const char* path() const { return path_; }
    bool is_stale() const { return ssl_cache_is_stale(type_, bytes_.data()); }

  private:
    std::uint8_t type_ = 0;
    std::span<const std::uint8_t> bytes_;
    Path path_ = "";
};

// A block of the heap that is wiped before it is freed. Empty without memory.
class Secret {
  public:
    Secret() = default;
    explicit Secret(std::uint32_t size);  // zeroed
    explicit Secret(std::span<const std::uint8_t> content);
    Secret(Secret&& other) : bytes_(std::exchange(other.bytes_, {})) {}
    Secret& operator=(Secret other) {
        std::swap(bytes_, other.bytes_);
        return *this;
    }
    ~Secret();
    static Secret adopt(std::uint8_t* block, std::uint32_t size);

    explicit operator bool() const { return !bytes_.empty(); }
    std::span<std::uint8_t> bytes() const { return bytes_; }
    std::span<std::uint8_t> release() { return std::exchange(bytes_, {}); }  // to the caller

  private:
    std::span<std::uint8_t> bytes_;
};

inline std::span<const std::uint8_t> bytes_at(const void* data, std::uint32_t length) {
    return {static_cast<const std::uint8_t*>(data), length};
}

}  // namespace ssl
