/*
 * Takes over what a caller hands in and moves bytes over a socket, through TLS when the stream has
 * a connection for it. Memory is checked by whose it is, then copied into blocks of the heap that
 * are wiped when they go, so later use does not depend on the caller's memory. A stream turns the
 * results of the socket and TLS calls into one set of outcomes. It is opened and connected first,
 * and its owner has to close it, as it has no destructor.
 */
#include "dataservices/netservice/client/client.h"

#include <cstring>
#include <utility>

#include "core/kernel/dxi/module_access.h"
#include "core/memory/heap.h"
#include "dataservices/netservice/socket/socket.h"
#include "dataservices/netservice/ssl/requests/dxi_ssl.h"

namespace client {
namespace {

constexpr std::uint32_t kMostOptions = 32;

bool may_read(const void* data, std::uint32_t size, Source source) {
    return source == Source::kModule ? dxi_module_may_read(data, size) : data != nullptr;
}

bool copy_option(const net_socket_option* given, SocketOptions::Entry& entry, Source source) {
    if (!may_read(given, sizeof *given, source)) return false;
    // Checks and use both work on this one copy, as the caller's record could change in between.
    const net_socket_option option = *given;
    // An option whose value holds a pointer is refused: copying its bytes would not copy what they
    // point to.
    if (sock::carries_pointer(option.name) || option.length > sizeof entry.value) return false;
    entry = {option.level, option.name, option.length, option.value != nullptr, {}};
    if (!entry.has_value) return true;
    if (!may_read(option.value, option.length, source)) return false;
    std::memcpy(entry.value, option.value, option.length);
    return true;
}

bool would_block(int error) { return error == sock::kWouldBlock || error == sock::kNoBuffers; }

}  // namespace

// The old block goes to `other` and is wiped and freed with it, so each block keeps a single
// owner.
Buffer& Buffer::operator=(Buffer&& other) {
    std::swap(data_, other.data_);
    std::swap(size_, other.size_);
    return *this;
}

Buffer::~Buffer() {
    if (data_ == nullptr) return;
    // A plain memset just before the free could be optimized away.
    explicit_bzero(data_, size_);
    heap::free(data_);
}

bool Buffer::allocate(std::uint32_t size) {
    Buffer made;
    // One byte more than asked for holds the closing zero, so a size of 0 still gets a block. On
    // failure the old block goes too, leaving null and 0.
    made.data_ = static_cast<char*>(heap::calloc(1, size + 1));
    made.size_ = made ? size : 0;
    *this = std::move(made);
    return data_ != nullptr;
}

// The old content goes first, whatever the result. A refusal by the second check leaves a zeroed
// block behind, so callers have to go by the result and not by whether there is a block.
Copied Buffer::assign(const void* data, std::uint32_t size, Source source) {
    *this = {};
    if (data == nullptr) return Copied::kYes;
    if (!may_read(data, size, source)) return Copied::kRefused;
    if (!allocate(size)) return Copied::kNoMemory;
    if (!may_read(data, size, source)) return Copied::kRefused;  // the heap may have waited
    std::memcpy(data_, data, size);
    return Copied::kYes;
}

Copied SocketOptions::assign(const net_socket_option* options, std::uint32_t count, Source source) {
    entries_ = {};
    if (count == 0) return Copied::kYes;
    // The limit also keeps the product below small: 32 entries of 80 bytes are 2560.
    if (count > kMostOptions || options == nullptr) return Copied::kRefused;
    Buffer made;
    if (!made.allocate(count * sizeof(Entry))) return Copied::kNoMemory;
    for (Entry& entry : std::span(reinterpret_cast<Entry*>(made.data()), count)) {
        if (!copy_option(options++, entry, source)) return Copied::kRefused;
    }
    // Moved in once each option has been copied, so a refusal halfway leaves no options rather
    // than some.
    entries_ = std::move(made);
    return Copied::kYes;
}

int SocketOptions::Entry::apply(int s) const {
    return dxi_setsockopt(s, level, name, has_value ? value : nullptr, length);
}

std::span<const SocketOptions::Entry> SocketOptions::entries() const {
    return {reinterpret_cast<const Entry*>(entries_.data()), entries_.size() / sizeof(Entry)};
}

Copied TlsConfig::assign(const ssl_config& config, Source source) {
    // Copied aside first, so that a failure leaves the earlier configuration whole.
    Buffer name;
    const Copied copied = name.assign(config.server_name, config.server_name_length, source);
    if (copied != Copied::kYes) return copied;
    server_name_ = std::move(name);
    config_ = config;
    // Has to follow the copy of the record, which brings the caller's pointer with it.
    config_.server_name = server_name_.data();
    return Copied::kYes;
}

bool Stream::open(sock::Family family) {
    socket = sock::open_for_caller(family);
    return socket != -1;
}

int Stream::set_non_blocking() const {
    const std::uint32_t on = 1;
    return dxi_setsockopt(socket, sock::kSocketLevel, sock::kNonBlocking, &on, sizeof on);
}

int Stream::connect(const sock::Endpoint& peer, std::uint32_t scope) const {
    std::uint8_t address[sizeof(dxi_sockaddr_in6)];
    const int length = sock::write_sockaddr(peer, address, scope);
    if (dxi_connect(socket, address, length) == 0) return 0;
    const int error = dxi_errno(socket);
    // A failure without a recorded error must not come out as 0, which means connected.
    return error != 0 ? error : sock::kAborted;
}

bool Stream::close() {
    // TLS ends while its socket is still open. Both handles are reset as they are given up, so a
    // second call does nothing and returns true.
    if (tls != 0) dxi_Net_SSL_Shutdown(std::exchange(tls, 0));
    if (socket == -1) return true;
    // A caller's option must not hold the client's task up for as long as it likes.
    set_non_blocking();
    return dxi_socketclose(std::exchange(socket, -1)) == 0;
}

Stream::Outcome Stream::read(void* buffer, std::uint32_t size) const {
    const int count =
        tls != 0 ? dxi_Net_SSL_Read(tls, buffer, size) : dxi_recv(socket, buffer, size, 0);
    if (count > 0) return {Status::kMoved, static_cast<std::uint32_t>(count)};
    if (count == 0) return {Status::kClosed};
    const int error = dxi_errno(socket);
    if (would_block(error)) return {Status::kWouldBlock, 0, error};
    // An error after the peer's closing alert counts as a normal end. The test for TLS is needed
    // here, since `has_ended_in_order` is true for a plain stream, whose errors would then pass as
    // closed.
    return {tls != 0 && has_ended_in_order() ? Status::kClosed : Status::kFailed, 0, error};
}

Stream::Outcome Stream::write(const void* data, std::uint32_t size) const {
    const int count =
        tls != 0 ? dxi_Net_SSL_Write(tls, data, size) : dxi_send(socket, data, size, 0);
    if (count > 0) return {Status::kMoved, static_cast<std::uint32_t>(count)};
    const int error = dxi_errno(socket);
    // Only -1 can mean "try again"; a count of 0 is a failure whatever the error says.
    return {count == -1 && would_block(error) ? Status::kWouldBlock : Status::kFailed, 0, error};
}

std::uint32_t Stream::waiting() const {
    std::uint32_t bytes = 0;
    dxi_getsockopt(socket, sock::kSocketLevel, sock::kBytesToSend, &bytes, sizeof bytes);
    return bytes;
}

std::uint32_t Stream::arrived() const {
    const net_sock* so = net_sock_of(socket);
    return so != nullptr ? so->so_arrived : 0;
}

bool Stream::has_ended_in_order() const { return tls == 0 || dxi_Net_SSL_Got_Close_Notify(tls); }

}  // namespace client
