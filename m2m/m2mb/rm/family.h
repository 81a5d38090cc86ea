// A family of the module API as a table: one function and one row for each operation. The model is
// m2m/m2mb/power/family/family.cpp.
//
//     using Lamps = rm::Handles<M2MB_FAMILY_LAMP, M2MB_LAMP_T*, m2mb_lamp_deinit>;
//
//     int write(rm::Call& call, const M2MB_LAMP_WRITE_T& request) {
//         return m2mb_lamp_write(Lamps::find(call, request.handle), request.data, request.length);
//     }
//
//     constexpr rm::Operation kOperations[] = {
//         rm::operation<write>(M2MB_LAMP_WRITE,
//                              rm::reads(&M2MB_LAMP_WRITE_T::data, &M2MB_LAMP_WRITE_T::length)),
//     };
//     constexpr rm::Family m2mb_lamp_dispatcher_req_priv = {M2MB_FAMILY_LAMP, kOperations};
//
//     void m2mb_lamp_register() { rm::serve<m2mb_lamp_dispatcher_req_priv>(); }
//
// The type of the function's request is the record's size. What the function returns (a number or
// an address, or nothing) is the result in the response. It runs after the row's addresses were
// checked, on a copy of the request; what it changes there goes back to the module. Subfunctions
// without a row answer M2MB_REQIND_NOT_SERVED.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <type_traits>

#include "m2m/m2mb/result/result.h"
#include "m2m/m2mb/rm/fields.h"
#include "m2m/m2mb/rm/rm.h"

namespace rm {

// A request while its function runs.
struct Call {
    M2MB_RM_CLIENT_T* client;  // the user data for a service whose events go to the module
    M2MB_RESPONSE_T& response;
    std::int32_t outcome = M2MB_RESULT_SUCCESS;  // of the request, beside the operation's result
    bool is_refused = false;

    // `return call.refuse();` gives the outcome, and no result.
    int refuse(std::int32_t why = M2MB_REQIND_ERROR_INVALID_PARAMETER) {
        outcome = why;
        is_refused = true;
        return 0;
    }

    // For addresses that a row cannot name. Null is nobody's. Also right on the worker.
    bool may_read(const void* address, std::uint32_t size) const;
    bool may_write(const void* address, std::uint32_t size) const;
};

// ---- Rows

enum class Result : std::uint8_t {
    kWord,     // at byte 4 of the response
    kByte,     // likewise
    kByteAt2,  // `M2MB_RESPONSE_T::early_byte`
    kAsFamily,
};

struct Operation {
    static constexpr std::size_t kMostAddresses = 8;

    std::uint16_t subfunction;
    std::uint16_t request_size;
    std::uint32_t (*run)(Call& call, void* request) = nullptr;
    bool has_result = false;
    Result result = Result::kAsFamily;
    std::uint16_t response_size = 0;  // 0: the family's
    std::uint8_t address_count = 0;
    M2MB_RM_POINTER_T addresses[kMostAddresses] = {};

    // Where the row differs from its request's type, or from its family.
    constexpr Operation sized(std::uint16_t bytes) const {
        return with(&Operation::request_size, bytes);
    }
    constexpr Operation answering(Result how) const { return with(&Operation::result, how); }
    constexpr Operation responding(std::uint16_t bytes) const {
        return with(&Operation::response_size, bytes);
    }

  private:
    template <typename T>
    constexpr Operation with(T Operation::*field, T value) const {
        Operation changed = *this;
        changed.*field = value;
        return changed;
    }
};

template <typename Value, typename Request>
std::remove_const_t<Request> request_of(Value (*function)(Call&, Request&));

// The addresses are those of fields.h: `rm::text`, `rm::reads`, `rm::writes`, `rm::function`.
template <auto kFunction, typename... Records>
consteval Operation operation(std::uint16_t subfunction, Address<Records>... addresses) {
    using Request = decltype(request_of(kFunction));
    static_assert((std::is_same_v<Records, Request> && ...), "a field of another request");
    static_assert(sizeof(Request) <= M2MB_RM_LARGEST_RECORD);
    constexpr bool kHasResult =
        !std::is_void_v<std::invoke_result_t<decltype(kFunction), Call&, Request&>>;
    const auto run = [](Call& call, void* request) -> std::uint32_t {
        if constexpr (kHasResult) {
            return to_word(kFunction(call, *static_cast<Request*>(request)));
        } else {
            kFunction(call, *static_cast<Request*>(request));
            return 0;
        }
    };
    return {.subfunction = subfunction,
            .request_size = sizeof(Request),
            .run = run,
            .has_result = kHasResult,
            .address_count = sizeof...(addresses),
            .addresses = {{subfunction, addresses.offset, addresses.use, addresses.length}...}};
}

// A subfunction that module libraries know, with a record of that size, and the firmware does not.
consteval Operation unserved(std::uint16_t subfunction, std::uint16_t request_size) {
    return {subfunction, request_size};
}

// ---- The family

enum class Runs : std::uint8_t {
    kAtOnce,    // in the thread of each caller
    kOneByOne,  // likewise, but in turns; not for operations that wait
    // On the worker. That is no thread of the module, so `kron_module_may_write` and its kin allow
    // everything: ask the `Call`. A module that is stopped keeps its memory and its handles until
    // the operation is over.
    kOnWorker,
};

struct Family {
    M2MB_FAMILY id;
    std::span<const Operation> operations;
    Result result = Result::kWord;
    std::uint16_t response_size = sizeof(M2MB_RESPONSE_T);
    Runs runs = Runs::kAtOnce;
    void (*without_response)() = nullptr;  // for a log line, before such a request is refused
    // Of a module that is far behind: see "Events" in rm.h.
    bool can_miss_events = false;
    std::uint32_t counted_events = 0;

