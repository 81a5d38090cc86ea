/*
 * Keeps the contexts in a fixed table of places, each object built in vault memory by placement
 * new. The remainder of an id gives its place, and the lookup then compares the whole id, so an id
 * whose context was freed finds nothing, even once the place is in use again.
 */
#include "platform/secure/cryptoapp/contexts.h"

#include <algorithm>
#include <new>

#include "platform/secure/tabase/tabase.h"

namespace cryptoapp {
namespace {

using icrypto::kMostContexts;

// An id is the place, and above it a count that keeps a stale id from finding a newer context.
struct Place {
    std::uint32_t id;
    Context* context;
};
constinit Place g_places[kMostContexts] = {};
constinit std::uint32_t g_count = 0;

}  // namespace

Context* new_context(std::uint32_t* id) {
    Place* place = std::ranges::find(g_places, nullptr, &Place::context);
    void* memory = place != std::end(g_places) ? vault_malloc(sizeof(Context)) : nullptr;
    if (memory == nullptr) return nullptr;
    // The count runs from 1 to its limit and then starts again at 1, so the id neither overflows
    // nor becomes 0, which marks an empty place.
    g_count = g_count % (UINT32_MAX / kMostContexts - 1) + 1;
    *id = g_count * kMostContexts + (place - g_places);
    *place = {*id, new (memory) Context};
    return place->context;
}

Context* find_context(std::uint32_t id) {
    const Place& place = g_places[id % kMostContexts];
    return place.id == id ? place.context : nullptr;
}

void free_context(std::uint32_t id) {
    Context* context = find_context(id);
    if (context == nullptr) return;
    context->~Context();
    vault_free(context);
    g_places[id % kMostContexts] = {};
}

void free_contexts() {
    for (const Place& place : g_places) free_context(place.id);
}

}  // namespace cryptoapp
