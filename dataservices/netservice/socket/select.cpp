// Select: one wait for many sockets, on a signal of the call's own.
#include <algorithm>
#include <memory>

#include "core/kernel/dxi/module_access.h"
#include "dataservices/netservice/socket/layer.h"

namespace sock {
namespace {

bool is_readable(net_sock* so) {
    const bool secured =
        so->so_ssl != nullptr || so->so_dtls != nullptr || so->so_sslconn != nullptr;
    if (secured && so->is(kTlsDataPending)) {
        so->so_state &= ~kTlsDataPending;
        return true;
    }
    return so->so_rcv.sb_mb != nullptr || so->is(kCannotReceive) || so->so_qlen != 0;
}

bool is_exceptional(net_sock* so) {
    return so->so_oobmark != 0 || so->is(kAtMark) || so->so_pending != 0;
}

constexpr struct Interest {
    bool (*is_ready)(net_sock* so);
    sockbuf net_sock::*buffer;
} kInterests[] = {
    {is_readable, &net_sock::so_rcv},
    {[](net_sock* so) { return is_writable(so); }, &net_sock::so_snd},
    {is_exceptional, &net_sock::so_rcv},
};
constexpr unsigned kSets = std::size(kInterests);
constexpr unsigned kWritable = 1;

// Under the stack lock.
class Selection {
  public:
    ~Selection() {
        for (auto& set : sockets_)
            std::ranges::for_each(set, [&](Hold& held) { leave(held.get()); });
        net_sig_free(signal_);
    }

    // Sockets that have been closed are left out.
    bool add(unsigned which, const dxi_fdset* set, bool (*may_use)(int s)) {
        if (set == nullptr) return true;
        if (set->count > kSetSize) return false;
        for (unsigned i = 0; i < set->count; ++i) {
            auto* so = static_cast<net_sock*>(set->sockets[i]);
            if (!net_sock_is_open(so)) continue;
            if (!may_use(so->so_descriptor)) return false;
            sockets_[which][i].reset(so);
        }
        return true;
    }

    int scan(dxi_fdset (&ready)[kSets]) {
        int count = 0;
        for_each_open([&](unsigned which, net_sock* so) {
            if (!kInterests[which].is_ready(so)) return;
            ready[which].sockets[ready[which].count++] = so;
            ++count;
        });
        return count;
    }

    // False when the caller is to end.
    bool sleep(std::int32_t timeout) {
        if (!watch_all()) timeout = kPollTicks;
        if (signal_ != nullptr) dxi_set_caller_waker(post, signal_);
        if (!dxi_caller_is_ending()) {
            const net::Unlocked unlocked;
            signal_ != nullptr ? void(net_sig_wait(signal_, timeout)) : net_sleep_ms(kPollMs);
        }
        dxi_set_caller_waker(nullptr, nullptr);
        return !dxi_caller_is_ending();
    }

  private:
    template <typename Visit>
    void for_each_open(Visit visit) {
        for (unsigned which = 0; which < kSets; ++which) {
            for (const Hold& held : sockets_[which]) {
                if (held.get() != nullptr && !held.get()->is(kNoDescriptor))
                    visit(which, held.get());
            }
        }
    }

    // An acknowledgment wakes a socket that holds data; nobody tells of free buffers.
    static bool awaits_buffers(const net_sock* so) {
        return so->so_snd.sb_cc == 0 && (so->so_type != kStream || so->is(kConnected));
    }

    // False when some socket will not tell this call: it tells another one, or awaits buffers.
    bool watch_all() {
        if (signal_ == nullptr) signal_ = net_sig_alloc();
        if (signal_ == nullptr) return false;
        bool all = true;
        for_each_open([&](unsigned which, net_sock* so) {
            if (so->so_wakeup == so->so_sig) so->so_wakeup = signal_;
            all &= so->so_wakeup == signal_ && !(which == kWritable && awaits_buffers(so));
            (so->*kInterests[which].buffer).sb_flags |= kBufferSelected;
        });
        return all;
    }

    void leave(net_sock* so) const {
        if (so == nullptr || so->so_wakeup != signal_) return;
        so->so_wakeup = so->so_sig;
        so->so_rcv.sb_flags &= ~kBufferSelected;
        so->so_snd.sb_flags &= ~kBufferSelected;
    }

    static void post(void* signal) { net_sig_post(static_cast<net_sig*>(signal)); }

    Hold sockets_[kSets][kSetSize];
    net_sig* signal_ = nullptr;
};

}  // namespace

int select_among(bool (*may_use)(int s), dxi_fdset* read, dxi_fdset* write, dxi_fdset* exceptions,
                 int timeout_ms) {
    dxi_fdset* const given[kSets] = {read, write, exceptions};
    const bool limited = timeout_ms != kForever;
    const Deadline deadline =
        limited ? Deadline(net::ticks_of_ms(std::max(timeout_ms, 0))) : Deadline();
    const bool empty =
        std::ranges::all_of(given, [](auto* set) { return !set || set->count == 0; });
    if (empty && !limited) return 0;

    const net::Locked locked;
    Selection selection;
    for (unsigned which = 0; which < kSets; ++which) {
        if (!selection.add(which, given[which], may_use)) return kFailed;
    }
    dxi_fdset ready[kSets] = {};
    int count;
    while ((count = selection.scan(ready)) == 0 && !deadline.passed()) {
        if (!selection.sleep(deadline.left())) return kFailed;
    }
    for (unsigned which = 0; which < kSets; ++which) {
        if (given[which] != nullptr) *given[which] = ready[which];
    }
    return count;
}

}  // namespace sock