    M2MB_RM_SIZES_T sizes(std::uint32_t subfunction) const;
    std::int32_t dispatch(std::uint32_t subfunction, void* request, void* response,
                          M2MB_RM_CLIENT_T* client) const;
};

template <const Family& kFamily>
consteval auto addresses_of() {
    constexpr std::size_t kCount = [] {
        std::size_t count = 0;
        for (const Operation& row : kFamily.operations) count += row.address_count;
        return count;
    }();
    std::array<M2MB_RM_POINTER_T, kCount> all{};
    std::size_t next = 0;
    for (const Operation& row : kFamily.operations) {
        for (std::size_t i = 0; i < row.address_count; ++i) all[next++] = row.addresses[i];
    }
    return all;
}

consteval bool has_one_row_each(std::span<const Operation> operations) {
    for (std::size_t i = 0; i < operations.size(); ++i) {
        for (std::size_t k = 0; k < i; ++k) {
            if (operations[i].subfunction == operations[k].subfunction) return false;
        }
    }
    return true;
}

// Once, at start.
template <const Family& kFamily>
void serve() {
    static_assert(has_one_row_each(kFamily.operations));
    static constexpr auto kAddresses = addresses_of<kFamily>();
    static constexpr M2MB_RM_FAMILY_T kRow = {
        .sizes = [](std::uint32_t subfunction) { return kFamily.sizes(subfunction); },
        .pointers = kAddresses,
        .dispatch = [](auto... arguments) { return kFamily.dispatch(arguments...); },
        .one_by_one = kFamily.runs == Runs::kOneByOne,
        .on_worker = kFamily.runs == Runs::kOnWorker,
        .can_miss_events = kFamily.can_miss_events,
        .counted_events = kFamily.counted_events,
    };
    m2mb_rm_register_family(kFamily.id, kRow);
}

// ---- Handles

// The objects of one kind that modules hold, each under a handle that its module has chosen.
// `Object` is an address or a descriptor, never 0. A family may have several kinds; a handle of
// another kind is an unknown one.
//
// `kRelease(object)` ends what a module has left when it stops, the newest object first. It must
// not fail.
template <M2MB_FAMILY kFamily, typename Object, auto kRelease, Places kPlaces = Places{}>
class Handles {
  public:
    // For objects that cost much: to ask before one is made.
    static bool has_room(const Call& call) { return rm::has_room(call.client, kind); }

    // False: the module uses that handle already or has too many, or there is no memory. The object
    // is released.
    [[nodiscard]] static bool adopt(const Call& call, std::uint32_t handle, Object object) {
        if (adopt_handle(call.client, kind, handle, to_word(object))) return true;
        kRelease(object);
        return false;
    }

    // Null or 0 for an unknown handle, which the service then refuses.
    static Object find(const Call& call, std::uint32_t handle) {
        return from_word<Object>(find_handle(call.client, kind, handle));
    }

    // Answers what `end(object)` answers; the handle is gone when that is `success`. Meanwhile no
    // other task of the module finds the object.
    template <typename End, typename Value>
    static auto close(const Call& call, std::uint32_t handle, End end, Value success) {
        const std::uint32_t object = begin_closing(call.client, kind, handle);
        const auto result = end(from_word<Object>(object));
        if (object != 0) end_closing(call.client, kind, handle, result == success);
        return result;
    }

    // For objects that go whatever their service answers: the object is the caller's now.
    static Object take(const Call& call, std::uint32_t handle) {
        const std::uint32_t object = begin_closing(call.client, kind, handle);
        if (object != 0) end_closing(call.client, kind, handle, true);
        return from_word<Object>(object);
    }

    // The callback for a service that got `call.client` as user data: see `m2mb_rm_event`.
    template <typename Event, typename Size, typename Data>
    static void forward(Object object, Event event, Size size, Data* data, void* client) {
        m2mb_rm_event(kFamily, to_word(object), event, size, data, client);
    }

  private:
    static void release(std::uint32_t object) { kRelease(from_word<Object>(object)); }
    static constexpr HandleKind kind = {kFamily, release, kPlaces};
};

}  // namespace rm
