#include <mbedtls/ctr_drbg.h>
#include <mbedtls/entropy.h>

#include <algorithm>
#include <map>

#include "platform/secure/protocol/protocol.h"
#include "platform/secure/trusted/trusted.h"
#include "platform/secure/world/applications.h"
#include "platform/secure/world/sessions.h"
#include "platform/secure/world/world.h"

namespace world {
namespace {

using secure::Answer;
using secure::Bytes;
using secure::Request;
using secure::Results;

constexpr std::uint32_t kVersion = 0x01401000;

// Applications that the firmware has loaded or found by name, until it unloads them.
std::map<std::uint32_t, Application::Ptr> g_held;

struct {
    Bytes metadata;
    std::string digest;
} g_module;  // the bare module that is being verified

Answer done(const Results& results) { return {secure::kDone, results}; }
Answer outcome(bool success) { return done({success ? secure::kSuccess : secure::kRefused}); }

// A request's input does not outlive a wait.
Bytes copy_of(const Request& request) { return {request.input.begin(), request.input.end()}; }

// ---- The world itself

Answer feature_version(const Request& request) {
    return done({request.args[0] == secure::kVersionFeature ? kVersion : 0});
}

// The library has a generator too, but random numbers are needed before it is loaded.
Answer random_bytes(const Request& request) {
    static mbedtls_entropy_context entropy;
    static mbedtls_ctr_drbg_context generator;
    static const bool seeded = [] {
        mbedtls_entropy_init(&entropy);
        mbedtls_ctr_drbg_init(&generator);
        return mbedtls_ctr_drbg_seed(&generator, mbedtls_entropy_func, &entropy, nullptr, 0) == 0;
    }();
    if (request.args[1] > MBEDTLS_CTR_DRBG_MAX_REQUEST) return {secure::kBadArgument};
    Bytes bytes(request.args[1]);
    if (!seeded || mbedtls_ctr_drbg_random(&generator, bytes.data(), bytes.size()) != 0) {
        return {secure::kFailed};
    }
    state().outputs.push_back({request.args[0], std::move(bytes)});
    return outcome(true);
}

// Applications live in this process, so the region that is set aside for them stays unused.
Answer note_region(const Request&) { return outcome(true); }

Answer register_log(const Request& request) {
    return outcome(log_register(request.args[0], request.args[1]));
}

// ---- Applications

Results hold(const Application::Ptr& application) {
    if (application == nullptr) return {secure::kRefused};
    g_held[application->id()] = application;
    return {secure::kSuccess, secure::kApplicationId, application->id()};
}

Answer load_application(const Request& request) {
    return done(session_start([image = copy_of(request)] {
        Application::Ptr application;
        Application::load(image, &application);
        return hold(application);
    }));
}

Answer find_application(const Request& request) {
    const std::string name(request.input.begin(), std::ranges::find(request.input, 0));
    return done(hold(Application::named(name)));
}

Answer unload_application(const Request& request) {
    return done(session_start([id = request.args[0]] {
        const bool was_held = !g_held.extract(id).empty();
        return outcome(was_held).results;
    }));
}

Answer load_library(const Request& request) { return outcome(library_load(request.input)); }
Answer unload_library(const Request&) { return outcome(library_unload()); }

Answer invoke_object(const Request& request) {
    return done(session_start([address = request.args[0], buffer = copy_of(request)]() mutable {
        return invoke(address, std::move(buffer));
    }));
}

// ---- Listeners

Answer register_listener(const Request& request) {
    return outcome(listener_register(request.args[0], request.args[1], request.args[2]));
}

Answer deregister_listener(const Request& request) {
    return outcome(listener_deregister(request.args[0]));
}

Answer take_answer(const Request& request) {
    return done(listener_answered(request.args[0], request.args[1] == 0, request.input));
}

Answer continue_session(const Request& request) { return done(session_continue(request.args[0])); }

// ---- Bare modules

Answer module_metadata(const Request& request) {
    g_module = {copy_of(request), ""};
    return outcome(!request.input.empty());
}

Answer module_range(const Request& request) {
    const Bytes& metadata = g_module.metadata;
    const bool belongs = !metadata.empty() && request.input.size() >= metadata.size() &&
                         std::ranges::equal(request.input.first(metadata.size()), metadata);
    g_module.digest = belongs ? secure::digest_of(request.input) : "";
    return outcome(belongs);
}

Answer module_verify(const Request&) {
    return outcome(!g_module.digest.empty() && is_trusted(g_module.digest));
}

Answer module_done(const Request&) {
    g_module = {};
    return outcome(true);
}

constexpr struct Row {
    std::uint32_t id;
    Answer (*serve)(const Request& request);
} kCalls[] = {
    {secure::kInvoke, invoke_object},
    {secure::kRandomBytes, random_bytes},
    {secure::kFeatureVersion, feature_version},
    {secure::kLoadApplication, load_application},
    {secure::kUnloadApplication, unload_application},
    {secure::kFindApplication, find_application},
    {secure::kApplicationRegion, note_region},
    {secure::kRegisterLog, register_log},
    {secure::kLoadLibrary, load_library},
    {secure::kUnloadLibrary, unload_library},
    {secure::kRegisterListener, register_listener},
    {secure::kRegisterListenerOld, register_listener},
    {secure::kDeregisterListener, deregister_listener},
    {secure::kListenerAnswer, take_answer},
    {secure::kListenerAnswerListed, take_answer},
    {secure::kContinue, continue_session},
    {secure::kContinueOld, continue_session},
    {secure::kModuleMetadata, module_metadata},
    {secure::kModuleRange, module_range},
    {secure::kModuleVerify, module_verify},
    {secure::kModuleDone, module_done},
};

}  // namespace

State& state() {
    static State the;
    return the;
}

bool is_trusted(const std::string& digest) {
    return secure::TrustedList(state().store).has(digest);
}

Answer serve(const Request& request) {
    state().counter = request.counter;
    const Row* row = std::ranges::find(kCalls, request.id, &Row::id);
    Answer answer = row != std::end(kCalls) ? row->serve(request) : Answer{secure::kFailed};
    log_flush();
    answer.outputs = std::exchange(state().outputs, {});
    return answer;
}

}  // namespace world
