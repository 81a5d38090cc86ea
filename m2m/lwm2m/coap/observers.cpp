/*
 * Keeps the list layer.observers, in which an entry ties a peer and a token to an observed path.
 * observe_step needs a response that already has its code, and adds or removes an entry as the
 * request's Observe option asks. The two functions after it drop entries without a request, for
 * one peer or altogether.
 */
#include "m2m/lwm2m/coap/engine.h"

TRACE_SOURCE("coap_observe", TC_LWM2M);

namespace lwm2m {
namespace {

constexpr std::uint32_t kRegister = 0, kDeregister = 1;  // values of the Observe option
constexpr unsigned kUsualObservers = 3;                  // only for the trace

struct Observer : ListHead {
    char path[20];
    AddressPtr peer;
    coap_kit::Token token;
    std::uint32_t counter = 0;
};

void remove(Observer& observer) {
    AGENT_TRACE(DEBUG, "Removing observer for /%s [0x%02X%02X]\n", observer.path, observer.token[0],
                observer.token[1]);
    Destroy()(&observer);
}

template <typename Test>
void remove_first(CoapLayer& layer, const NetworkAddress& peer, Test is_it) {
    Observer* found = find_entry<Observer>(layer.observers, [&](const Observer& observer) {
        return NetworkAddress_Cmp(observer.peer.get(), &peer) == 0 && is_it(observer);
    });
    if (found != nullptr) remove(*found);
}

Observer* add(CoapLayer& layer, NetworkAddress& peer, const Message& request) {
    // A repeated request replaces the older entry instead of adding a second. The stored path is
    // compared as a prefix, so a path cut to 19 characters still matches its own request.
    remove_first(layer, peer,
                 [&](const Observer& one) { return request.uri_path.starts_with(one.path); });
    Observer* observer = m2mb::make<Observer>().release();
    if (observer == nullptr) return nullptr;
    request.uri_path.copy(observer->path, sizeof observer->path - 1);
    observer->peer = hold(peer);
    observer->token = request.token;
    ListHead_AddTail(observer, &layer.observers);
    AGENT_TRACE(DEBUG, "Adding observer (%u/%u) for /%s [0x%02X%02X]\n",
                ListHead_Count(&layer.observers), kUsualObservers, observer->path, request.token[0],
                request.token[1]);
    return observer;
}

}  // namespace

void observe_step(CoapLayer& layer, NetworkAddress& peer, const Message& request,
                  Message* response) {
    // A request that has failed must not leave an observer behind.
    if (!request.observe || response->code >= coap_kit::kBadRequest) return;
    AGENT_TRACE(DEBUG, "CoAP observer handler rsc: %d\n", response->code);
    if (request.observe == kDeregister) {
        // Cancelling goes by peer and token; the path of the request plays no part.
        remove_first(layer, peer, [&](const Observer& one) { return one.token == request.token; });
    } else if (request.observe != kRegister) {
        return;
    } else if (Observer* observer = add(layer, peer, request)) {
        // The first answer carries 0 and leaves 1 in the counter.
        response->observe = observer->counter++;
    } else {
        // Reached only when the allocation in add fails; kUsualObservers limits nothing.
        response->code = coap_kit::kUnavailable;
        response->payload = bytes_of_text("TooManyObservers");
    }
}

void remove_first_observer(CoapLayer& layer, const NetworkAddress& peer) {
    remove_first(layer, peer, [](const Observer&) { return true; });
}

void clear_observers(CoapLayer& layer) {
    for (Observer& observer : entries<Observer>(layer.observers)) remove(observer);
}

}  // namespace lwm2m
