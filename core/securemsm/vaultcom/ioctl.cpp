#include "core/securemsm/vaultcom/ioctl.h"

#include <algorithm>
#include <cstring>

#include "core/kernel/module/module.h"
#include "core/memory/owned.h"
#include "core/securemsm/objects/objects.h"
#include "core/securemsm/vaultcom/driver.h"
#include "core/services/msg/msg.h"
#include "core/storage/efs/efs.h"

namespace vaultcom {

constinit Driver driver;

namespace {

constexpr const char* kPools[] = {"DEFAULT_PHYSPOOL", "VAULTCOM_POOL"};

struct Memory {
    explicit Memory(std::uint32_t size) : buffer(size) {}

    kron_atomic_t references = 0;
    scm_buffer buffer;
};

std::uint32_t caller() { return kron_current_module().id; }

// ---- Objects of the table

void vaultcom_close(Client& client) {
    const Lock lock(driver.guard.mutex());
    client.calls = 1;  // this one
    if (client.kind == Client::kListener && !client.aborted) {
        vaultcom_unregister_listener(client, nullptr);
    }
    while (client.loads != 0) vaultcom_unload_app(client, nullptr);
}

template <typename Record>
std::int32_t count_references(void* context, std::uint32_t op, trix_arg*, trix_counts) {
    auto* record = static_cast<Record*>(context);
    if (op != kTrixRetain && op != kTrixRelease) return kTrixInvalid;
    if (op == kTrixRetain) {
        kron_atomic_inc(&record->references);
    } else if (kron_atomic_dec_return(&record->references) == 0) {
        if constexpr (std::is_same_v<Record, Client>) vaultcom_close(*record);
        heap::Destroy()(record);
    }
    return kTrixOk;
}

template <typename Record>
Record* as(const trix::Ref& object) {
    if (object.get().invoke != count_references<Record>) return nullptr;
    return static_cast<Record*>(object.get().context);
}

// Its id, or an error.
template <typename Record>
int enter(heap::Owner<Record> record) {
    if (record == nullptr) return kVaultcomNoMemory;
    std::int32_t id;
    if (const int failed = drv_obj_open(count_references<Record>, record.get(), caller(), &id)) {
        return failed;
    }
    record.release();
    return id;
}

template <typename Record>
int close(std::int32_t id) {
    if (as<Record>(drv_obj_of(caller(), id)) == nullptr) return kVaultcomBadRequest;
    return drv_obj_close(id, caller()) == 0 ? 0 : kVaultcomBadRequest;
}

// ---- Memory objects

int allocate(const void* record) {
    vaultcom_allocate_req request;
    if (const int failed = copy_record(request, record)) return failed;
    kron_mem_pool_t pool;
    if (request.pool >= std::size(kPools) ||
        kron_mem_pool_attach(kPools[request.pool], &pool) != 0) {
        MSG_ERROR("Invalid pool id: 0x%x", request.pool);
        return kVaultcomFailure;
    }
    auto memory = heap::make<Memory>(request.size);
    if (memory == nullptr || create_scm_buffer(memory->buffer, pool) != 0) return kVaultcomNoMemory;
    return enter(std::move(memory));
}

int memory_dispatch(const scm_buffer& buffer, std::uint32_t code, void* record) {
    if (code != kVaultcomReadFile) return kVaultcomBadRequest;
    vaultcom_read_file_req request;
    if (const int failed = copy_record(request, record)) return failed;
    if (request.offset > buffer.size || request.length > buffer.size - request.offset) {
        return kVaultcomNoMemory;
    }
    const int count =
        read_file(request.file, buffer.bytes().subspan(request.offset, request.length));
    if (count < 0) return kVaultcomImageFailed;
    request.count = count;
    return copy_to_caller(record, sizeof request, &request, sizeof request);
}

// ---- Clients

int get_version(Client&, void* record) {
    return copy_to_caller(record, sizeof driver.version, &driver.version, sizeof driver.version);
}

constexpr unsigned kFresh = Client::kFresh;
constexpr unsigned kApplication = Client::kApplication;
constexpr unsigned kListener = Client::kListener;

constexpr struct Row {
    std::uint32_t code;
    const char* name;
    unsigned kinds;  // of client that may ask for it
    int (*serve)(Client& client, void* record);
} kRows[] = {
    {kVaultcomLoadApp, "load app", kFresh | kApplication, vaultcom_load_app},
    {kVaultcomQueryApp, "app loaded query", kFresh | kApplication, vaultcom_query_app},
    {kVaultcomUnloadApp, "unload app", kApplication, vaultcom_unload_app},
    {kVaultcomRegisterListener, "reg lstnr", kFresh, vaultcom_register_listener},
    {kVaultcomUnregisterListener, "unreg lstnr", kListener, vaultcom_unregister_listener},
    {kVaultcomReceive, "receive", kListener, vaultcom_receive_req},
    {kVaultcomSendResponse, "send resp", kListener, vaultcom_reentrancy_send_resp},
    {kVaultcomGetVersion, "version", kFresh | kApplication | kListener, get_version},
};

int vaultcom_ioctl_dispatch(Client* client, std::uint32_t code, void* record) {
    if (client == nullptr) {
        MSG_ERROR("Invalid/uninitialized device handle\n");
        return kVaultcomFailure;
    }
    const Lock lock(driver.guard.mutex());
    if (client->aborted) {
        MSG(kMsgHigh, "Aborting vaultcom driver\n");
        return kVaultcomAborted;
    }
    const Row* row = std::ranges::find(kRows, code, &Row::code);
    if (row == std::end(kRows)) return kVaultcomBadRequest;
    if ((client->kind & row->kinds) == 0 || (row->kinds == kListener && client->id == 0)) {
        MSG_TEXT(kMsgError, "%s req: invalid handle (%d)\n", row->name, client->kind);
        return kVaultcomFailure;
    }
    ++client->calls;
    const int result = row->serve(*client, record);
    --client->calls;
    driver.guard.wake_all();
    return result;
}

// ---- The caller's memory

bool is_firmware_memory(std::uint32_t start, std::uint32_t size) {
    return kron_addr_is_privileged(start) && kron_addr_is_privileged(start + size - 1);
}

int copy(void* to, std::uint32_t to_size, const void* from, std::uint32_t from_size,
         bool to_caller) {
    if (to == nullptr || from == nullptr) return kVaultcomBadRange;
    if (to_size == 0 && from_size == 0) return 0;
    const auto target = reinterpret_cast<std::uint32_t>(to);
    const auto source = reinterpret_cast<std::uint32_t>(from);
    const bool sound = to_size != 0 && from_size != 0 && to_size - 1 <= UINT32_MAX - target &&
                       from_size - 1 <= UINT32_MAX - source;
    if (!sound || target - source < from_size || source - target < to_size)
        return kVaultcomBadRange;

    const kron_module module = kron_current_module();
    if (module.id != 0 && module.memory_size == 0) return kVaultcomBadRequest;
    if (((module.id == 0 || !to_caller) && !is_firmware_memory(target, to_size)) ||
        ((module.id == 0 || to_caller) && !is_firmware_memory(source, from_size))) {
        return kVaultcomForeignRange;
    }
    const std::uint32_t size = std::min(to_size, from_size);
    return to_caller ? kron_copy_to_user(to, to_size, from, size)
                     : kron_copy_from_user(to, to_size, from, size);
}

}  // namespace

trix::Ref find_memory(std::int32_t id) {
    trix::Ref object = drv_obj_of(caller(), id);
    return as<Memory>(object) != nullptr ? std::move(object) : trix::Ref();
}

const scm_buffer& buffer_of(const trix::Ref& memory) { return as<Memory>(memory)->buffer; }

int read_file(int file, std::span<std::uint8_t> buffer) {
    std::size_t done = 0;
    while (done < buffer.size()) {
        const int count = efs_read(file, &buffer[done], buffer.size() - done);
        if (count < 0) return -1;
        if (count == 0) break;
        done += count;
    }
    return done;
}

int copy_from_caller(void* to, std::uint32_t to_size, const void* from, std::uint32_t from_size) {
    return copy(to, to_size, from, from_size, false);
}

int copy_to_caller(void* to, std::uint32_t to_size, const void* from, std::uint32_t from_size) {
    return copy(to, to_size, from, from_size, true);
}

}  // namespace vaultcom

int vaultcom_ioctl(std::uint32_t request, std::int32_t id, void* record) {
    using namespace vaultcom;
    if (!driver.ready) return kVaultcomFailure;
    if (request == kVaultcomOpen) return enter(heap::make<Client>());
    if (request == kVaultcomClose) return close<Client>(id);
    if (request == kVaultcomAllocate) return allocate(record);
    if (request == kVaultcomFree) return close<Memory>(id);

    const trix::Ref object = drv_obj_of(caller(), id);
    if (Client* client = as<Client>(object))
        return vaultcom_ioctl_dispatch(client, request, record);
    if (Memory* memory = as<Memory>(object))
        return memory_dispatch(memory->buffer, request, record);
    return kVaultcomBadRequest;
}
