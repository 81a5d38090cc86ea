// Reading a resource without a request.
#pragma once

#include <cstdint>

#include "core/power/npa/resource.h"

enum npa_query_type : std::uint32_t {
    kNpaQueryState = 0,
    kNpaQueryAttributes = 1,
    kNpaQueryPointer = 3,
    kNpaQueryVector = 5,
};

struct npa_query_result {
    std::uint32_t type;
    std::uint32_t reserved;
    union {
        std::uint32_t value;
        void* pointer;
        std::uint32_t* vector;
    };
};
static_assert(sizeof(npa_query_result) == 12);

enum npa_query_status : std::uint32_t {
    kNpaQueryOk = 0,
    kNpaQueryUnsupported = 1,  // also: a marker
    kNpaQueryUnknown = 2,      // no such resource
    kNpaQueryNoResult = 3,     // `result` is null
};

// What every resource answers; drivers have identifiers of their own from 4096 on.
enum npa_query_id : std::uint32_t {
    kNpaActiveState = 0,
    kNpaClientRequest = 1,  // of a client only
    kNpaActiveMax = 2,
    kNpaMax = 3,
    kNpaDisabled = 4,
    kNpaRequestState = 6,
    kNpaResourceAttributes = 1024,
    kNpaNodeAttributes = 1025,
};

std::uint32_t npa_query_by_name(const char* name, std::uint32_t id, npa_query_result* result);
std::uint32_t npa_query_by_client(npa_client* client, std::uint32_t id, npa_query_result* result);
std::uint32_t npa_query_by_event(struct npa_event* event, std::uint32_t id,
                                 npa_query_result* result);
std::uint32_t npa_query_resource(npa_resource* resource, std::uint32_t id,
                                 npa_query_result* result);
std::uint32_t npa_query_by_link(npa_link* link, std::uint32_t id, npa_query_result* result);
