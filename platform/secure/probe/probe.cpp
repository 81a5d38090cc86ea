/*
 * A small application that carries out test operations on request. CElfFile_invoke sets up the
 * heap and hands out an object that runs started_invoke; that object makes services out of a
 * caller's credentials, and each service answers its operations in service_invoke. Services live
 * on the application's heap and are counted in g_services, so tabase_init has to succeed before
 * the first one is made. Objects carry their own reference counts, while results and buffers go
 * back through the argument array.
 */
#include "platform/secure/probe/probe.h"

#include <algorithm>
#include <chrono>
#include <cstring>
#include <new>

#include "platform/secure/tabase/tabase.h"

namespace probe {
namespace {

// A Service takes 12 bytes here (4 for the count, 8 for the object), so 341 of them fit at most,
// and a further one gets kTrixNoMemory.
constexpr std::uint32_t kHeapSize = 4096;

struct Service {
    std::uint32_t references;
    trix_object credentials;
};

int g_services;

std::int32_t service_invoke(void* context, std::uint32_t op, trix_arg* args, trix_counts counts);

// A short buffer fills only the first bytes and the rest stay zero; a longer one is cut. The copy
// also spares the buffer any need to be aligned for T.
template <typename T>
T value_of(const trix_arg& arg) {
    T value{};
    std::memcpy(&value, arg.b.addr, std::min(sizeof value, arg.b.size));
    return value;
}

// Refuses before it writes anything. On success the capacity becomes the length: 4 bytes into a
// buffer of 16 leave a size of 4.
int put(trix_arg& out, const void* data, std::size_t size) {
    if (size > out.b.size) return kTrixInvalid;
    std::memcpy(out.b.addr, data, size);
    out.b.size = size;
    return kTrixOk;
}

// The credentials are only lent for the call, so the service retains them. Memory comes first, so
// that a failure leaves nothing to undo. The single reference goes to the caller.
int make_service(trix_object credentials, trix_arg& out) {
    void* memory = vault_malloc(sizeof(Service));
    if (memory == nullptr) return kTrixNoMemory;
    trix_retain(credentials);
    ++g_services;
    out.o = {service_invoke, new (memory) Service{1, credentials}};
    return kTrixOk;
}

void release(Service& service) {
    if (--service.references != 0) return;
    trix_release(service.credentials);
    --g_services;
    vault_free(&service);
}

int ask(trix_arg* args) {
    const Ask wanted = value_of<Ask>(args[0]);
    const int failed = vault_request_service(wanted.listener, args[1].b.addr, args[1].b.size,
                                             args[2].b.addr, args[2].b.size);
    return failed != 0 ? failed : wanted.result;
}

int compute(std::uint32_t ms) {
    const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(ms);
    while (std::chrono::steady_clock::now() < end) continue;
    return kTrixOk;
}

// The credentials rewrite the size in the local array, so the entry has to be copied back for the
// caller to see it.
int who_asks(const Service& service, trix_arg& out) {
    trix_arg args[] = {trix_in("ccrd", 4), out};
    const int result = trix_invoke(service.credentials, 1, args, trix_counts_pack(1, 1, 0, 0));
    out = args[1];
    return result;
}

// Cut to 32 bits, the milliseconds start again from 0 after about 49.7 days.
int tell_uptime(trix_arg& out) {
    const auto ms = static_cast<std::uint32_t>(vault_get_uptime());
    return put(out, &ms, sizeof ms);
}

// Joins operation and counts in one case label: kEcho with 0x11 gives 0x10011.
constexpr std::uint32_t with(Operation op, trix_counts counts) { return op << 16 | counts; }

std::int32_t service_invoke(void* context, std::uint32_t op, trix_arg* args, trix_counts counts) {
    Service& service = *static_cast<Service*>(context);
    if (op == kTrixRetain) ++service.references;
    // This may free the service, so nothing may read `service` between here and the return.
    if (op == kTrixRelease) release(service);
    if (op == kTrixRetain || op == kTrixRelease || op == kNothing) return kTrixOk;
    if (op == kCount) return g_services;
    if (op == kFail) vault_err_fatal();

    switch (with(Operation(op), counts)) {
        case with(kEcho, 0x11):
            return put(args[1], args[0].b.addr, args[0].b.size);
        case with(kAnswer, 0x01):
            return value_of<std::int32_t>(args[0]);
        case with(kAsk, 0x12):
            return ask(args);
        case with(kCompute, 0x01):
            return compute(value_of<std::uint32_t>(args[0]));
        case with(kLog, 0x01):
            vault_log(8, "%.*s", int(args[0].b.size), static_cast<const char*>(args[0].b.addr));
            return kTrixOk;
        case with(kWhoAsks, 0x10):
            return who_asks(service, args[0]);
        case with(kUptime, 0x10):
            return tell_uptime(args[0]);
        case with(kCopy, 0x1000):
            return make_service(service.credentials, args[0]);
        case with(kIsOwn, 0x100):
            return args[0].o.invoke == service_invoke ? 0 : trix_is_null(args[0].o) ? 1 : 2;
        case with(kOverflow, 0x1010):
            // No data is written: a capacity of 8 comes back as 9. The result must still be 0, or
            // the outputs would not count.
            ++args[0].b.size;
            return make_service(service.credentials, args[1]);
        default:
            return kTrixInvalid;
    }
}

// Operation 0 opens a service, 1 shuts the application down.
std::int32_t started_invoke(void*, std::uint32_t op, trix_arg* args, trix_counts counts) {
    // 0x1101 places a buffer at 0, the credentials at 1 and the new service at 2.
    if (op == 0 && counts == 0x1101) return make_service(args[1].o, args[2]);
    if (op == 1) return tabase_release();
    // This object has no state to count, so retain and release simply succeed.
    return op >= kTrixRetain ? kTrixOk : kTrixInvalid;
}

}  // namespace
}  // namespace probe

extern "C" {

// Without `extern` a const array would be private to this source and its symbol could not be found
// from outside.
extern const char TA_METADATA[] = "n=probe;s=7e57";

std::int32_t CElfFile_invoke(void*, std::uint32_t op, trix_arg* args, trix_counts counts) {
    // 0x1200 means two objects in and one out, hence args[2] below.
    if (op != 0 || counts != 0x1200) return kTrixInvalid;
    tabase_start_record record{};
    record.version = kTabaseStartVersion;
    record.heap_size = probe::kHeapSize;
    if (tabase_init(&record) != 0) return kTrixError;
    args[2].o = {probe::started_invoke, nullptr};
    return kTrixOk;
}

}  // extern "C"
