// The attributes of notifications, and the request that sets them.
#include <algorithm>
#include <climits>

#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/base/kept.h"
#include "m2m/lwm2m/core/core.h"
#include "m2m/lwm2m/core/methods.h"
#include "m2m/lwm2m/core/scan.h"
#include "m2m/m2mb/os/owned.h"

TRACE_SOURCE("lwm2m_attributes", TC_LWM2M);

using namespace lwm2m;

namespace {

// `Lwm2mAttributes_FindById` uses the id as an index, so the rows have to stand in the order of
// the ids. `cancel` has no type because it is a request and no value is stored for it.
constexpr AttributeCharacteristics kAttributes[kAttributeCount] = {
    {kMinPeriod, "Minimum Period", "pmin", kInteger},
    {kMaxPeriod, "Maximum Period", "pmax", kInteger},
    {kGreaterThan, "Greater Than", "gt", kFloat},
    {kLessThan, "Less Than", "lt", kFloat},
    {kStep, "Step", "st", kFloat},
    {kCancel, "Cancel", "cancel", kNone},
};

Attributes* find(const ListHead& store, int short_server_id, const Path& path) {
    return find_entry<Attributes>(store, [&](const Attributes& record) {
        return record.short_server_id == short_server_id && record.path == path;
    });
}

// The record has to leave its list before its memory goes. The loops below call this for the entry
// they are at.
void remove(Attributes* record) {
    ListHead_Remove(record);
    heap::free(record);
}

// Periods are limited to the range of an int although they are stored as doubles: 2147483647 is
// accepted, 2147483648 gives nothing.
std::optional<double> value_of(const AttributeCharacteristics& attribute, const char* text) {
    if (attribute.type == kFloat) return finite_float(text);
    const auto number = whole_number(text);
    if (!number || *number < INT_MIN || *number > INT_MAX) return std::nullopt;
    return static_cast<double>(*number);
}

// What a query asks for.
struct Wish {
    // Starts as a copy of what the path's own record holds, so a query changes only the attributes
    // it names.
    AttributeValues values;
    bool cancels = false;

    bool take(int index, const QueryPair& pair) {
        if (pair.value != nullptr) {
            AGENT_TRACE(DEBUG, "Pair %d: %s = %s", index, pair.key, pair.value);
        } else {
            AGENT_TRACE(DEBUG, "Pair %d: %s N/A (reset)", index, pair.key);
        }
        const AttributeCharacteristics* attribute = Lwm2mAttributes_FindByKey(pair.key);
        if (attribute == nullptr) {
            AGENT_TRACE(ERROR, "No write attribute matches query key: %s", pair.key);
            return false;
        }
        // An assignment, not a comparison: it notes the request and answers true. A value given
        // with the key is ignored.
        if (attribute->id == kCancel) return cancels = true;
        if (pair.value != nullptr) {
            const auto value = value_of(*attribute, pair.value);
            if (!value) {
                AGENT_TRACE(ERROR, "Failed to parse %s: %s", attribute->name, pair.value);
                return false;
            }
            values.value[attribute->id] = *value;
        }
        // A key without a value clears the attribute. Its old number stays in `value`, which means
        // nothing while `is_set` is false.
        values.is_set[attribute->id] = pair.value != nullptr;
        AGENT_TRACE(DEBUG, "Attribute %s set validity: %d", attribute->name, pair.value != nullptr);
        return true;
    }

    // Stops at the first pair that is not understood. Pairs before it have changed `values` by
    // then, so after false the caller must throw the whole wish away. A query without pairs is
    // refused, too.
    bool take(std::string_view query) {
        int count = 0;
        QueryPair* pairs = Lwm2mCore_SplitUpQuery(query, &count);
        bool is_understood = count > 0;
        for (int i = 0; is_understood && i < count; ++i) is_understood = take(i, pairs[i]);
        // Reached on success and failure alike; a return from within the loop would leak the
        // pairs.
        Lwm2mCore_FreeQueryPairs(pairs, count);
        return is_understood;
    }
};

bool are_consistent(const Call& call, const AttributeValues& attributes) {
    const auto& [value, is_set] = attributes;
    // Where the request leaves a period unset, the server's default is compared instead. Periods
    // set on the object or instance above are not looked at.
    const double minimum =
        is_set[kMinPeriod] ? value[kMinPeriod]
                           : Lwm2mServer_GetDefaultMinPeriod(call.context, call.short_server_id);
    // A server's default of -1 is no maximum, like 0.
    const double maximum =
        is_set[kMaxPeriod]
            ? value[kMaxPeriod]
            : std::max(0, Lwm2mServer_GetDefaultMaxPeriod(call.context, call.short_server_id));
    // With a minimum of 60 a maximum of 30 is refused, while 0 passes because it stands for no
    // maximum.
    if (maximum != 0 && maximum < minimum) {
        AGENT_TRACE(ERROR, "Attempt to set maximum period to less than minimum period");
        return false;
    }
    // Checked only when all three are set. With lt=10 and st=10, gt=30 is refused, since 30 <= 10
    // + 2 * 10; gt=31 passes.
    if (is_set[kGreaterThan] && is_set[kLessThan] && is_set[kStep] &&
        value[kGreaterThan] <= value[kLessThan] + 2 * value[kStep]) {
        AGENT_TRACE(ERROR,
                    "The difference between minimum and maximum threshold is less than twice the "
                    "step attribute value");
        return false;
    }
    return true;
}

}  // namespace

