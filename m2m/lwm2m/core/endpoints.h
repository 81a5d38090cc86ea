// The paths that an agent serves, and the texts of paths and queries.
#pragma once

#include <optional>
#include <string_view>

#include "m2m/lwm2m/base/list.h"
#include "m2m/lwm2m/core/request.h"

namespace lwm2m {

// -1 ends it.
struct Path {
    int object = -1;
    int instance = -1;
    int resource = -1;

    int depth() const { return object < 0 ? 0 : instance < 0 ? 1 : resource < 0 ? 2 : 3; }
    // Whether `other` is the same or lies below it.
    bool covers(const Path& other) const {
        return object == other.object && (instance < 0 || instance == other.instance) &&
               (resource < 0 || resource == other.resource);
    }
    bool operator==(const Path&) const = default;
};

inline ResourcePath resource_path(const Path& path, int resource_instance) {
    return {static_cast<std::uint16_t>(path.object), static_cast<std::uint16_t>(path.instance),
            static_cast<std::uint16_t>(path.resource),
            static_cast<std::uint16_t>(resource_instance)};
}

// "/" and up to three numbers of five digits at most. Nothing for any other text.
std::optional<Path> parse_path(std::string_view text);

struct Endpoint : ListHead {
    char path[20];
    RequestHandler handler;
};

// Every resource has an endpoint, so they are spread over several lists by their paths.
struct EndpointList {
    ListHead buckets[64];
};

struct QueryPair {
    char* key;
    char* value;  // null when there is no "=", or nothing behind it
};

}  // namespace lwm2m

// Of a path that holds a "-", only what stands before it counts. Adding one that is there already
// changes nothing, and is success.
int Lwm2mEndpoint_Add(lwm2m::EndpointList* list, std::string_view path,
                      lwm2m::RequestHandler handler);
const lwm2m::Endpoint* Lwm2mEndpoint_Find(const lwm2m::EndpointList* list, std::string_view path);
// The path's own, or that of its nearest parent.
const lwm2m::Endpoint* Lwm2mEndpoint_FindNearest(const lwm2m::EndpointList* list,
                                                 std::string_view path);
int Lwm2mEndpoint_Remove(lwm2m::EndpointList* list, std::string_view path);
void Lwm2mEndpoint_FreeList(lwm2m::EndpointList* list);

// To the context's list; the transport is told.
int Lwm2mCore_AddEndpoint(Lwm2mCoreContext* context, const char* path,
                          lwm2m::RequestHandler handler);
int Lwm2mCore_RemoveEndpoint(Lwm2mCoreContext* context, const char* path);

// "3/0/1", "3/0" or "3". Good until the task's next call.
const char* Lwm2m_PathToText(int object, int instance, int resource);

// Splits at every "&" and "?". Null when there is no pair, or no memory.
lwm2m::QueryPair* Lwm2mCore_SplitUpQuery(std::string_view query, int* count);
void Lwm2mCore_FreeQueryPairs(lwm2m::QueryPair* pairs, int count);
