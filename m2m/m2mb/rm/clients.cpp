#include "m2m/m2mb/rm/clients.h"

#include "core/kernel/module/module.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/os/system.h"
#include "m2m/m2mb/rm/support.h"
#include "platform/modules/modules.h"

namespace {

using Client = M2MB_RM_CLIENT_T;
using Pair = M2MB_RM_PAIR_T;

constexpr std::uint32_t kNewClient = 1;
constexpr std::uint32_t kRegistrationKey = 3;
constexpr int kMostClients = 16;  // of a module, whose library needs one

const M2MB_RM_FAMILY_T* g_rows[M2MB_FAMILIES];
M2MB_LIST_T* g_clients;
M2MB_LIST_T* g_providers;  // {family, client}

std::uint32_t word(const Client* client) { return reinterpret_cast<std::uint32_t>(client); }

template <typename T>
T* item(const M2MB_LIST_NODE_T* node) {
    return static_cast<T*>(node->item);
}

void forget_providers(const Client& client) {
    const m2mb::Lock lock(rm::clients_mutex);
    while (rm::remove_pair(&g_providers, &Pair::other, word(&client))) {
    }
    if (g_clients == nullptr) return;
    for (const auto* node = g_clients->first; node != nullptr; node = node->next) {
        for (auto& family : item<Client>(node)->families) {
            rm::remove_pair(&family.askers, &Pair::one, word(&client));
        }
    }
}

void free_if_unused(Client* client) {
    {
        const m2mb::Lock lock(rm::clients_mutex);
        const int index = m2mb_FindItemInList(g_clients, client);
        if (index < 0) return;  // somebody else does it
        if (!client->ended || client->requests != 0 || client->events != 0) return;
        m2mb_PullItemFromList(g_clients, index);
    }
    forget_providers(*client);  // its last request may have added to them
    m2mb_rm_handle_destroyAll(*client);
    for (auto& family : client->families) m2mb_DestroyList(&family.askers);
    m2mb_os_free(client);
}

// With the mutex held.
template <typename Use>
void for_each_client(Use use) {
    const auto* node = g_clients != nullptr ? g_clients->first : nullptr;
    for (; node != nullptr; node = node->next) use(*item<Client>(node));
}

template <typename Use>
void for_each_handle(Use use) {
    for_each_client([&](const Client& client) {
        for (const rm::Handle* one = client.handles; one != nullptr; one = one->older) {
            use(client, *one);
        }
    });
}

bool may_join(std::uint32_t module) {
    const m2mb::Lock lock(rm::clients_mutex);
    int count = 0;
    for_each_client([&](const Client& one) { count += one.module == module; });
    return module == 0 || count < kMostClients;
}

Client* next_of_module(std::uint32_t module, const Client* last) {
    const m2mb::Lock lock(rm::clients_mutex);
    if (g_clients == nullptr) return nullptr;
    bool passed = last == nullptr;
    for (const auto* node = g_clients->first; node != nullptr; node = node->next) {
        auto* client = item<Client>(node);
        if (passed && client->module == module) return client;
        passed = passed || client == last;
    }
    return nullptr;
}

// When it comes again for a module, all threads of that module have ended. Until then a request
// that is under way keeps the objects that it works with.
void module_ended(std::uint32_t module) {
    Client* client = next_of_module(module, nullptr);
    while (client != nullptr) {
        if (client->ended) client->requests = 0;
        client->ended = true;
        ++client->events;  // it stays until its successor is known
        rm::drop_waiting(*client);
        forget_providers(*client);
        if (client->requests == 0) m2mb_rm_handle_destroyAll(*client);
        Client* next = next_of_module(module, client);
        rm::let_go(client, &Client::events);
        client = next;
    }
}

}  // namespace

