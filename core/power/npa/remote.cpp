/*
 * Turns a caller's definition into a node with one local resource as soon as the protocol that
 * carries its requests exists. The work runs through a chain of callbacks that share one
 * RemoteWait as their context: wait for kStarted, wait for the protocol, then query the protocol
 * resource. Its query function takes the record from the list `asked` and defines the node. The
 * last callback, `created`, frees the record, fills in the handle and tells the caller.
 */
#include "core/power/npa/remote.h"

#include <utility>

#include "core/power/npa/names.h"

using namespace npa;

namespace {

constexpr char kStarted[] = "/init/rpm";
constexpr std::uint32_t kPassThrough = 0x40;  // resource attribute until the node is created

// What is defined for the caller. Fits into a record of the resource pool.
struct Remote {
    npa_resource_definition resource;
    npa_node_definition node;
    npa_node_dependency protocol;
};
static_assert(sizeof(Remote) == 80 && sizeof(Remote) <= sizeof(npa_resource));

struct RemoteWait {
    RemoteWait* next;  // of those asked for
    Remote* remote;
    // The caller's own object: `created` writes the handle into it, so it must live until the
    // callback.
    npa_remote_definition* definition;
    std::uint32_t initial;
    npa_callback callback;
    void* context;
};
static_assert(sizeof(RemoteWait) <= kRecordSize);

// What protocol resources are being asked to define, perhaps by several threads.
RemoteWait* asked;

void ask_for(RemoteWait* wait) {
    CoreLock lock(framework.graph_lock);
    wait->next = std::exchange(asked, wait);
}

// Null when nobody has asked for it: `which` may be any pointer.
RemoteWait* take_asked(const void* which) {
    CoreLock lock(framework.graph_lock);
    // `link` points at the pointer to a record, so the head and later records are unlinked alike.
    // `which` is compared but never dereferenced.
    RemoteWait** link = &asked;
    while (*link != nullptr && *link != which) link = &(*link)->next;
    RemoteWait* wait = *link;
    if (wait != nullptr) *link = wait->next;
    return wait;
}

void check(const npa_remote_definition& definition) {
    const auto& [local, remote, protocol, plugin, driver, units, max, attributes, data, handle] =
        definition;
    if (local == nullptr || remote == nullptr || protocol == nullptr || plugin == nullptr ||
        units == nullptr || length(local) >= kNameSize) {
        ERR_FATAL("npa_remote.c", __LINE__, &definition, local, remote);
    }
    // make_remote gives a vector resource npa_identity_vector_plugin instead, so create hooks of
    // the caller's plugin would never run.
    const bool hooks = plugin->create != nullptr || plugin->create_with_data != nullptr;
    if (driver == npa_remote_vector && hooks) {
        ERR_FATAL("npa_remote.c", __LINE__, &definition, plugin, 0);
    }
}

Remote* make_remote(const npa_remote_definition& from) {
    Remote* remote = make(framework.resources, Remote{});
    // The driver is only compared by address here, to select the plugin and attributes; hand_over
    // replaces it.
    const bool vector = from.driver == npa_remote_vector;
    remote->resource = {.name = from.local_name,
                        .units = from.units,
                        .max = from.max,
                        .plugin = vector ? &npa_identity_vector_plugin : from.plugin,
                        .attributes = from.attributes | kNpaRemote,
                        .data = from.data};
    if (vector) remote->resource.attributes |= kNpaAlwaysCallDriver;
    if (from.driver == npa_remote_pass_through) remote->resource.attributes |= kPassThrough;
    remote->protocol.name = from.protocol;
    // The node points into its own record, so a Remote must not be copied or moved from here on.
    remote->node = {.name = from.remote_name,
                    .driver = from.driver,
                    .dependency_count = 1,
                    .dependencies = &remote->protocol,
                    .resource_count = 1,
                    .resources = &remote->resource};
    return remote;
}

void hand_over(void* context, std::uint32_t, void*, std::uint32_t) {
    auto* wait = static_cast<RemoteWait*>(context);
    Remote& remote = *wait->remote;
    npa_resource* protocol = find_created(remote.protocol.name);
    // Driver and query function must be in place before the query below, which defines the node.
    remote.node.driver = protocol->node->driver;
    remote.resource.query = protocol->definition->query;
    npa_query_result result{kNpaQueryPointer, 0, {.pointer = wait}};
    // The record has to be listed before the query, or take_asked finds nothing. After the query
    // it must not be read, since `created` may have freed it.
    ask_for(wait);
    const std::uint32_t status = npa_query_resource(protocol, kNpaNodeAttributes, &result);
    if (status != kNpaQueryOk) ERR_FATAL("npa_remote.c", __LINE__, wait, status, 0);
}

void wait_for_protocol(void* context, std::uint32_t, void*, std::uint32_t) {
    auto* wait = static_cast<RemoteWait*>(context);
    // The protocol is waited for only once kStarted is there, even if it exists earlier.
    npa_resource_available_cb(wait->remote->protocol.name, hand_over, wait);
}

void created(void* context, std::uint32_t, void*, std::uint32_t) {
    auto* wait = static_cast<RemoteWait*>(context);
    // Copied because the record goes back to the pool before the caller is told.
    const RemoteWait done = *wait;
    core_pool_free(&framework.records, wait);
    done.remote->resource.attributes &= ~kPassThrough;
    // Filled in before the callback, which may use the handle.
    done.definition->handle = done.remote->resource.handle;
    tell(done.callback, done.context, done.definition->local_name);
}

}  // namespace

std::uint32_t npa_remote_pass_through(npa_resource*, npa_client*, std::uint32_t state) {
    return state;
}

std::uint32_t npa_remote_vector(npa_resource*, npa_client*, std::uint32_t state) { return state; }

void npa_remote_define_resource_cb(npa_remote_definition* definition, std::uint32_t initial,
                                   npa_callback callback, void* context) {
    check(*definition);
    log(framework.log,
        "npa_remote_define_resource_cb (handle: 0x%08x) (local name: \"%s\") (remote name: "
        "\"%s\") (protocol: \"%s\") ",
        definition, definition->local_name, definition->remote_name, definition->protocol);
    Remote* remote = make_remote(*definition);
    log(framework.log, "\tnode (handle: 0x%08x) (name: \"%s\") requires protocol \"%s\" ",
        &remote->node, definition->remote_name, definition->protocol);
    RemoteWait* wait = make(framework.records,
                            RemoteWait{nullptr, remote, definition, initial, callback, context});
    npa_resource_available_cb(kStarted, wait_for_protocol, wait);
}

std::uint32_t npa_remote_protocol_query(npa_resource*, std::uint32_t id, npa_query_result* result) {
    // Remote resources have this function too, and their attributes may be read by anybody.
    RemoteWait* wait = id == kNpaNodeAttributes ? take_asked(result->pointer) : nullptr;
    // Anybody else's question goes on to framework_answer, which gives the attributes.
    if (wait == nullptr) return kNpaQueryUnsupported;
    // A copy, as `created` frees the record and may do so before npa_define_node returns.
    const std::uint32_t initial = wait->initial;
    npa_define_node(&wait->remote->node, &initial, created, wait);
    return kNpaQueryOk;
}
