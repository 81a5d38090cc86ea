// The HTTP requests of customer modules.
#include "dataservices/netservice/ssl/requests/requests.h"
#include "core/kernel/dxi/block.h"
#include "core/kernel/module/module.h"
#include "dataservices/netservice/httpc/inner.h"
#include "dataservices/netservice/regions/regions.h"

namespace httpc {
namespace {

using Words = std::uint32_t[5];

constexpr std::uint32_t kLongestText = UINT16_MAX;  // no buffer of a session holds more

// The module number is read before the session is freed, because it stands in the session's own
// record and the region is deleted by handle and module together. A handle without a session still
// gives kOk.
int free_session(httpc_sess handle) {
    const Session* session = find_session(handle);
    if (session == nullptr) return kOk;  // by a stop
    const std::uint32_t module = session->module;
    httpc_free_sess(handle);
    net_utils_del_shm_region(handle, net::kRegionHttp, module);
    return kOk;
}

// Ties each handle to the module that made it. new_session adopts into it, the row of free_session
// closes through it, and stop gives up handles by hand.
constexpr dxi::Owned kModuleSessions{[](std::uint32_t handle) { free_session(handle); }};

// ---- A response on its way to the module

void release_copy(const Words& words) {
    // The word is zero when the pool had no room even for a bare record, so there is nothing to
    // give back.
    if (words[kResponseWord] == 0) return;
    kron_module_release(words[kModuleWord], reinterpret_cast<void*>(words[kResponseWord]));
}

// Null once its owner has disconnected or freed the session: nobody wants the rest any more.
Session* session_of(const Words& words) {
    // The search goes by serial and not by handle: the same handle may be connected again while
    // calls of its earlier connection still wait, and those must not count for the new one.
    auto& sessions = the_client().sessions;
    const auto found = std::ranges::find(sessions, words[kSerialWord], &Session::serial);
    return found != sessions.end() ? &*found : nullptr;
}

// Once the flag is set, deliver_to_module copies no more pieces and turns a complete end into
// kNoMemory, so a module cannot take a response with a gap for a whole one.
void note_loss(const Words& words) {
    if (Session* session = session_of(words)) session->has_lost_a_piece = true;
}

bool is_wanted(const Words& words) { return session_of(words) != nullptr; }

// ---- Requests that a row cannot serve alone

httpc_sess new_session(std::uint32_t timeout_ms, ssl_obj_hndl object, std::uint32_t function,
                       void* argument, std::uint16_t body_size, std::uint16_t header_size,
                       std::uint32_t dispatcher) {
    if (function == 0 || (object != 0 && !ssl::kModuleObjects.is_own(object))) return 0;
    // httpc keeps the result as an ordinary callback, but deliver_to_module calls it with two more
    // arguments, the module and the serial. The three functions given here find their session or
    // pool by those words.
    const std::uint32_t callable =
        kron_module_callable({function, dispatcher, release_copy, note_loss, is_wanted});
    if (callable == 0 || !kModuleSessions.has_room()) return static_cast<httpc_sess>(kFailed);
    const httpc_sess handle =
        httpc_new_sess(timeout_ms, object, reinterpret_cast<httpc_callback>(callable), argument,
                       body_size, header_size, dxi_calling_module());
    // adopt can still refuse after has_room has agreed. A session without an owner would never be
    // ended by its module, so it is freed at once.
    if (handle == 0 || kModuleSessions.adopt(handle)) return handle;
    httpc_free_sess(handle);
    return 0;
}

// Others may need the client at any moment: only what the module has comes to its end.
int stop() {
    // The handles are copied first, since free_session changes the sessions that this would
    // otherwise be walking through.
    std::array<httpc_sess, kSessions> handles;
    std::ranges::transform(the_client().sessions, handles.begin(), &Session::handle);
    for (const httpc_sess handle : handles) {
        // give_up fails for a handle that the calling module does not own, which leaves the
        // sessions of the firmware and of other modules alone.
        if (kModuleSessions.give_up(handle)) free_session(handle);
    }
    return kOk;
}

int configure(httpc_sess handle, const httpc_config* config) {
    return httpc_configure(handle, *config, client::Source::kModule);
}

int configure_ssl(httpc_sess handle, const ssl_config* config) {
    return httpc_configure_ssl(handle, *config, client::Source::kModule);
}

// ---- The block

std::int32_t answer(dxi::Refusal why) {
    // These refusals come from the rows, before the function of a row runs. A pointer outside the
    // module's memory, for example, falls through to kFailed.
    if (why == dxi::Refusal::kHandle) return kStaleHandle;
    return why == dxi::Refusal::kTooLong ? kBadArgument : kFailed;
}

using namespace dxi::arguments;
constexpr dxi::Argument kSession = own(kModuleSessions);
// One less than the array, which leaves a place for the closing zero.
constexpr dxi::Argument kHost = text(sizeof(Session::host) - 1);
constexpr dxi::Argument kText = text(kLongestText);

// The argument rules stand in the order of each function's parameters. reads(2) takes the length
// of the body from argument 2, counted from zero, so the two must move together.
constexpr dxi::Row kRows[] = {
    dxi::row<httpc_start>(kDxiHttpStart),
    dxi::row<stop>(kDxiHttpStop),
    dxi::row<new_session>(kDxiHttpNewSession, value, value, value, opaque, value, value, value),
    dxi::row<free_session>(kDxiHttpFreeSession, closes(kModuleSessions)),
    dxi::row<httpc_connect>(kDxiHttpConnect, kSession, kHost, value),
    dxi::row<httpc_disconnect>(kDxiHttpDisconnect, kSession),
    dxi::row<httpc_request>(kDxiHttpRequest, kSession, value, kText),
    dxi::row<httpc_set_body>(kDxiHttpSetBody, kSession, reads(2).copied(), value),
    dxi::row<httpc_set_param>(kDxiHttpSetParam, kSession, kText, kText),
    dxi::row<httpc_add_header_field>(kDxiHttpAddHeaderField, kSession, kText, kText),
    dxi::row<httpc_clear_header>(kDxiHttpClearHeader, kSession),
    dxi::row<configure_ssl>(kDxiHttpConfigureSsl, kSession, in),
    dxi::row<dxi_Net_HTTPc_Proxy_Connect>(kDxiHttpProxyConnect, kSession, kHost, value, value),
    dxi::row<configure>(kDxiHttpConfigure, kSession, in),
};
constexpr dxi::Block kBlock{.rows = kRows, .answer = answer};

}  // namespace
}  // namespace httpc

const kron_dxi_handler httpc_dxi_dispatch = dxi::handler<httpc::kBlock>;
