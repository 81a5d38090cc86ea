// The list of what is observed, and the requests that change it.
#include "dataservices/iot_app/lwm2m/engine/observe.h"

#include <utility>

#include "dataservices/iot_app/lwm2m/engine/held.h"
#include "dataservices/iot_app/lwm2m/engine/hooks.h"
#include "dataservices/iot_app/lwm2m/engine/psm.h"
#include "dataservices/iot_app/lwm2m/engine/servers.h"
#include "dataservices/iot_app/lwm2m/engine/steps.h"
#include "dataservices/iot_app/lwm2m/values/utils.h"

IOTAPP_LOG_SOURCE("observe");

using namespace lwm2m_client;

namespace {

constexpr std::uint32_t kRegister = 0, kDeregister = 1;  // values of the Observe option
constexpr std::uint8_t kPeriods = LWM2M_ATTRIBUTE_PMIN | LWM2M_ATTRIBUTE_PMAX;
constexpr std::uint8_t kThresholds = LWM2M_ATTRIBUTE_GT | LWM2M_ATTRIBUTE_LT;

bool lacks_instance(const lwm2m_uri& path) {
    return path.has(LWM2M_URI_RESOURCE) && !path.has(LWM2M_URI_INSTANCE);
}

// `whole` is an object or an instance.
bool lies_in(const lwm2m_uri& path, const lwm2m_uri& whole) {
    if (path.object_id != whole.object_id) return false;
    return !whole.has(LWM2M_URI_INSTANCE) ||
           (path.has(LWM2M_URI_INSTANCE) && path.instance_id == whole.instance_id);
}

// ---- The list

void link_if_enclosed(lwm2m_observed& inner, lwm2m_observed& outer) {
    if (outer.path.has(LWM2M_URI_RESOURCE) || !lies_in(inner.path, outer.path)) return;
    inner.enclosing[outer.path.has(LWM2M_URI_INSTANCE) ? 0 : 1] = &outer;
}

lwm2m_observed* add_observed(lwm2m_context& context, const lwm2m_uri& path) {
    auto* const observed = static_cast<lwm2m_observed*>(lwm2m_calloc(1, sizeof(lwm2m_observed)));
    if (observed == nullptr) return nullptr;
    observed->path = path;
    for (lwm2m_observed& other : each(context.observed)) {
        link_if_enclosed(*observed, other);
        link_if_enclosed(other, *observed);
    }
    observed->next = std::exchange(context.observed, observed);
    return observed;
}

void free_watcher(lwm2m_context* context, const lwm2m_uri& path, lwm2m_watcher* watcher) {
    watcher->is_active = false;
    vote_for_watcher(context, path, *watcher);
    drop_held(context, watcher);
    lwm2m_free(watcher->attributes);
    lwm2m_free(watcher);
}

// It is out of the list, and has no watchers.
void free_observed(lwm2m_context& context, lwm2m_observed* observed) {
    LWM2M_LOG(HIGH, "Removed observedP  %p from list", observed);
    for (lwm2m_observed& other : each(context.observed)) {
        std::ranges::replace(other.enclosing, observed, nullptr);
    }
    lwm2m_free(observed);
}

// Those for which `goes(path, watcher)` holds, and the paths that are left without any.
template <class Goes>
void remove_watchers(lwm2m_context* context, Goes goes) {
    for (lwm2m_observed** entry = &context->observed; *entry != nullptr;) {
        lwm2m_observed& observed = **entry;
        for (lwm2m_watcher** link = &observed.watchers; *link != nullptr;) {
            if (goes(observed.path, **link)) {
                free_watcher(context, observed.path, std::exchange(*link, (*link)->next));
            } else {
                link = &(*link)->next;
            }
        }
        if (observed.watchers == nullptr) {
            free_observed(*context, std::exchange(*entry, observed.next));
        } else {
            entry = &observed.next;
        }
    }
}

// ---- Requests

std::uint8_t begin_observation(lwm2m_context* context, const lwm2m_uri& path, lwm2m_server* server,
                               std::optional<std::uint64_t> number, const coap_message& request,
                               coap_message& response) {
    LWM2M_LOG(HIGH, "Observation for %s", PathText(&path).text);
    if (lacks_instance(path) || request.token.length == 0) return coap::kBadRequest;
    lwm2m_watcher* const watcher = prv_getWatcher(context, &path, server);
    if (watcher == nullptr) return coap::kInternalError;

    const bool is_location = path.object_id == kLocationObject;
    watcher->token = request.token;
    watcher->is_active = true;
    watcher->has_changed = false;
    watcher->pmin_wait_count = watcher->lost_count = 0;
    watcher->last_time = lwm2m_gettime();
    watcher->underway = {};
    watcher->last_message_id = 0;  // a late reset is for the observation before
    // Older versions of a common CoAP package take no value with the number 0.
    if (watcher->counter == 0) watcher->counter = 1;
    if (is_location) raise(LOCATION_PMIN_UPDATED);
    LWM2M_LOG(HIGH, "Made %p WatcherP active at %u time", watcher, watcher->last_time);
    raise(LWM2M_DISABLE_IND);
    watcher->format = request.accept_count != 0 ? utils_acceptContentType(request.accept[0])
                                                : +LWM2M_CONTENT_TEXT;
    if (watcher->format == LWM2M_CONTENT_UNSUPPORTED) return coap::kNotAcceptable;
    watcher->is_compared = number.has_value();
    if (number) watcher->last_value = watcher->sent_value = *number;
    // A position is answered later, and gets its number then.
    if (!is_location) coap_set_observe(&response, watcher->counter++);
    return coap::kContent;
}

void end_first_observation(lwm2m_context* context, std::uint16_t message_id,
                           coap_session_id session, const lwm2m_uri* path) {
    for (lwm2m_observed& observed : each(context->observed)) {
        for (lwm2m_watcher& watcher : each(observed.watchers)) {
            if (!watcher.is_active || !utils_sameSession(watcher.server->session, session))
                continue;
            // Without an id: the server could not read the message, or the watcher has sent none.
            if (path != nullptr ? observed.path != *path
                                : message_id == 0 || watcher.last_message_id != message_id)
                continue;
            watcher.is_active = false;
            drop_held(context, &watcher);
            if (path == nullptr && is_registered(*watcher.server))
                want_update(*watcher.server, kUpdateNeeded);  // it may have forgotten the client
            return;
        }
    }
}

template <class Value>
void merge_one(lwm2m_attributes& into, const lwm2m_attributes& written, lwm2m_attribute which,
               Value lwm2m_attributes::*field, const char* name) {
    if (written.has(which)) {
        into.*field = written.*field;
        const double shown = std::clamp<double>(into.*field, INT32_MIN, INT32_MAX);
        LWM2M_LOG(HIGH, "%s: %d", name, static_cast<int>(shown));
    } else if ((written.clear & which) != 0) {
        into.*field = 0;
        LWM2M_LOG(HIGH, which == LWM2M_ATTRIBUTE_PMIN ? "%s: Cleared " : "%s: Cleared", name);
    }
}

lwm2m_attributes merge(lwm2m_attributes kept, const lwm2m_attributes& written) {
    kept.set = (kept.set & ~written.clear) | written.set;
    merge_one(kept, written, LWM2M_ATTRIBUTE_PMIN, &lwm2m_attributes::pmin, "minPeriod");
    merge_one(kept, written, LWM2M_ATTRIBUTE_PMAX, &lwm2m_attributes::pmax, "maxPeriod");
    merge_one(kept, written, LWM2M_ATTRIBUTE_GT, &lwm2m_attributes::greater_than, "greaterThan");
    merge_one(kept, written, LWM2M_ATTRIBUTE_LT, &lwm2m_attributes::less_than, "lessThan");
    merge_one(kept, written, LWM2M_ATTRIBUTE_ST, &lwm2m_attributes::step, "step");
    LWM2M_LOG(HIGH, "toSet: %d", kept.set);
    LWM2M_LOG(HIGH, "toClear: %d", written.clear);
    return kept;
}

// More than two steps must fit between the thresholds.
bool is_consistent(const lwm2m_attributes& attributes) {
    if ((attributes.set & kThresholds) != kThresholds) return true;
    const float step = attributes.has(LWM2M_ATTRIBUTE_ST) ? attributes.step : 0;
    return static_cast<float>(attributes.greater_than) >
           static_cast<float>(attributes.less_than) + 2 * step;
}

std::uint8_t check_attributes_path(lwm2m_context* context, const lwm2m_uri& path,
                                   lwm2m_server* server, const lwm2m_attributes& written) {
    if (lacks_instance(path)) return coap::kBadRequest;
    const std::uint8_t result = object_checkReadable(context, &path, server);
    if (result != coap::kContent || !written.has(kThresholds | LWM2M_ATTRIBUTE_ST)) return result;
    return object_checkNumeric(context, &path, server);
}

}  // namespace

