#include "core/storage/flash/flash_device.h"

#include <algorithm>
#include <string_view>

#include "platform/flash/nand/nand.h"

namespace {

struct Client : DalClientCtx {
    nand::Partition* partition;  // null: none is open
    FlashPartition information;
};

DalDriverContext<2> driver;
extern const FlashInterface kInterface;

int attach(const char* name, std::uint32_t id, DalDeviceHandle** handle) {
    return dal_client_attach(name, id, driver, kInterface.common, handle, sizeof(Client));
}

Client& client(DalDeviceHandle* handle) { return *static_cast<Client*>(handle->client); }

int result(nand::Result of) {
    switch (of) {
        case nand::Result::kDone:
            return kDalOk;
        case nand::Result::kCorrected:
            return kFlashCorrected;
        case nand::Result::kFailed:
            return kFlashFailure;
        case nand::Result::kDiskFailed:
            break;
    }
    return kFlashRefused;
}

// All ranges lie below `end`.
bool inside(FlashRanges ranges, std::uint32_t end) {
    return std::ranges::all_of(ranges, [end](const FlashRange& range) {
        return range.first <= end && range.count <= end - range.first;
    });
}

// The buffers are whole pages, as many as the ranges.
bool fitting(FlashBuffers data, FlashRanges pages) {
    std::uint64_t left = 0;
    for (const FlashRange& range : pages) left += range.count;
    for (const FlashBuffer& buffer : data) {
        if (buffer.data == nullptr || buffer.size % nand::geometry.page_size != 0) return false;
        left -= buffer.size / nand::geometry.page_size;
    }
    return left == 0;
}

// Calls `move(first page, count, data)` for each run of pages that lies in one buffer.
template <typename Move>
int transfer(DalDeviceHandle* handle, FlashBuffers data, FlashRanges pages, Move move) {
    const nand::Partition* partition = client(handle).partition;
    if (partition == nullptr || !inside(pages, partition->pages()) || !fitting(data, pages)) {
        return kFlashRefused;
    }
    int all = kDalOk;
    auto buffer = data.begin();
    std::uint32_t used = 0;  // bytes of the buffer
    for (auto [first, count] : pages) {
        while (count != 0) {
            if (used == buffer->size) {
                ++buffer;
                used = 0;
                continue;
            }
            const std::uint32_t run =
                std::min(count, (buffer->size - used) / nand::geometry.page_size);
            const int moved = result(move(first, run, static_cast<char*>(buffer->data) + used));
            if (moved != kDalOk) all = moved;
            if (moved != kDalOk && moved != kFlashCorrected) return moved;
            first += run;
            count -= run;
            used += run * nand::geometry.page_size;
        }
    }
    return all;
}

int open_partition(DalDeviceHandle* handle, const char* name) {
    Client& self = client(handle);
    if (name == nullptr || self.partition != nullptr) return kFlashRefused;
    self.partition = nand::open(name);
    if (self.partition == nullptr) return kFlashRefused;
    self.information = {
        {}, {}, self.partition->blocks(), nand::geometry.block_pages, nand::geometry.page_size};
    std::string_view(name).copy(self.information.name, sizeof self.information.name);
    return kDalOk;
}

int information(DalDeviceHandle* handle, FlashPartition* out) {
    const Client& self = client(handle);
    if (self.partition == nullptr || out == nullptr) return kFlashRefused;
    *out = self.information;
    return kDalOk;
}

int block_state(DalDeviceHandle* handle, std::uint32_t block, std::uint32_t* state) {
    const nand::Partition* partition = client(handle).partition;
    if (partition == nullptr || block >= partition->blocks() || state == nullptr) {
        return kFlashRefused;
    }
    *state = partition->good(block) ? kFlashBlockGood : kFlashBlockBad;
    return kDalOk;
}

int set_block_state(DalDeviceHandle* handle, std::uint32_t block, std::uint32_t state) {
    nand::Partition* partition = client(handle).partition;
    if (partition == nullptr || block >= partition->blocks()) return kFlashRefused;
    if (state != kFlashBlockGood && state != kFlashBlockBad) return kFlashRefused;
    return result(partition->set_good(block, state == kFlashBlockGood));
}

int erase_blocks(DalDeviceHandle* handle, FlashRanges blocks) {
    nand::Partition* partition = client(handle).partition;
    if (partition == nullptr || !inside(blocks, partition->blocks())) return kFlashRefused;
    for (const auto& [first, count] : blocks) {
        for (std::uint32_t block = first; block != first + count; ++block) {
            const int erased = result(partition->erase(block));
            if (erased != kDalOk) return erased;
        }
    }
    return kDalOk;
}

int write_pages(DalDeviceHandle* handle, FlashBuffers data, FlashRanges pages) {
    return transfer(handle, data, pages, [handle](auto first, auto count, const void* from) {
        return client(handle).partition->program(first, count, from);
    });
}

int read_pages(DalDeviceHandle* handle, FlashBuffers data, FlashRanges pages) {
    return transfer(handle, data, pages, [handle](auto first, auto count, void* to) {
        return client(handle).partition->read(first, count, to);
    });
}

int close_partition(DalDeviceHandle* handle) {
    Client& self = client(handle);
    if (self.partition == nullptr) return kFlashRefused;
    self.partition = nullptr;
    return kDalOk;
}

constexpr FlashInterface kInterface = {
    .common = {.attach = attach},
    .open_partition = open_partition,
    .information = information,
    .block_state = block_state,
    .set_block_state = set_block_state,
    .erase_blocks = erase_blocks,
    .write_pages = write_pages,
    .read_pages = read_pages,
    .close_partition = close_partition,
};
constexpr std::uint32_t kIds[] = {kFlashId, kSecondFlashId};

}  // namespace

const DalDriverInfo flash_driver = {attach, 2, kIds};
