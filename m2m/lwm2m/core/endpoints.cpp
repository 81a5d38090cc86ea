#include "m2m/lwm2m/core/endpoints.h"

#include <algorithm>
#include <cstdio>
#include <functional>

#include "m2m/lwm2m/base/base.h"
#include "m2m/lwm2m/core/context.h"
#include "m2m/lwm2m/core/hooks.h"
#include "m2m/lwm2m/core/scan.h"
#include "m2m/m2mb/os/owned.h"

TRACE_SOURCE("lwm2m_endpoints", TC_LWM2M);

using namespace lwm2m;

namespace {

std::string_view before_dash(std::string_view path) { return path.substr(0, path.find('-')); }

std::size_t bucket_of(const EndpointList& list, std::string_view path) {
    return std::hash<std::string_view>{}(path) % std::size(list.buckets);
}

Endpoint* find_whole(const EndpointList& list, std::string_view path) {
    return find_entry<Endpoint>(list.buckets[bucket_of(list, path)],
                                [&](const Endpoint& endpoint) { return path == endpoint.path; });
}

// Empty when there is none left.
std::string_view take_piece(std::string_view* query) {
    constexpr std::string_view kSeparators = "&?";
    query->remove_prefix(std::min(query->find_first_not_of(kSeparators), query->size()));
    const std::string_view piece = query->substr(0, query->find_first_of(kSeparators));
    query->remove_prefix(piece.size());
    return piece;
}

char* copy_of(std::string_view text) { return brant_lwm2m_strdup(std::string(text).c_str()); }

bool split_piece(std::string_view piece, QueryPair* pair) {
    const std::string_view key = piece.substr(0, piece.find('='));
    const std::string_view value = piece.substr(std::min(key.size() + 1, piece.size()));
    pair->key = copy_of(key);
    if (!value.empty()) pair->value = copy_of(value);
    return pair->key != nullptr && (value.empty() || pair->value != nullptr);
}

}  // namespace

std::optional<Path> lwm2m::parse_path(std::string_view text) {
    constexpr std::size_t kMostDigits = 5;
    Path path;
    for (int* id : {&path.object, &path.instance, &path.resource}) {
        if (!take(&text, "/")) return std::nullopt;
        if (text.empty()) return path;
        const std::string_view digits = text.substr(0, text.find_first_not_of("0123456789"));
        if (digits.empty() || digits.size() > kMostDigits) return std::nullopt;
        *id = static_cast<int>(*take_number(&text));
        if (text.empty()) return path;
    }
    if (text != "/") return std::nullopt;
    return path;
}

int Lwm2mEndpoint_Add(EndpointList* list, std::string_view path, RequestHandler handler) {
    path = before_dash(path);
    if (find_whole(*list, path) != nullptr) return 0;
    Endpoint* endpoint =
        path.size() < sizeof(Endpoint::path) ? m2mb::make<Endpoint>().release() : nullptr;
    if (endpoint == nullptr) {
        AGENT_TRACE(ERROR, "Unable to allocate memory for Resource end point %s\n",
                    std::string(path).c_str());
        return kFailed;
    }
    copy_text(path, endpoint->path, sizeof endpoint->path);
    endpoint->handler = handler;
    ListHead_AddTail(endpoint, &list->buckets[bucket_of(*list, path)]);
    return 0;
}

const Endpoint* Lwm2mEndpoint_Find(const EndpointList* list, std::string_view path) {
    return find_whole(*list, before_dash(path));
}

const Endpoint* Lwm2mEndpoint_FindNearest(const EndpointList* list, std::string_view path) {
    for (;;) {
        if (const Endpoint* endpoint = find_whole(*list, path)) return endpoint;
        const std::size_t last = path.rfind('/');
        if (last == path.npos) return nullptr;
        path = path.substr(0, last);
    }
}

int Lwm2mEndpoint_Remove(EndpointList* list, std::string_view path) {
    Endpoint* endpoint = find_whole(*list, before_dash(path));
    if (endpoint == nullptr) return kFailed;
    ListHead_Remove(endpoint);
    m2mb_os_free(endpoint);
    return 0;
}

void Lwm2mEndpoint_FreeList(EndpointList* list) {
    for (ListHead& bucket : list->buckets) {
        for (Endpoint& endpoint : entries<Endpoint>(bucket)) m2mb_os_free(&endpoint);
        ListHead_Init(&bucket);
    }
}

int Lwm2mCore_AddEndpoint(Lwm2mCoreContext* context, const char* path, RequestHandler handler) {
    if (context == nullptr || Lwm2mEndpoint_Add(&context->endpoints, path, handler) != 0) {
        return kFailed;
    }
    return transport().coap_AddEndpointPath(path);
}

int Lwm2mCore_RemoveEndpoint(Lwm2mCoreContext* context, const char* path) {
    if (context == nullptr || Lwm2mEndpoint_Remove(&context->endpoints, path) != 0) return kFailed;
    return transport().coap_RemoveEndpointPath(path);
}

const char* Lwm2m_PathToText(int object, int instance, int resource) {
    auto& text = scratch().path_text;
    if (instance == -1) {
        std::snprintf(text, sizeof text, "%d", object);
    } else if (resource == -1) {
        std::snprintf(text, sizeof text, "%d/%d", object, instance);
    } else {
        std::snprintf(text, sizeof text, "%d/%d/%d", object, instance, resource);
    }
    return text;
}

QueryPair* Lwm2mCore_SplitUpQuery(std::string_view query, int* count) {
    int pieces = 0;
    for (std::string_view rest = query; !take_piece(&rest).empty();) ++pieces;
    *count = 0;
    if (pieces == 0) return nullptr;

    auto* pairs = static_cast<QueryPair*>(m2mb_os_calloc(pieces * sizeof(QueryPair)));
    bool is_whole = pairs != nullptr;
    for (int i = 0; is_whole && i < pieces; ++i) {
        is_whole = split_piece(take_piece(&query), &pairs[i]);
    }
    if (!is_whole) {
        AGENT_TRACE(ERROR, "Failed to allocate memory for Lwm2mCore_SplitUpQuery");
        Lwm2mCore_FreeQueryPairs(pairs, pieces);
        return nullptr;
    }
    *count = pieces;
    return pairs;
}

void Lwm2mCore_FreeQueryPairs(QueryPair* pairs, int count) {
    if (pairs == nullptr) return;
    for (const QueryPair& pair : std::span(pairs, count)) {
        if (pair.key != nullptr) m2mb_os_free(pair.key);
        if (pair.value != nullptr) m2mb_os_free(pair.value);
    }
    m2mb_os_free(pairs);
}