std::uint8_t observe_handleRequest(lwm2m_context* context, const lwm2m_uri* path,
                                   lwm2m_server* server, int count, const lwm2m_value* values,
                                   const coap_message* request, coap_message* response) {
    if (!context || !path || !server || !request || !response)
        return LWM2M_LOG_NULL_ARGUMENT(), coap::kBadRequest;
    if (request->observe == kRegister) {
        return begin_observation(context, *path, server, number_in(*path, count, values), *request,
                                 *response);
    }
    if (request->observe != kDeregister) return coap::kBadRequest;
    LWM2M_LOG(HIGH, "Cancel observation for %s", PathText(path).text);
    observe_cancel(context, kNoId, server->session, path);
    return coap::kContent;
}

void observe_cancel(lwm2m_context* context, std::uint16_t message_id, coap_session_id session,
                    const lwm2m_uri* path) {
    if (context == nullptr) return LWM2M_LOG_NULL_ARGUMENT();
    LWM2M_LOG(HIGH, "Observe cancel request with mid %d", message_id);
    end_first_observation(context, message_id, session, path);
    persist_observations(context);
    raise(LOCATION_PMIN_UPDATED);
}

std::uint8_t observe_setParameters(lwm2m_context* context, const lwm2m_uri* path,
                                   lwm2m_server* server, const lwm2m_attributes* attributes) {
    if (!context || !path || !server || !attributes)
        return LWM2M_LOG_NULL_ARGUMENT(), coap::kBadRequest;
    const std::uint8_t fitness = check_attributes_path(context, *path, server, *attributes);
    if (fitness != coap::kContent) return fitness;
    lwm2m_watcher* const watcher = prv_getWatcher(context, path, server);
    if (watcher == nullptr) return coap::kInternalError;

    lwm2m_attributes*& kept = watcher->attributes;
    const lwm2m_attributes merged =
        merge(kept != nullptr ? *kept : lwm2m_attributes{}, *attributes);
    if (!is_consistent(merged)) return coap::kBadRequest;
    if (kept == nullptr && merged.set != 0) {
        kept = static_cast<lwm2m_attributes*>(lwm2m_malloc(sizeof *kept));
        if (kept == nullptr) return coap::kInternalError;
    }
    if (kept != nullptr) *kept = merged;

    const bool touches_periods = ((attributes->set | attributes->clear) & kPeriods) != 0;
    if (path->object_id == kLocationObject && touches_periods) raise(LOCATION_PMIN_UPDATED);
    persist_observations(context);
    return coap::kChanged;
}

