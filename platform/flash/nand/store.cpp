#include <fcntl.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstring>
#include <memory>
#include <span>

#include "platform/flash/nand/layout.h"
#include "platform/flash/nand/nand.h"
#include "platform/hw/reset.h"
#include "platform/log/log.h"

namespace nand {
namespace {

struct Store {
    std::string flash;  // the flash folder
    int folder;         // DIR/nand, or -1
    Layout layout;
    std::map<std::string, std::unique_ptr<Partition>> open;
};

void complain(const std::string& what) {
    log_line("flash %s: %s", what.c_str(), std::strerror(errno));
}

// The folder and the files in it are no links to somewhere else.
int open_folder(const std::string& flash) {
    constexpr int kFolder = O_RDONLY | O_DIRECTORY | O_CLOEXEC;
    const int above = ::open(flash.c_str(), kFolder);
    if (above < 0) return -1;
    if (::mkdirat(above, "nand", 0700) == 0) ::fsync(above);
    const int folder = ::openat(above, "nand", kFolder | O_NOFOLLOW);
    ::close(above);
    return folder;
}

// One a flash folder: tests have several. An earlier one's partitions may still be in use.
Store& store() {
    static Store* current;
    const std::string& flash = hw::flash_folder();
    if (current == nullptr || current->flash != flash) {
        const int folder = open_folder(flash);
        if (folder < 0) complain("partitions");
        current = new Store{flash, folder, read_layout(flash + "/nand/layout.txt"), {}};
    }
    return *current;
}

int open_file(const Store& nand, const std::string& name) {
    return ::openat(nand.folder, name.c_str(), O_RDWR | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0600);
}

// The partition's file, `size` bytes long. One of another size belongs to another layout or is
// damaged: it is kept under another name, and the partition starts erased.
int sized_file(const Store& nand, const std::string& name, off_t size) {
    int file = open_file(nand, name);
    struct stat status;
    if (file < 0 || ::fstat(file, &status) != 0) return file;
    if (status.st_size != 0 && status.st_size != size) {
        const std::string kept = name + ".old";
        log_line(
            "flash partition %s: its file has %lld bytes, not %lld; it is now %s, and the "
            "partition is erased",
            name.c_str(), static_cast<long long>(status.st_size), static_cast<long long>(size),
            kept.c_str());
        ::close(file);
        if (::renameat(nand.folder, name.c_str(), nand.folder, kept.c_str()) != 0) return -1;
        file = open_file(nand, name);
    }
    return file;
}

// A signal ends the allocation and may undo it, and the clock's comes every 10 ms.
bool allocate(int file, off_t size) {
    sigset_t all, before;
    ::sigfillset(&all);
    ::sigprocmask(SIG_SETMASK, &all, &before);
    errno = ::posix_fallocate(file, 0, size);
    const bool done = errno == 0;
    ::sigprocmask(SIG_SETMASK, &before, nullptr);
    return done;
}

// A block whose record is damaged starts erased.
void mend(const std::string& name, std::span<BlockRecord> records) {
    unsigned damaged = 0;
    for (BlockRecord& record : records) {
        if (record.bad <= 1) continue;
        record = {};
        ++damaged;
    }
    if (damaged == 0) return;
    log_line("flash partition %s: the records of %u blocks are damaged; these are erased",
             name.c_str(), damaged);
}

std::unique_ptr<Partition> open_partition(const Store& nand, const std::string& name,
                                          std::uint32_t blocks) {
    const off_t pages = blocks * geometry.block_size();
    const off_t records = blocks * sizeof(BlockRecord);
    const int file = sized_file(nand, name, pages + records);
    if (file < 0) return nullptr;
    // The partition takes its space now: a full disk must not look like worn-out flash later, and
    // a mapped file has no error for it. The size comes first, so that a program killed here leaves
    // an erased partition.
    void* mapped = MAP_FAILED;
    if (::ftruncate(file, pages + records) == 0 && allocate(file, pages + records) &&
        ::fsync(file) == 0 && ::fsync(nand.folder) == 0) {
        mapped = ::mmap(nullptr, records, PROT_READ | PROT_WRITE, MAP_SHARED, file, pages);
    }
    if (mapped == MAP_FAILED) {
        const int reason = errno;
        ::close(file);
        errno = reason;
        return nullptr;
    }
    auto* const all = static_cast<BlockRecord*>(mapped);
    mend(name, {all, blocks});
    return std::make_unique<Partition>(file, all, blocks, nand.flash + "/nand/" + name + ".torn");
}

}  // namespace

Partition* open(std::string_view name) {
    Store& nand = store();
    const auto found = nand.layout.find(plain_name(name));
    if (found == nand.layout.end() || nand.folder < 0) return nullptr;
    const auto& [plain, blocks] = *found;
    const auto [entry, first_time] = nand.open.try_emplace(plain);
    std::unique_ptr<Partition>& partition = entry->second;
    if (partition == nullptr) partition = open_partition(nand, plain, blocks);
    if (partition == nullptr && first_time) complain("partition " + plain);
    return partition.get();
}

bool exists(std::string_view name) {
    return ::faccessat(store().folder, plain_name(name).c_str(), F_OK, 0) == 0;
}

}  // namespace nand
