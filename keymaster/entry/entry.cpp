/*
 * Starts the application on the loader's call and takes it down again. CElfFile_invoke runs
 * start() and, if that succeeds, gives out an object whose invocations reach
 * km_app_started_invoke; from there a caller opens the service or the application object, or shuts
 * down. GlobalPlatform requests come in through a second object, which start() puts into the start
 * record for tabase. g_started tells whether there is something to shut down, and g_start_object
 * holds the loader's object between start and shutdown.
 */
#include "keymaster/entry/entry.h"

#include "keymaster/entry/configuration.h"
#include "keymaster/entry/invocation.h"
#include "keymaster/entry/object_list.h"
#include "keymaster/entry/service.h"
#include "keymaster/handles/handles.h"
#include "keymaster/handles/key_ids.h"

using namespace km;

using Hook = void (*)();

#pragma GCC visibility push(hidden)
// The linker defines such bounds for a section whose name is a C identifier, so these names must
// follow the section names in KM_CONSTRUCTOR and KM_DESTRUCTOR. Hidden, they bind to the tables of
// this image, even if another copy of the application is in the process.
extern "C" const Hook __start_km_constructors[], __stop_km_constructors[];
extern "C" const Hook __start_km_destructors[], __stop_km_destructors[];
#pragma GCC visibility pop

namespace {

// The linker makes a table only when something stands in it.
KM_CONSTRUCTOR Hook g_no_constructor = nullptr;
KM_DESTRUCTOR Hook g_no_destructor = nullptr;

constexpr std::uint32_t kStart = 0;
constexpr std::uint32_t kMemorySpaceUid = 6;
constexpr std::uint32_t kApplicationUid = 0;

enum StartedOperation : std::uint32_t { kOpen = 0, kShutDown = 1 };
enum ApplicationOperation : std::uint32_t { kGpRequest, kOpenService, kGpOpenSession, kLookUp };
enum GpEntryOperation : std::uint32_t { kGpOpen, kGpQuery, kGpNothing, kGpRegister, kGpLookUp };
constexpr std::size_t kGpIdBytes = 8;

constinit bool g_started = false;
constinit trix_object g_start_object{};

// ---- GlobalPlatform sessions, for which this application has no command

std::int32_t km_gp_entry_invoke(void*, std::uint32_t op, trix_arg* args, trix_counts counts) {
    const Invocation call(op, args, counts);
    // The counts word has four bits for each kind of argument, lowest first: input buffers, output
    // buffers, input objects, output objects. 0x1156 is thus six inputs in args[0] to args[5],
    // five outputs from args[6] on, then one object each way.
    if (call.is(kGpOpen, 0x1156) && args[0].b.size == kGpIdBytes && args[6].b.size == kGpIdBytes) {
        return kGpErrorGeneric;
    }
    if (call.is(kGpQuery, 0x0010) && call.is_word(0)) {
        call.set_word(0, 0);
        return kTrixOk;
    }
    if (call.op == kGpNothing) return kTrixOk;
    if (call.is(kGpRegister, 0x0101) && call.is_word(0))
        return register_object(call.word(0), args[1].o);
    if (call.is(kGpLookUp, 0x1001) && call.is_word(0)) return find_object(call.word(0), &args[1].o);
    return call.otherwise();
}

std::int32_t km_app_object_invoke(void* context, std::uint32_t op, trix_arg* args,
                                  trix_counts counts) {
    const Invocation call(op, args, counts);
    std::uint32_t word[9];
    if (call.is(kGpRequest, 0x0001) && args[0].b.size == sizeof word) {
        std::memcpy(word, args[0].b.addr, sizeof word);
        // A record whose ninth word is zero is answered here and does not reach the library.
        if (word[8] == 0) return kTrixOk;
        return GPAppLib_handleRequest(context, word[0], word[1], word[2], word[3], word[4], word[5],
                                      word[6], word[7], word[8]);
    }
    if (call.is(kOpenService, 0x1100)) return make_service(args[0].o, &args[1].o);
    if (call.is(kGpOpenSession, 0x1255) && args[0].b.size == kGpIdBytes &&
        args[5].b.size == kGpIdBytes) {
        return CApp_openSession(context, args);
    }
    if (call.is(kLookUp, 0x1001) && call.is_word(0)) return find_object(call.word(0), &args[1].o);
    return call.otherwise();
}

// ---- Start and shutdown

void release_objects() {
    release_object_list();
    trix_object_assign(g_start_object, {});
}

void shut_down() {
    KM_LOG("kmapp shutdown done");
    g_started = false;
    km_rpmb_cache_free();
    km_handle_tables_free();
    return_shared_buffer();
    forget_properties();
    KM_LOG("Keymaster App shutdown");

    GPAppLib_appShutdown();
    // Starts one past the last hook and steps back before it reads, so hooks A, B run as B, A. The
    // null entry that keeps the table in being is skipped.
    for (const Hook* hook = __stop_km_destructors; hook != __start_km_destructors;) {
        if (*--hook != nullptr) (*hook)();
    }
    release_objects();
    tabase_release();
}

std::int32_t km_app_started_invoke(void*, std::uint32_t op, trix_arg* args, trix_counts counts) {
    const Invocation call(op, args, counts);
    if (call.op == kShutDown) {
        // shut_down() clears the flag, so a second shutdown succeeds and frees nothing twice.
        if (g_started) shut_down();
        return kTrixOk;
    }
    if (!call.is(kOpen, 0x1101) || !call.is_word(0)) return call.otherwise();
    if (call.word(0) != kApplicationUid)
        return km_service_open(call.word(0), args[1].o, &args[2].o);
    args[2].o = {km_app_object_invoke, nullptr};
    return kTrixOk;
}

bool start(trix_object start_object, trix_object memory_space) {
    tabase_start_record record = describe_application();
    trix_object_assign(g_start_object, start_object);
    record.start_object = start_object;
    record.gp_entry = {km_gp_entry_invoke, nullptr};
    // Stands before the first early return, because a failed start ends in release_objects(),
    // which walks this list.
    reset_object_list();

    if (const int error = tabase_init(&record)) {
        KM_LOG("Failure in tabase_init():  %u", error);
        return false;
    }
    if (const int error = register_object(kMemorySpaceUid, memory_space)) {
        KM_LOG("Failed to register CTAMemorySpace_UID:  %u", error);
        return false;
    }
    if (const int error = GPAppLib_init()) {
        KM_LOG("Failure in GPAppLib_init():  %u", error);
        return false;
    }
    for (const Hook* hook = __start_km_constructors; hook != __stop_km_constructors; ++hook) {
        if (*hook != nullptr) (*hook)();
    }
    if (const int error = GPAppLib_appInit()) {
        KM_LOG("Failure in GPAppLib_appInit():  %u", error);
        return false;
    }
    KM_LOG("kmapp init done");
    KM_LOG("KEYMASTER Init ");
    g_started = true;
    return true;
}

}  // namespace

std::int32_t CElfFile_invoke(void*, std::uint32_t op, trix_arg* args, trix_counts counts) {
    const Invocation call(op, args, counts);
    if (!call.is(kStart, 0x1200)) return call.otherwise();
    // A failed start may already hold the start object and the memory space, so both references
    // are given up before the error is returned.
    if (!start(args[0].o, args[1].o)) {
        release_objects();
        return kTrixError;
    }
    args[2].o = {km_app_started_invoke, nullptr};
    return kTrixOk;
}
