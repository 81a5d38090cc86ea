#include <cmath>

#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/base/kept.h"
#include "m2m/lwm2m/core/context.h"
#include "m2m/lwm2m/core/fields.h"
#include "m2m/lwm2m/core/observation.h"
#include "m2m/lwm2m/core/operations.h"

TRACE_SOURCE("lwm2m_observers", TC_LWM2M);

namespace lwm2m {

namespace {

// Nothing for other types, and for a length that the type does not have.
std::optional<long double> widened(ResourceType type, Bytes value) {
    if (type == kFloat) return float_of(value);
    std::int64_t whole = 0;
    if ((type != kInteger && type != kTime) || value.empty() ||
        brant_lwm2m_utils_widen(&whole, value.data(), value.size()) != 0) {
        return std::nullopt;
    }
    return whole;
}

class Fingerprint {
  public:
    Fingerprint(Lwm2mCoreContext* context, Observation* observation, int short_server_id,
                Sha256* digest)
        : context_(context), observation_(observation), server_(short_server_id), digest_(digest) {}

    // With the path, so that the same bytes elsewhere, or a deleted path, are a change too.
    int of(const Path& scope) {
        const bool exists =
            Lwm2mCore_InstanceExists(context_, scope.object, scope.instance, scope.resource);
        feed(bytes_of(scope));
        feed(bytes_of(exists));
        if (scope.depth() == 1) return traced("Object", Lwm2m_ComputeObjectValue(scope.object));
        if (!exists) return 0;
        return scope.depth() == 2
                   ? traced("ObjectInstance", Lwm2m_ComputeObjectInstanceValue(scope))
                   : traced("Resource", Lwm2m_ComputeResourceValue(scope));
    }

  private:
    static int traced(const char* level, int result) {
        if (result != 0) AGENT_TRACE(ERROR, "Lwm2m_Compute%sValue result error.", level);
        return result;
    }

    void feed(Bytes bytes) {
        if (!bytes.empty()) brant_lwm2m_utils_sha256_update(digest_, bytes.data(), bytes.size());
    }

    const ResourceDefinition* definition_of(const Path& path) const {
        const auto* definition =
            definition_lookup_resource(context_->definitions, path.object, path.resource);
        if (definition == nullptr) {
            AGENT_TRACE(ERROR, "No resource definition /%d/X/%d", path.object, path.resource);
        }
        return definition;
    }

    int Lwm2m_ComputeObjectValue(int object) {
        if (definition_lookup_object(context_->definitions, object) == nullptr) {
            AGENT_TRACE(ERROR, "ERROR: Failed to determine definition - Object %d ", object);
            return kNotDefined;
        }
        for (int id = -1; (id = Lwm2mCore_NextInstanceId(context_, object, id)) >= 0;) {
            if (const int result = of({object, id})) return result;
        }
        return 0;
    }

    int Lwm2m_ComputeObjectInstanceValue(Path path) {
        while ((path.resource = Lwm2mCore_NextResourceId(context_, path.object, path.instance,
                                                         path.resource)) >= 0) {
            const ResourceDefinition* definition = definition_of(path);
            if (definition == nullptr) return kNotDefined;
            if ((definition->operations & (kRead | kExecute)) != kRead) continue;
            const int result = of(path);
            // What its object does not have now is left out, as of a read.
            if (result == kValueNotRead && Lwm2m_GetLastError() == kNotFound) continue;
            if (result != 0) return result;
        }
        return 0;
    }

    int Lwm2m_ComputeResourceValue(const Path& path) {
        const ResourceDefinition* definition = definition_of(path);
        if (definition == nullptr) return kNotDefined;
        observation_->is_below_minimum = has_news_ = false;
        if (!definition->is_multiple()) {
            return traced("SingleInstanceResource", check_value(path, definition->type, 0));
        }
        const ResourceType type = definition->type;
        const bool is_number = type == kInteger || type == kFloat || type == kTime;
        for (int id = -1; (id = Lwm2mCore_NextResourceInstanceId(
                               context_, path.object, path.instance, path.resource, id)) >= 0;) {
            feed(bytes_of(id));
            const int result = check_value(path, type, id);
            if (result != 0 && is_number) return traced("MultipleInstanceResource", result);
        }
        // A small change of one number does not hold back another's.
        if (has_news_) observation_->is_below_minimum = false;
        return 0;
    }

    int check_value(const Path& path, ResourceType type, int id) {
        const auto [object, instance, resource] = path;
        const void* value = nullptr;
        std::size_t length = 0;
        if (Lwm2mCore_Read(context_, object, instance, resource, id, &value, &length) < 0) {
            AGENT_TRACE(ERROR, "Read handler for /%d/%d/%d-%d returned %d\n", object, instance,
                        resource, id, Lwm2m_GetLastError());
            return kValueNotRead;
        }
        feed(bytes_of(length));
        feed(bytes_of(value, length));
        if (const auto number = widened(type, bytes_of(value, length))) weigh(path, id, *number);
        return 0;
    }

    // A first value has nothing to be compared with, and one that has stayed the same does not hold
    // back its neighbours.
    void weigh(const Path& path, int id, long double number) {
        CachedValue* cached = find_entry<CachedValue>(observation_->cached, [&](const auto& entry) {
            return entry.path == path && entry.resource_instance == id;
        });
        if (cached == nullptr) {
            cached = keep_record<CachedValue>();
            if (cached == nullptr) return;
            cached->path = path;
            cached->resource_instance = id;
            ListHead_AddTail(cached, &observation_->cached);
            cached->told = number;
        } else if (cached->told == number) {
            cached->latest = number;
            return;
        } else if (!is_worth_telling(path, cached->told, number)) {
            cached->latest = number;
            observation_->is_below_minimum = true;
            return;
        }
        cached->latest = number;
        has_news_ = true;
    }

    bool is_worth_telling(const Path& path, long double before, long double now) const {
        const auto [object, instance, resource] = path;
        const auto [value, is_set] =
            Lwm2mAttributes_Collect(context_->attributes, server_, path, true);
        for (const AttributeId id : {kGreaterThan, kLessThan}) {
            if (!is_set[id] || (before > value[id]) == (now > value[id])) continue;
            AGENT_TRACE(DEBUG,
                        "/%d/%d/%d changed and crossed over threshold %s value %.2f; notifying "
                        "observer for server %d",
                        object, instance, resource, id == kGreaterThan ? "high" : "low", value[id],
                        server_);
            return true;
        }
        // The step has single precision, so 0.1 is reached by a difference of 0.1.
        const bool is_enough = !is_set[kStep] || !(static_cast<float>(std::fabs(now - before)) <
                                                   static_cast<float>(value[kStep]));
        AGENT_TRACE(DEBUG, "/%d/%d/%d changed; %s observer for server %d", object, instance,
                    resource, is_enough ? "notifying" : "less than the step of the", server_);
        return is_enough;
    }

    Lwm2mCoreContext* context_;
    Observation* observation_;
    int server_;
    Sha256* digest_;
    bool has_news_ = false;  // a number of the resource that passes the attributes
};

}  // namespace

int compute_fingerprint(Lwm2mCoreContext* context, Observation* observation, int short_server_id,
                        const Path& scope, char (&out)[kSha256TextSize]) {
    observation->is_below_minimum = false;
    Sha256* digest = brant_lwm2m_utils_sha256_create();
    if (digest == nullptr) return kValueNotRead;
    const int result = Fingerprint(context, observation, short_server_id, digest).of(scope);
    return brant_lwm2m_utils_sha256_finish(digest, out, sizeof out) == 0 ? result : kValueNotRead;
}

}  // namespace lwm2m
