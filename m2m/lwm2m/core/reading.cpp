// The three kinds of GET, and notifications.
#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/base/secrets.h"
#include "m2m/lwm2m/core/core.h"
#include "m2m/lwm2m/core/methods.h"

TRACE_SOURCE("lwm2m_core", TC_LWM2M);

using namespace lwm2m;

namespace {

constexpr char kVersionPrefix[] = "lwm2m=\"1.0\"";

int bootstrap_links(const Call& call, std::string* links) {
    if (call.requester != kBootstrapServer) return kNotAllowed;
    if (call.path.depth() > 1) return kBadRequest;
    const int result =
        call.path.depth() == 0
            ? Lwm2mCore_GetAllRegisterLinks(call.context, kVersionPrefix, links)
            : Lwm2mCore_GetRegisterLinks(call.context, call.path.object, kVersionPrefix, links);
    AGENT_TRACE(DEBUG, "Response content: %s", links->c_str());
    return result;
}

// An object's own list tells no more than the registration has, and needs no right.
int management_links(const Call& call, int access, std::string* links) {
    const auto [object, instance, resource] = call.path;
    const int server = call.short_server_id;
    if (call.context->status != kBootstrapped || server < 0) return kNotAllowed;
    switch (call.path.depth()) {
        case 1:
            return Lwm2mCore_GetObjectListLinks(call.context, server, call.path, links);
        case 2:
            if (access == kOk) {
                return Lwm2mCore_GetInstanceLinks(call.context, server, call.path, links);
            }
            AGENT_TRACE(ERROR, "Operation on object instance /%d/%d not allowed for server %d",
                        object, instance, server);
            return kUnauthorized;
        case 3:
            if (access == kOk) {
                return Lwm2mCore_GetResourceLinks(call.context, server, call.path, links);
            }
            AGENT_TRACE(ERROR, "Operation on resource /%d/%d/%d not allowed for server %d", object,
                        instance, resource, server);
            return kUnauthorized;
    }
    return kBadRequest;
}

int discover(const Call& call, int access) {
    call.response->content_format = kLinkFormat;
    if (peek_agent_id() != kAgentAtt) {
        AGENT_TRACE(LOG, "Discover not supported\n");
        return kNotAllowed;
    }
    std::string links;
    const int result = call.context->status == kBootstrapPending
                           ? bootstrap_links(call, &links)
                           : management_links(call, access, &links);
    if (result != kOk) return result;
    AGENT_TRACE(DEBUG, "Discover response content: %s", links.c_str());
    AGENT_TRACE(DEBUG, "Response content len: %d, max allowed %d", static_cast<int>(links.size()),
                static_cast<int>(call.response->buffer.size()));
    return call.answer_with(links) ? kContent : kInternalError;
}

// `if_not_serialised` is the code of an answer that has to go without its values.
int answer_with_values(const Call& call, int if_not_serialised) {
    Response* response = call.response;
    NodePtr tree;
    const int result =
        tree_builder_build_path(&tree, call.context, call.requester, call.path, Access::kReadable);
    if (result != kOk) return result;
    const int length = SerialiseOIR(call.context, tree.get(), call.request.content_format,
                                    call.path, &response->content_format, response->buffer);
    if (length == kTooLong) return kInternalError;
    if (length < 0) return if_not_serialised;
    response->length = length;
    return kContent;
}

}  // namespace

int Lwm2mCore_HandleReadOrDiscover(const Call& call) {
    const int accepted = call.request.content_format;
    call.response->content_format = accepted;
    if (call.path.depth() == 0 &&
        (call.requester != kBootstrapServer || call.context->status != kBootstrapPending)) {
        return kBadRequest;
    }
    const int access = call.check_access(kMayRead);
    if (accepted == kLinkFormat) return discover(call, access);
    if (access != kOk) return access;
    AGENT_TRACE(DEBUG, "Read\n");
    return answer_with_values(call, kInternalError);
}

int Lwm2mCore_HandleObserve(const Call& call) {
    const Request& request = call.request;
    const auto [object, instance, resource] = call.path;
    const int access = call.check_access(kMayRead);
    if (access != kOk) return access;
    if (request.content_format == kLinkFormat) return kNotAllowed;
    if (!Lwm2mCore_InstanceExists(call.context, object, instance, resource)) return kNotFound;

    // What cannot be read is not observed either.
    const int result = answer_with_values(call, kContent);
    if (result != kContent) return result;
    call.response->sequence =
        Lwm2m_AddObserver(call.context, request.source, request.token, call.path,
                          request.content_format, Lwm2mCore_SendNotify, nullptr);
    if (call.response->sequence >= 0) return kContent;
    call.response->length = 0;
    return kInternalError;
}

int Lwm2mCore_HandleCancelObserve(const Call& call) {
    Lwm2m_CancelObserve(call.context, call.request.source, call.path);
    const int access = call.check_access(kMayRead);
    return access != kOk ? access : answer_with_values(call, kContent);
}

NotifyResult Lwm2mCore_SendNotify(Lwm2mCoreContext* context, const Notification& notification,
                                  void*) {
    const SecretBytes buffer = make_secret_bytes(kAnswerSize);
    if (buffer == nullptr) return NotifyResult::kNotSent;
    const Path& path = notification.path;
    const Requester origin = Lwm2mSecurity_IsBootstrapServer(context, &notification.peer)
                                 ? kBootstrapServer
                                 : kManagementServer;
    // The server's rights may have changed since it began to observe.
    const int short_server_id =
        Lwm2mSecurity_GetShortServerIdByAddress(context, &notification.peer, kPreferRegistered);
    if (origin == kManagementServer && Lwm2mACL_CheckAccess(context, short_server_id, kMayRead,
                                                            path.object, path.instance) != kOk) {
        return NotifyResult::kNotRead;
    }
    NodePtr tree;
    if (tree_builder_build_path(&tree, context, origin, path, Access::kAny) != kOk) {
        return NotifyResult::kNotRead;
    }
    int format = kNoFormat;
    const int length = SerialiseOIR(context, tree.get(), notification.content_format, path, &format,
                                    {buffer.get(), kAnswerSize});
    const bool is_end = length == kTooLong;
    if (length < 0 && !is_end) return NotifyResult::kNotRead;

    char server[64] = "";
    transport().Lwm2mCore_FormatUriOfAddress(server, sizeof server, &notification.peer);
    const std::string uri =
        std::string(server) + '/' + Lwm2m_PathToText(path.object, path.instance, path.resource);
    AGENT_TRACE(LOG, "Send Notify to %s", uri.c_str());
    const int message_id =
        is_end ? transport().coap_SendNotify(uri.c_str(), notification.token, kNoFormat, {},
                                             kLastNotification, notification.is_confirmable)
               : transport().coap_SendNotify(uri.c_str(), notification.token, format,
                                             {buffer.get(), static_cast<std::size_t>(length)},
                                             notification.sequence, notification.is_confirmable);
    if (message_id <= 0) return NotifyResult::kNotSent;
    Lwm2m_SetObserveMid(context, notification.peer, path, message_id);
    return is_end ? NotifyResult::kSentEnd : NotifyResult::kSent;
}