lwm2m_observed* observe_findByUri(lwm2m_context* context, const lwm2m_uri* path) {
    if (context == nullptr || path == nullptr) return LWM2M_LOG_NULL_ARGUMENT(), nullptr;
    for (lwm2m_observed& observed : each(context->observed)) {
        if (observed.path == *path) return &observed;
    }
    return nullptr;
}

lwm2m_watcher* prv_getWatcher(lwm2m_context* context, const lwm2m_uri* path, lwm2m_server* server) {
    if (!context || !path || !server) return LWM2M_LOG_NULL_ARGUMENT(), nullptr;
    lwm2m_observed* observed = observe_findByUri(context, path);
    if (lwm2m_watcher* const known = find_watcher(observed, server)) return known;

    heap::Ptr<lwm2m_watcher> watcher(
        static_cast<lwm2m_watcher*>(lwm2m_calloc(1, sizeof(lwm2m_watcher))));
    if (watcher == nullptr) return nullptr;
    if (observed == nullptr) observed = add_observed(*context, *path);
    if (observed == nullptr) return nullptr;
    watcher->server = server;
    watcher->next = observed->watchers;
    return observed->watchers = watcher.release();
}

const lwm2m_watcher* prv_findInheritedWatcher(const lwm2m_observed* observed,
                                              const lwm2m_server* server, lwm2m_attribute which) {
    for (const lwm2m_observed* const outer : observed->enclosing) {
        const lwm2m_watcher* const watcher = find_watcher(outer, server);
        if (watcher && watcher->attributes && watcher->attributes->has(which)) return watcher;
    }
    return nullptr;
}

