// What the HTTP and the MQTT client share: copies of what their callers hand in, and a stream with
// or without TLS.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <utility>

#include "dataservices/netservice/client/socket_option.h"
#include "dataservices/netservice/socket/endpoint.h"
#include "dataservices/netservice/ssl/ssl.h"

namespace client {

// Whose pointers a record holds. Those of the calling module are checked before they are followed.
enum class Source { kFirmware, kModule };
enum class Copied { kYes, kRefused, kNoMemory };

// A block of the heap with a zero behind it. It is wiped when it goes: it may hold a password.
class Buffer {
  public:
    Buffer() = default;
    Buffer(Buffer&& other) { *this = std::move(other); }
    Buffer& operator=(Buffer&& other);
    ~Buffer();

    [[nodiscard]] bool allocate(std::uint32_t size);  // zeroed
    // A null pointer leaves it without a block.
    [[nodiscard]] Copied assign(const void* data, std::uint32_t size,
                                Source source = Source::kFirmware);

    explicit operator bool() const { return data_ != nullptr; }
    char* data() const { return data_; }
    std::uint32_t size() const { return size_; }
    std::string_view text() const { return {data_, size_}; }
    std::span<std::uint8_t> bytes() const {
        return {reinterpret_cast<std::uint8_t*>(data_), size_};
    }

  private:
    char* data_ = nullptr;
    std::uint32_t size_ = 0;
};

// Socket options with their values.
class SocketOptions {
  public:
    // At most 32, of at most 64 bytes each. From a module, only those that it may set itself.
    [[nodiscard]] Copied assign(const net_socket_option* options, std::uint32_t count,
                                Source source);

    struct Entry {
        std::int32_t level, name;
        std::uint32_t length;
        bool has_value;
        alignas(4) std::uint8_t value[64];

        int apply(int s) const;  // as `dxi_setsockopt`
    };
    std::span<const Entry> entries() const;

  private:
    Buffer entries_;
};

// A TLS configuration with its server name.
class TlsConfig {
  public:
    [[nodiscard]] Copied assign(const ssl_config& config, Source source);
    const ssl_config& get() const { return config_; }
    std::string_view server_name() const { return server_name_.text(); }

  private:
    ssl_config config_{};
    Buffer server_name_;
};

// Its owner closes it.
class Stream {
  public:
    enum class Status { kMoved, kWouldBlock, kClosed, kFailed };
    struct Outcome {
        Status status;
        std::uint32_t count = 0;
        int error = 0;  // the socket's
    };

    [[nodiscard]] bool open(sock::Family family);  // in the calling thread's name
    int set_non_blocking() const;                  // as `dxi_setsockopt`
    // 0 or the socket's error. Asked again, it tells how far a non-blocking connect has come.
    int connect(const sock::Endpoint& peer, std::uint32_t scope = 0) const;
    bool close();  // false: the socket has reported a failure, and is gone all the same

    Outcome read(void* buffer, std::uint32_t size) const;
    Outcome write(const void* data, std::uint32_t size) const;  // may take less
    std::uint32_t waiting() const;  // bytes that the peer has not acknowledged yet
    // Bytes from the peer, also those behind a lost packet or of a TLS record that is not whole.
    std::uint32_t arrived() const;
    // After `kClosed`: false when TLS was cut off without its closing alert.
    bool has_ended_in_order() const;

    int socket = -1;
    ssl_con_hndl tls = 0;
};

}  // namespace client
