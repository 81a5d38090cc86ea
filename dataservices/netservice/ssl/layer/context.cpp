// The tables of objects and connections, and the random handles under which they are known.
#include <algorithm>
#include <array>

#include "core/debugtools/err.h"
#include "core/kernel/dxi/module_access.h"
#include "core/kernel/dxi/places.h"
#include "core/securemsm/random/random.h"
#include "dataservices/netservice/port/hooks.h"
#include "dataservices/netservice/ssl/layer/inner.h"

using namespace ssl;

namespace {

constexpr std::uint16_t kClientFragment = 1024;
constexpr std::uint32_t kRoleBits = 3;

template <typename T, unsigned Size>
struct Table {
    struct Slot {
        std::uint32_t handle = 0;  // 0: free
        Shared<T> record;
        std::uint32_t module = 0;  // whose it is; 0: the firmware's
    };

    Slot* slot_of(std::uint32_t handle) {
        const auto found = std::ranges::find(slots, handle, &Slot::handle);
        return found != slots.end() ? &*found : nullptr;
    }
    // Whichever service it goes through, a module's request runs in its own thread.
    Slot* free_slot() {
        constexpr dxi::Places kOfModules{.most = kMostOfModule, .of_all = Size - kKeptForFirmware};
        const bool has_room = kOfModules.has_room_for(dxi_calling_module(), slots, &Slot::module);
        return has_room ? slot_of(0) : nullptr;
    }
    Shared<T> find(std::uint32_t handle) {
        const Slot* slot = slot_of(handle);
        return slot != nullptr ? slot->record : nullptr;
    }
    void release(std::uint32_t handle) {
        if (Slot* slot = slot_of(handle)) *slot = {};
    }

    std::array<Slot, Size> slots;
};

struct Context {
    Table<Object, kMostObjects> objects;
    Table<Connection, kMostConnections> connections;
};

Context* g_context;

// A handle that the table does not hold; 0 when the generator fails.
template <typename Table>
std::uint32_t ssl_random_handle_new(Table& table) {
    return net::draw_handle([&](std::uint32_t drawn) { return table.slot_of(drawn) != nullptr; });
}

template <typename T, unsigned Size>
auto* free_slot(Table<T, Size>& table) {
    auto* slot = table.free_slot();
    if (slot == nullptr) MSG(kMsgError, "Random ID-Mapping is full!!! %d\n", Size);
    return slot;
}

int random_words(void* buffer, std::uint32_t length) {
    if (buffer == nullptr || length == 0 || length % sizeof(std::uint32_t) != 0) {
        ERR_FATAL("ssl_random", __LINE__, buffer, length, 0);
    }
    return secure_random_bytes(length, buffer);
}

heap::Owner<Connection> make_connection(const Shared<Object>& object, Protocol protocol) {
    heap::Owner<Connection> con = heap::make<Connection>();
    if (con == nullptr) return nullptr;
    con->object = object;
    con->protocol = protocol;
    con->is_dtls() ? MSG(kMsgLow, "ssl_DTLS_createCon") : MSG(kMsgLow, "ssl_createCon ");
    const auto transport = con->is_dtls() ? tls::Transport::kDatagrams : tls::Transport::kStream;
    con->kit = tls::Connection::create(object->kit, transport, random_words);
    if (con->kit == nullptr) return nullptr;

    con->negotiates_fragment = object->is_client() && !con->is_dtls();
    con->max_fragment = con->is_dtls()        ? path_default_fragment(*con)
                        : object->is_client() ? kClientFragment
                                              : tls::kLongestFragment;
    return con;
}

int init_failed() {
    MSG(kMsgError, "SSL: Init failed\n");
    return kFailed;
}

}  // namespace

Shared<Object> ssl::find_object(ssl_obj_hndl handle) {
    const net::Locked locked(net::kSslLock);
    return g_context != nullptr ? g_context->objects.find(handle) : nullptr;
}

// Without the SSL lock: a slot is filled and emptied in one step.
Shared<Connection> ssl::find_connection(ssl_con_hndl handle) {
    return g_context != nullptr ? g_context->connections.find(handle) : nullptr;
}

void ssl::release_connection(ssl_con_hndl handle) {
    const net::Locked locked(net::kSslLock);
    g_context->connections.release(handle);
}

int SSL_init() {
    if (g_context != nullptr) {
        for (const auto& slot : g_context->connections.slots) SSL_shutdown(slot.handle);
        for (const auto& slot : g_context->objects.slots) SSL_obj_free(slot.handle);
        return kOk;
    }
    heap::Owner<Context> context = heap::make<Context>();
    if (context == nullptr) {
        MSG(kMsgError, "SSL: obj context allocation failed\n");
        return init_failed();
    }
    secure_random_u32();  // seeds the generator while nobody waits for the stack
    if (ssl_store_init() != kOk) {
        MSG(kMsgError, "SSL Cert Store Init failed");
        return init_failed();
    }
    g_context = context.release();
    return kOk;
}

ssl_obj_hndl SSL_obj_new(std::uint32_t role) {
    const net::Locked locked(net::kSslLock);
    MSG(kMsgLow, "SSL_obj_new ");
    auto* slot = g_context != nullptr ? free_slot(g_context->objects) : nullptr;
    if (slot == nullptr) return 0;
    const ssl_obj_hndl handle = ssl_random_handle_new(g_context->objects);
    if (handle == 0) {
        MSG(kMsgError, "SSL_obj_new failure, not get random object handle ");
        return 0;
    }
    MSG(kMsgLow, "ssl_constructor ");
    role &= kRoleBits;
    if (role != kServer && role != kClient) return 0;
    heap::Owner<Object> object = heap::make<Object>(static_cast<tls::Role>(role));
    if (object == nullptr) return 0;
    *slot = {handle, object.release(), dxi_calling_module()};
    return handle;
}

int SSL_obj_free(ssl_obj_hndl object) {
    const net::Locked locked(net::kSslLock);
    if (g_context != nullptr) g_context->objects.release(object);
    return kOk;
}

ssl_con_hndl SSL_con_new(ssl_obj_hndl object_handle, std::uint8_t protocol) {
    MSG(kMsgLow, "SSL_con_new ");
    const net::Locked locked(net::kSslLock);
    const Shared<Object> object = find_object(object_handle);
    auto* slot = object ? free_slot(g_context->connections) : nullptr;
    if (slot == nullptr) return 0;
    if (protocol != kTls && protocol != kDtls) {
        MSG(kMsgError, "SSL_con_new failure, invalid protocol");
        return 0;
    }
    const ssl_con_hndl handle = ssl_random_handle_new(g_context->connections);
    if (handle == 0) {
        MSG(kMsgError, "SSL_con_new failure, not get random object handle ");
        return 0;
    }
    heap::Owner<Connection> con = make_connection(object, static_cast<Protocol>(protocol));
    if (con == nullptr) return 0;
    *slot = {handle, con.release(), dxi_calling_module()};
    return handle;
}