namespace rm {

M2MB_OS_MTX_T* clients_mutex;
M2MB_OS_MTX_T* requests_mutex;

bool start_clients() {
    clients_mutex = m2mb::make_mutex("rmClients");
    requests_mutex = m2mb::make_mutex("rmRequests");
    kron_module_on_end(module_ended);
    modules::on_unload([](const modules::Instance& instance) { module_ended(instance.id); });
    return clients_mutex != nullptr && requests_mutex != nullptr;
}

const M2MB_RM_FAMILY_T* row(std::uint32_t family) { return g_rows[family]; }

bool add_pair(M2MB_LIST_T** pairs, Pair pair) {
    auto made = m2mb::make<Pair>();
    if (made == nullptr) return false;
    *made = pair;
    if (*pairs == nullptr) *pairs = m2mb_CreateList(M2MB_LIST_OWNER | M2MB_LIST_NO_MUTEX, nullptr);
    if (*pairs == nullptr || m2mb_AddItemIntoList(*pairs, made.get()) < 0) return false;
    made.release();
    return true;
}

const Pair* find_pair(const M2MB_LIST_T* pairs, Word word, std::uint32_t value) {
    const auto* node = pairs != nullptr ? pairs->first : nullptr;
    while (node != nullptr && item<Pair>(node)->*word != value) node = node->next;
    return node != nullptr ? item<Pair>(node) : nullptr;
}

bool remove_pair(M2MB_LIST_T** pairs, Word word, std::uint32_t value) {
    if (*pairs == nullptr) return false;
    int index = 0;
    for (const auto* node = (*pairs)->first; node != nullptr; node = node->next, ++index) {
        if (item<Pair>(node)->*word != value) continue;
        if (m2mb_DeleteItemFromList(*pairs, index) == 0) m2mb_DestroyList(pairs);
        return true;
    }
    return false;
}

bool is_live(const Client* client) {
    return m2mb_FindItemInList(g_clients, client) >= 0 && !client->ended;
}

bool hold(Client* client, std::uint32_t Client::*count) {
    const m2mb::Lock lock(clients_mutex);
    if (!is_live(client)) return false;
    ++(client->*count);
    return true;
}

void let_go(Client* client, std::uint32_t Client::*count) {
    --(client->*count);
    if (client->ended) free_if_unused(client);
}

std::uint32_t count_handles(std::uint32_t module) {
    std::uint32_t held = 0;
    for_each_handle([&](const Client& client, const Handle&) { held += client.module == module; });
    return held;
}

Held count_handles(std::uint32_t module, const HandleKind& kind) {
    Held held{};
    for_each_handle([&](const Client& client, const Handle& one) {
        if (one.kind != &kind) return;
        ++held.by_all;
        if (client.module == module) ++held.by_module;
    });
    return held;
}

bool may_use(std::uint32_t module, const void* address, std::uint32_t size, bool writes) {
    if (module == 0) return address != nullptr;
    return modules::may_access(module, reinterpret_cast<std::uint32_t>(address), size,
                               writes ? modules::Access::kWrite : modules::Access::kRead);
}

}  // namespace rm

int m2mb_rm_handle_count(const Client* client, std::uint32_t family, std::uint32_t mask,
                         std::uint32_t bits) {
    const m2mb::Lock lock(rm::clients_mutex);
    int count = 0;
    for_each_handle([&](const Client& owner, const rm::Handle& one) {
        const bool is_own =
            &owner == client || (client->module != 0 && owner.module == client->module);
        count += is_own && one.family == family && (one.internal & mask) == bits;
    });
    return count;
}

void m2mb_rm_register_family(std::uint32_t family, const M2MB_RM_FAMILY_T& row) {
    g_rows[family] = &row;
}

int m2mb_rm_isClient(const Client* client) {
    const m2mb::Lock lock(rm::clients_mutex);
    return rm::is_live(client);
}

int m2mb_rm_clientAdd(Client* client) {
    const m2mb::Lock lock(rm::clients_mutex);
    if (g_clients == nullptr) g_clients = m2mb_CreateList(M2MB_LIST_NO_MUTEX, nullptr);
    return g_clients != nullptr && m2mb_AddItemIntoList(g_clients, client) >= 0;
}

Client* _m2mb_rm_clientRegister(std::uint32_t client, std::uint32_t key) {
    auto* const refused = reinterpret_cast<Client*>(kNewClient);
    if (client != kNewClient || key != kRegistrationKey) return refused;
    const std::uint32_t module = modules::current();
    auto made = may_join(module) && os::module_may_keep(0) ? m2mb::make<Client>() : nullptr;
    if (made == nullptr) return refused;
    made->module = module;
    return m2mb_rm_clientAdd(made.get()) != 0 ? made.release() : refused;
}

int _m2mb_rm_familyProviderAdd(std::uint32_t family, Client* client) {
    const m2mb::Lock lock(rm::clients_mutex);
    return rm::add_pair(&g_providers, {family, word(client)});
}

Client* _m2mb_rm_familyProvider(std::uint32_t family) {
    if (g_providers == nullptr) return nullptr;
    const m2mb::Lock lock(rm::clients_mutex);
    const Pair* pair = rm::find_pair(g_providers, &Pair::one, family);
    return pair != nullptr ? reinterpret_cast<Client*>(pair->other) : nullptr;
}
