// What the objects that are written in code have in common. Such an object is a table of resources
// and a few functions:
//
//     constexpr Resource kResources[] = {{0, "Latitude", kFloat, 1, 1, kRead}};
//     int read(Call& call) { return call.serve(45.5); }
//     constexpr Object kObject{.id = 6, .name = "Location", .resources = kResources, ...};
//
// Its `_Define` calls `define`, its `_Start` makes the first instances with `make_instance`, and
// its `_Handler` is `handle`. All of that runs in the agent's task, once its client has started.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>
#include <type_traits>

#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/client/client.h"
#include "m2m/m2mb/os/owned.h"

namespace lwm2m::objects {

inline constexpr std::size_t kWriteLimit = 254;  // bytes of a write, unless the object has its own
inline constexpr std::size_t kTextSize = 255;    // what a getter is given

// The operator of the calling agent is one of these.
template <Customization... kOperators>
bool is_for() {
    return ((brant_lwm2m_appconfig_get_operator_profile() == kOperators) || ...);
}
inline bool always() { return true; }

// Whether the instance's file has the value. Loading the file writes it again, at each start.
enum Storage : bool {
    kNotStored = false,  // the write is an action, or changes a setting that the module keeps
                         // itself and that the host may have changed since
    kInFile = true,
};

struct Resource {
    int id;
    const char* name;
    ResourceType type;
    int minimum, maximum;  // instances
    Operations operations;
    bool (*is_offered)() = always;
    Storage storage = kInFile;
    Handler handler = nullptr;  // null: the object's
};

struct Instance {
    TarnStaticClient* client;
    int object, instance;
    void* own_data;  // null for an object without any

    template <typename Data>
    Data& data() const {
        return *static_cast<Data*>(own_data);
    }
};

// A read, write or execute.
struct Call : Instance {
    int resource, resource_instance;
    std::string_view value;  // of a write; it has no terminator
    BrantApplicationContext::Temporary& scratch;
    const void* answer = nullptr;
    std::size_t answer_length = 0;

    // ---- The value of a write

    std::optional<std::int64_t> number() const;  // of 1, 2, 4 or 8 bytes
    std::optional<std::int32_t> word() const;    // its low 32 bits
    const char* text();                          // a copy with a terminator, in `scratch`

    // ---- The value of a read is copied into `scratch`. All answer the handler's result.

    int serve(bool flag);
    int serve(std::int32_t number);
    int serve(std::int64_t number);
    int serve(double number);
    int serve(ObjectLink link);
    int serve(const char* text);
    int serve_bytes(const void* data, std::size_t length);
    // What one of the services' getters gives; `kInternalError` when it fails.
    template <typename Number>
    int serve_from(int (*get)(Number* out)) {
        Number got{};
        return get(&got) == 0 ? serve(static_cast<std::int32_t>(got)) : kInternalError;
    }
    // For a getter that has been given `scratch.text`, and has answered `result`.
    int serve_text(int result) { return result == 0 ? serve(scratch.text) : kInternalError; }
    int serve_text_or_empty(int result) { return serve(result == 0 ? scratch.text : ""); }
};

constexpr int changed_if(bool is_done) { return is_done ? kChanged : kInternalError; }
inline int not_allowed(Call&) { return kNotAllowed; }
inline int fails(Call&) { return kInternalError; }

// Who has asked for an instance.
enum class Origin {
    kStart,     // the object's `_Start`
    kInitList,  // a file, or a bootstrap
    kServer,
};

// An instance's data is freed without a destructor.
template <typename Data>
void* make_data() {
    static_assert(std::is_trivially_destructible_v<Data>);
    return m2mb::make<Data>().release();
}

struct Object {
    int id;
    const char* name;
    int minimum, maximum;  // instances
    std::span<const Resource> resources;
    Handler handler;
    const char* trace_source;
    const char* delete_trace;  // a format for the instance's id
    bool is_permanent = false;
    bool is_made_by_servers = true;

    void* (*new_data)() = nullptr;
    // With the data, and under the common mutex: before the core has the instance, and at its end.
    void (*set_up)(const Instance& instance, Origin origin) = nullptr;
    void (*tear_down)(const Instance& instance) = nullptr;
    void (*finish)(const Instance& instance) = nullptr;  // the last step of `make_instance`

    // Each answers a `Result`. A write that answers `kChanged` is told to the observers. What a
    // read answers `kNotFound` for is left out of its instance.
    int (*read)(Call& call);
    int (*write)(Call& call) = not_allowed;
    int (*execute)(Call& call) = not_allowed;
    std::size_t value_limit = kWriteLimit;  // a longer write fails before `write` is asked
    int without_instance = kInternalError;  // what a read answers then
    int write_without_instance = kInternalError;
};

// With all its resources. Nothing happens beyond the object's maximum, or for `kNoId`.
void make_instance(TarnStaticClient* client, const Object& object, int instance,
                   Origin origin = Origin::kStart);

// Once for a client; a second call changes nothing.
void define(TarnStaticClient* client, const Object& object, InitFn init);
template <const Object& kObject>
void define(TarnStaticClient* client) {
    define(client, kObject, [](TarnStaticClient* owner, int, int instance) {
        make_instance(owner, kObject, instance, Origin::kInitList);
    });
}

// The arguments of a `Handler`.
struct Request {
    TarnStaticClient* client;
    HandlerOperation operation;
    int object, instance, resource, resource_instance;
    const void** value;
    std::size_t* length;
    bool* changed;
};
int handle(const Object& object, const Request& request);

// For callbacks in other tasks, which hold the common mutex while they use it: the instance of an
// object that has one at most. None when it, or the client, has gone.
std::optional<Instance> only_instance(TarnStaticClient* client, int object);

// ---- Restarts that a server asks for

inline constexpr std::uint32_t kRebootDelayMs = 4000;  // for the answer to get out

enum class RebootReason : std::uint8_t { kUpdate = 0, kRequest = InfoNotice::kReboot };

// `last_step`, unless null, is called just before. False: there is no timer to be had.
[[nodiscard]] bool schedule_reboot(TarnStaticClient* client,
                                   void (*last_step)(TarnStaticClient* client) = nullptr);
// To the host, by way of the module maker's agent. False: the caller has no state machine, or the
// notice could not be posted.
bool announce_reboot(RebootReason reason);

}  // namespace lwm2m::objects

// A `lwm2m::Handler` as a function's type: `lwm2m::ObjectHandler Brant_DeviceObject_Handler;`
namespace lwm2m {
using ObjectHandler = std::remove_pointer_t<Handler>;
}

// Defines such a function for an `Object`.
#define LWM2M_OBJECT_HANDLER(name, definition)                                                    \
    int name(TarnStaticClient* client, lwm2m::HandlerOperation operation, int object,             \
             int instance, int resource, int resource_instance, const void** value,               \
             std::size_t* length, bool* changed) {                                                \
        return lwm2m::objects::handle(definition, {client, operation, object, instance, resource, \
                                                   resource_instance, value, length, changed});   \
    }