const AttributeCharacteristics* Lwm2mAttributes_FindByKey(std::string_view key) {
    const auto* found = std::ranges::find(kAttributes, key, &AttributeCharacteristics::key);
    return found != std::end(kAttributes) ? found : nullptr;
}

const AttributeCharacteristics* Lwm2mAttributes_FindById(int id) {
    return id >= 0 && id < kAttributeCount ? &kAttributes[id] : nullptr;
}

ListHead* Lwm2mAttributes_NewStore() {
    ListHead* store = m2mb::make<ListHead>().release();
    Lwm2m_SetLastError(store != nullptr ? kOk : kOutOfMemory);
    return store;
}

void Lwm2mAttributes_FreeStore(ListHead* store) {
    if (store == nullptr) return;
    Lwm2mAttributes_RemoveAll(store);
    m2mb_os_free(store);
}

// Finds the record or appends an empty one. Null means that there was no memory for a new one, and
// the store is then unchanged.
Attributes* Lwm2mAttributes_Get(ListHead* store, int short_server_id, const Path& path) {
    if (Attributes* known = find(*store, short_server_id, path)) return known;
    Attributes* record = keep_record<Attributes>();
    if (record == nullptr) return nullptr;
    record->short_server_id = short_server_id;
    record->path = path;
    ListHead_AddTail(record, store);
    return record;
}

AttributeValues Lwm2mAttributes_Collect(const ListHead* store, int short_server_id,
                                        const Path& path, bool inherit) {
    AttributeValues merged;
    // Goes from the object down to the path itself, so the more specific level overwrites: with
    // pmin 10 on the object and 20 on the instance, a resource gets 20. For a shorter path some
    // levels are equal and the same record is merged again, which changes nothing.
    for (const Path& level : {Path{path.object}, Path{path.object, path.instance}, path}) {
        const Attributes* record = find(*store, short_server_id, level);
        if (record == nullptr || (!inherit && level != path)) continue;
        for (int id = 0; id < kAttributeCount; ++id) {
            if (!record->values.is_set[id]) continue;
            merged.is_set[id] = true;
            merged.value[id] = record->values.value[id];
        }
    }
    return merged;
}

// Takes the records of every server, as only the path is compared.
void Lwm2mAttributes_RemovePath(ListHead* store, const Path& path) {
    for (Attributes& record : entries<Attributes>(*store)) {
        if (path.covers(record.path)) remove(&record);
    }
}

void Lwm2mAttributes_RemoveAll(ListHead* store) {
    for (Attributes& record : entries<Attributes>(*store)) remove(&record);
}

int Lwm2mCore_HandleWriteAttributes(const Call& call) {
    Lwm2mCoreContext* context = call.context;
    const auto [object, instance, resource] = call.path;
    const std::string text = call.path_text + std::string(call.request.query);
    AGENT_TRACE(LOG, "WriteAttributes request: %s", text.c_str());
    const int access = call.check_access(kMayRead);
    if (access != kOk) return access;
    if (definition_is_executable(context->definitions, object, resource) == 1) {
        AGENT_TRACE(ERROR, "Write attributes cannot be set on an executable resource: %s",
                    text.c_str());
        return kNotAllowed;
    }
    if (!Lwm2mCore_InstanceExists(context, object, instance, resource)) return kNotFound;

    // Works on a copy. The record is touched only after the whole query is understood and
    // consistent, so a bad request leaves the earlier attributes as they were.
    Wish wish{Lwm2mAttributes_Collect(context->attributes, call.short_server_id, call.path, false)};
    if (!wish.take(call.request.query) || !are_consistent(call, wish.values)) return kBadRequest;
    Attributes* record = Lwm2mAttributes_Get(context->attributes, call.short_server_id, call.path);
    if (record == nullptr) return kInternalError;
    record->values = wish.values;
    // A record with nothing set is not kept. `record` must not be used after this line.
    if (std::ranges::count(wish.values.is_set, true) == 0) remove(record);
    if (wish.cancels) Lwm2m_CancelObserve(context, call.request.source, call.path);
    Lwm2m_WeighHeldBack(context, call.path);
    return kChanged;
}
