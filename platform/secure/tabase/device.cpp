#include "platform/secure/tabase/device.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstring>
#include <map>
#include <string>

#include "platform/secure/tabase/crypto.h"
#include "platform/secure/tabase/library.h"
#include "platform/secure/tabase/testing.h"

namespace {

constexpr std::string_view kDeviceKdfLabel = "crypto object: device key";

tabase_bandwidth g_bandwidth;

// What the key application asks for.
std::map<std::string, std::uint32_t>& properties() {
    static auto& all = *new std::map<std::string, std::uint32_t>{
        {"enable_set_bandwidth", 1},
        {"enable_spu_default", 0},
        {"enable_throttle_iterations", 0},
        {"use_128_256", 256},
    };
    return all;
}

std::int32_t crypto_invoke(void*, std::uint32_t op, trix_arg* args, trix_counts counts) {
    op &= kTrixOpMask;
    if (op == kTrixRetain || op == kTrixRelease) return kTrixOk;
    if (op != kVaultDeviceKdf || counts != trix_counts_pack(1, 1, 0, 0)) return kTrixInvalid;
    return vault_kdf(nullptr, 0, kDeviceKdfLabel.data(), kDeviceKdfLabel.size(), args[0].b.addr,
                     args[0].b.size, args[1].b.addr, args[1].b.size);
}

// `transfer` gets the open file and answers whether it succeeded.
template <typename Transfer>
int with_sectors(std::uint32_t first, std::uint32_t count, const void* buffer, Transfer transfer) {
    if (buffer == nullptr || first > kVaultSectors || count > kVaultSectors - first) {
        return kVaultBadArgument;
    }
    const char* store = tabase::host().store;
    if (store == nullptr) return kVaultFailure;
    ::mkdir(store, 0700);
    const std::string path = std::string(store) + "/sectors";
    const int file = ::open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
    if (file < 0) return kVaultFailure;
    const bool done = transfer(file, count * kVaultSectorBytes, first * kVaultSectorBytes);
    ::close(file);
    return done ? 0 : kVaultFailure;
}

}  // namespace

int vault_open(std::uint32_t class_id, trix_object* object) {
    if (class_id != kVaultCryptoClass || object == nullptr) return kVaultBadArgument;
    *object = {crypto_invoke, nullptr};
    return 0;
}

int vault_cfg_getpropval(const char* name, std::uint32_t name_length, std::uint32_t,
                         vault_property* property, std::uint32_t room, std::uint32_t* length) {
    if (name == nullptr || name_length == 0 || property == nullptr || room < sizeof *property ||
        length == nullptr) {
        return kVaultBadArgument;
    }
    *length = 0;
    const auto found = properties().find(std::string(name, name_length - 1));
    if (found == properties().end()) return kVaultFailure;
    *property = {0, sizeof found->second, found->second};
    *length = sizeof *property;
    return 0;
}

int vault_set_bandwidth(const char*, std::uint32_t, std::uint32_t, std::uint32_t level,
                        std::uint32_t) {
    if (level > g_bandwidth.level) ++g_bandwidth.times_raised;
    g_bandwidth.level = level;
    return 0;
}

int vault_stor_read_sectors(std::uint32_t first, std::uint32_t count, void* buffer) {
    return with_sectors(first, count, buffer, [&](int file, std::size_t length, off_t offset) {
        std::memset(buffer, 0, length);
        return ::pread(file, buffer, length, offset) >= 0;
    });
}

int vault_stor_write_sectors(std::uint32_t first, std::uint32_t count, const void* buffer) {
    return with_sectors(first, count, buffer, [&](int file, ssize_t length, off_t offset) {
        return ::pwrite(file, buffer, length, offset) == length && ::fsync(file) == 0;
    });
}

int vault_prepare_shared_buf_for_nosecure_read(void*, std::size_t) { return 0; }
int vault_deregister_shared_buffer(void*) { return 0; }

void tabase_set_property(const char* name, std::uint32_t value) { properties()[name] = value; }
const tabase_bandwidth* tabase_get_bandwidth() { return &g_bandwidth; }
