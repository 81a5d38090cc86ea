// What goes on when names appear: lists of them, and aliases.
#include "core/power/npa/names.h"

using namespace npa;

namespace {

// Names before `next` are created, except that the last of them may still be awaited. The array
// and its strings are not copied, so they must last until the callback.
struct ListWait {
    const char* const* names;
    std::uint32_t count;
    std::uint32_t next;
    npa_callback callback;
    void* context;
};

struct AliasWait {
    const char* resource;
    const char* alias;
    npa_callback callback;
    void* context;
};
// Both kinds of record come from the one pool of `kRecordSize` places.
static_assert(sizeof(ListWait) <= kRecordSize && sizeof(AliasWait) <= kRecordSize);

// Runs directly at first, then as the callback of a missing name. `next` moves on before the wait,
// so the next run goes on behind that name: with only the second of three missing, it waits with
// `next` at 2 and then looks at the third alone.
void wait_for_rest(void* context, std::uint32_t, void*, std::uint32_t) {
    auto* wait = static_cast<ListWait*>(context);
    while (wait->next < wait->count) {
        const char* name = wait->names[wait->next++];
        if (!is_created(name)) return npa_resource_available_cb(name, wait_for_rest, wait);
    }
    // Copied out and freed first, so the callback can wait for other names and take this place
    // again.
    const ListWait done = *wait;
    core_pool_free(&framework.records, wait);
    done.callback(done.context, 0, const_cast<const char**>(done.names), done.count);
}

void finish_alias(void* context, std::uint32_t, void*, std::uint32_t) {
    auto* wait = static_cast<AliasWait*>(context);
    const AliasWait done = *wait;
    core_pool_free(&framework.records, wait);
    // The alias must lead to the resource before the callback hears of it.
    link_name(done.alias, find_created(done.resource));
    tell(done.callback, done.context, done.alias);
    log(framework.log, "\tend npa_alias_resource (resource: \"%s\") (alias: \"%s\")", done.resource,
        done.alias);
    tell_waiting();
}

}  // namespace

void npa_resources_available(const char* const* names, std::uint32_t count, npa_callback callback,
                             void* context) {
    if (names == nullptr || count == 0 || callback == nullptr) {
        ERR_FATAL("npa_graph.c", __LINE__, names, count, callback);
    }
    wait_for_rest(make(framework.records, ListWait{names, count, 0, callback, context}), 0, nullptr,
                  0);
}

void npa_alias_resource(const char* resource, const char* alias, npa_callback callback,
                        void* context) {
    log(framework.log, "npa_alias_resource (resource: \"%s\") (alias: \"%s\")", resource, alias);
    // The alias is claimed now, even if the resource comes later, so a refused claim stops here
    // and not at some later creation.
    if (claim_name(alias, &alias_node) == nullptr) ERR_FATAL("npa_graph.c", __LINE__, alias, 0, 0);
    AliasWait* wait = make(framework.records, AliasWait{resource, alias, callback, context});
    npa_resource_available_cb(resource, finish_alias, wait);
}
