// What the files of the socket layer share.
#pragma once

#include <new>

#include "dataservices/netservice/socket/socket.h"

namespace sock {

inline constexpr int kFailed = -1;

// One call on a socket: holds the stack lock and the record, and notes the result.
class Call {
  public:
    explicit Call(net_sock* so);

    // False from the start, or after a wait, when the socket has been closed.
    bool open() const { return hold_.get() != nullptr && !hold_.get()->is(kNoDescriptor); }
    // A wait could not give the lock up if the caller held it before.
    bool may_wait() const { return !nested_; }
    int finish(int error, int result = 0) const;

  private:
    const bool nested_;
    const net::Locked locked_;
    Hold hold_;
};

template <typename Record>
Record* make_record() {
    void* memory = net_calloc(sizeof(Record));
    return memory != nullptr ? new (memory) Record() : nullptr;
}

// ---- state.cpp

bool is_listed(const net_sock* so);
net_sock* make_socket(const protosw* protocol, Family domain);  // listed, not yet attached
const protosw* find_protocol(int type, int protocol);
int take_pending(net_sock* so);
void sorflush(net_sock* so);
bool leave_queue(net_sock* so, bool completed);  // false when it is not in that one

// ---- calls.cpp

int translate(int error);
int soclose(net_sock* so, bool may_linger);
// Notes the interface of a link-local destination for what is sent next. 0 or a socket error.
int note_scope(net_sock* so, const void* address, int length);

// ---- options.cpp, multicast.cpp

int set_scope(net_sock* so, std::uint32_t index);
bool is_multicast_option(int name);
int set_multicast_option(net_sock* so, int name, ByteReader value);
std::optional<std::uint32_t> get_multicast_option(const net_sock* so, int name);
void free_multicast_options(net_sock* so);

// ---- descriptors.cpp, select.cpp

inline constexpr unsigned kDescriptors = 24;
const net_sock_ops* operations_of(int domain);
int close_descriptor(int s, bool may_linger);
// -1 when one of the sets holds a socket that `may_use` refuses.
int select_among(bool (*may_use)(int s), dxi_fdset* read, dxi_fdset* write, dxi_fdset* exceptions,
                 int timeout_ms);

}  // namespace sock
