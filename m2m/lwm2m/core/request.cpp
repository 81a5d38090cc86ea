// Who asks, for what, and which handler answers.
#include "m2m/lwm2m/core/request.h"

#include <algorithm>

#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/core/core.h"
#include "m2m/lwm2m/core/methods.h"

TRACE_SOURCE("lwm2m_core", TC_LWM2M);

using namespace lwm2m;

namespace {

int answer(Response* response, int code) {
    response->code = code > kUnavailable ? kInternalError : code;
    return code == kOk ? 0 : kFailed;
}

void clear(Response* response) {
    response->content_format = kNoFormat;
    response->length = 0;
}

// The bootstrap server is heard while it is at work, whatever the Server object holds by then.
bool is_heard(const Lwm2mCoreContext* context, const Account& account) {
    if (account.is_bootstrap_server && Lwm2mCore_IsBootstrapping(context)) return true;
    return !Lwm2mServer_IsDisabled(context, account.short_server_id) &&
           !Lwm2mServer_IsNotRegistered(context, account.short_server_id);
}

// The bootstrap server is at work already: its answer to our request was lost.
void take_as_answer(Lwm2mCoreContext* context) {
    AGENT_TRACE(LOG, "The bootstrap has begun without an answer\n");
    Lwm2mCore_SetBootstrapStatus(context, kBootstrapPending);
    Lwm2mCore_SetBootstrapTime(context, Lwm2mCore_GetTickCountMs());
}

const Endpoint* endpoint_of(const Request& request) {
    const EndpointList* endpoints = &request.context->endpoints;
    const std::string_view path = request.path.empty() ? "/" : request.path;
    return request.method == Method::kGet ? Lwm2mEndpoint_Find(endpoints, path)
                                          : Lwm2mEndpoint_FindNearest(endpoints, path);
}

std::optional<Path> path_of(const Request& request) {
    if (request.path.empty()) return Path{};
    if (request.method != Method::kGet) return parse_path(request.path);
    return parse_path(request.path.substr(0, request.path.find('-')));
}

bool sets_attributes(const Request& request) {
    return request.payload.empty() && !request.query.empty() && request.query != "?";
}

int dispatch(const Call& call) {
    const bool is_bootstrap_server = call.requester == kBootstrapServer;
    const BootstrapStatus status = call.context->status;
    // While the bootstrap server is at work, nobody else changes anything.
    const bool is_kept_out = !is_bootstrap_server && status == kBootstrapPending;
    // What a server has its answer for reaches the host.
    const bool can_tell = brant_lwm2m_monitor_has_room(call.path.object);
    switch (call.request.method) {
        case Method::kGet:
            return Lwm2mCore_HandleReadOrDiscover(call);
        case Method::kPut:
            if (is_kept_out) return kNotAllowed;
            if (sets_attributes(call.request)) return Lwm2mCore_HandleWriteAttributes(call);
            if (!can_tell) return kInternalError;
            return is_bootstrap_server && status != kBootstrapped
                       ? Lwm2mCore_HandleBootstrapWrite(call)
                       : Lwm2mCore_HandleWriteReplace(call);
        case Method::kPost:
            if (is_kept_out) return kNotAllowed;
            return can_tell ? Lwm2mCore_HandlePost(call) : kInternalError;
        case Method::kDelete:
            return is_kept_out ? kNotAllowed : Lwm2mCore_HandleDelete(call);
        case Method::kObserve:
            return Lwm2mCore_HandleObserve(call);
        case Method::kCancelObserve:
            return Lwm2mCore_HandleCancelObserve(call);
    }
    return kNotAllowed;
}

}  // namespace

int Call::check_access(int operation) const { return check_access(operation, path.instance); }

int Call::check_access(int operation, int instance) const {
    if (requester == kBootstrapServer) return kOk;
    return Lwm2mACL_CheckAccess(context, short_server_id, operation, path.object, instance);
}

bool Call::answer_with(std::string_view text) const {
    if (text.size() > response->buffer.size()) return false;
    std::ranges::copy(text, response->buffer.begin());
    response->length = text.size();
    return true;
}

int Lwm2mCore_HandleCoapRequest(const Request& request, Response* response) {
    clear(response);
    if (request.context == nullptr) return answer(response, kInternalError);
    const Account* account =
        Lwm2mSecurity_FindByAddress(request.context, &request.source, kPreferRegistered);
    if (account == nullptr) {
        AGENT_TRACE(WARNING, "No security object matches address: %s\n",
                    transport().Lwm2mCore_FormatAddressText(&request.source));
        return answer(response, kUnauthorized);
    }
    if (!is_heard(request.context, *account)) return answer(response, kNoResponse);
    Lwm2mServer_NoteRequest(request.context, account->short_server_id);

    const Endpoint* endpoint = endpoint_of(request);
    tell_session(kResetToutInd);
    if (endpoint == nullptr) {
        AGENT_TRACE(LOG, "Endpoint search fails.");
        return answer(response, kNotFound);
    }
    return endpoint->handler(request, response);
}

int Lwm2mCore_HandleObjectRequest(const Request& request, Response* response) {
    clear(response);
    Lwm2mCoreContext* context = request.context;
    const Account* account =
        Lwm2mSecurity_FindByAddress(context, &request.source, kPreferRegistered);
    if (account == nullptr) return answer(response, kUnauthorized);
    const std::optional<Path> path = path_of(request);
    if (!path) return answer(response, kBadRequest);

    const bool is_bootstrap_server = account->is_bootstrap_server &&
                                     !Lwm2mServer_IsRegistered(context, account->short_server_id);
    if (is_bootstrap_server && context->status == kBootstrapRequested) take_as_answer(context);
    const int code = dispatch({request, response, context,
                               is_bootstrap_server ? kBootstrapServer : kManagementServer,
                               account->short_server_id, *path, std::string(request.path)});
    brant_lwm2m_utils_generic_free(&context->custom_value);
    return answer(response, code);
}