void observe_delete(lwm2m_context* context, const lwm2m_uri* path) {
    if (context == nullptr || path == nullptr) return LWM2M_LOG_NULL_ARGUMENT();
    remove_watchers(context,
                    [=](const lwm2m_uri& one, const auto&) { return lies_in(one, *path); });
    persist_observations(context);
    if (path->object_id == kLocationObject) raise(LOCATION_PMIN_UPDATED);
}

void remove_observed_for_server(lwm2m_context* context, lwm2m_server* server) {
    if (context == nullptr || server == nullptr) return LWM2M_LOG_NULL_ARGUMENT();
    remove_watchers(context,
                    [=](const auto&, const lwm2m_watcher& one) { return one.server == server; });
    persist_observations(context);
    // A bootstrap server may have had the id of one that stays.
    const lwm2m_server* const left = find_server(server->id);
    if (left == nullptr || left == server) call(hooks.on_server_gone, server->id);
    raise(LOCATION_PMIN_UPDATED);
}

void lwm2m_resource_value_changed(lwm2m_context* context, const lwm2m_uri* path) {
    if (context == nullptr || path == nullptr) return LWM2M_LOG_NULL_ARGUMENT();
    if (!path->has(LWM2M_URI_RESOURCE)) return;
    for (lwm2m_observed& observed : each(context->observed)) {
        const lwm2m_uri& one = observed.path;
        if (!one.has(LWM2M_URI_RESOURCE) || !lies_in(one, *path) ||
            one.resource_id != path->resource_id) {
            continue;
        }
        for (lwm2m_watcher& watcher : each(observed.watchers)) {
            if (!watcher.is_active) continue;
            watcher.has_changed = true;
            raise(LWM2M_STEP_IND);
            vote_for_watcher(context, one, watcher);
        }
    }
}

namespace lwm2m_client {

void report_change(std::uint16_t object_id, std::uint16_t instance_id, std::uint16_t resource_id) {
    const lwm2m_uri path = path_of(object_id, instance_id, resource_id);
    if (context() != nullptr) lwm2m_resource_value_changed(context(), &path);
}

lwm2m_watcher* find_watcher(const lwm2m_observed* observed, const lwm2m_server* server) {
    if (observed == nullptr) return nullptr;
    for (lwm2m_watcher& watcher : each(observed->watchers)) {
        if (watcher.server == server) return &watcher;
    }
    return nullptr;
}

Periods periods_of(const lwm2m_observed& observed, const lwm2m_watcher& watcher) {
    const auto period = [&](lwm2m_attribute which, auto field, std::uint32_t usual) {
        const bool has_own = watcher.attributes != nullptr && watcher.attributes->has(which);
        const lwm2m_watcher* const source =
            has_own ? &watcher : prv_findInheritedWatcher(&observed, watcher.server, which);
        return source != nullptr ? source->attributes->*field : usual;
    };
    return {period(LWM2M_ATTRIBUTE_PMIN, &lwm2m_attributes::pmin, watcher.server->default_pmin),
            period(LWM2M_ATTRIBUTE_PMAX, &lwm2m_attributes::pmax, watcher.server->default_pmax)};
}

void delete_all_observations(lwm2m_context* context) {
    remove_watchers(context, [](const auto&, const auto&) { return true; });
    persist_observations(context);
    raise(LOCATION_PMIN_UPDATED);
}

void free_observations(lwm2m_context* context) {
    remove_watchers(context, [](const auto&, const auto&) { return true; });
    lwm2m_free(std::exchange(context->stored_observations, {}).bytes);
}

}  // namespace lwm2m_client
