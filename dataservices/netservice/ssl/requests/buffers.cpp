/*
 * Serves the requests by which modules allocate, fill and free stack buffers. kPacketBuffer in the
 * flags chooses between packets and plain blocks, and each kind has its own record of what modules
 * own. A handle is the buffer's address as a word, and it is used only after that record has
 * confirmed it, so a buffer must be passed with the same kind of flag with which it was allocated.
 */
#include "dataservices/netservice/ssl/requests/buffers.h"

#include "core/kernel/dxi/block.h"
#include "dataservices/netservice/ssl/ssl.h"
#include "dataservices/netservice/start/dxi_net.h"

namespace ssl {
namespace {

constexpr std::uint32_t kMostBuffers = 4;
constexpr std::uint32_t kLongestBuffer = 4096;

void* pointer(std::uint32_t handle) { return reinterpret_cast<void*>(handle); }

constexpr dxi::Owned kModuleBlocks{[](std::uint32_t block) { ssl_buf_free(pointer(block), 0); },
                                   {.most = kMostBuffers}};

// A module's block begins with its length, which no copy can reach.
using Length = std::uint32_t;

const dxi::Owned& kind_of(std::uint32_t flags) {
    return (flags & kPacketBuffer) != 0 ? kModulePackets : kModuleBlocks;
}

std::uint32_t allocate(std::uint32_t length, std::uint32_t flags) {
    const bool is_block = (flags & kPacketBuffer) == 0;
    if (length > kLongestBuffer) return 0;
    void* buffer = ssl_buf_alloc(is_block ? sizeof(Length) + length : length, flags);
    if (buffer == nullptr) return 0;
    // A request for 100 bytes takes 104, and the first four hold the 100 for the check in
    // copy_in().
    if (is_block) *static_cast<Length*>(buffer) = length;
    if (kind_of(flags).adopt(dxi::to_word(buffer))) return dxi::to_word(buffer);
    // A buffer that could not be recorded could never be given back, so it is freed here.
    ssl_buf_free(buffer, flags);
    return 0;
}

int give_back(std::uint32_t buffer, std::uint32_t flags) {
    // Ownership ends first, so a second request for the same handle fails before it reaches the
    // free.
    if (!kind_of(flags).give_up(buffer)) return kFailed;
    ssl_buf_free(pointer(buffer), flags);
    return kOk;
}

int copy_in(std::uint32_t buffer, std::uint32_t offset, const void* data, std::uint32_t length,
            std::uint32_t flags) {
    if (!kind_of(flags).is_own(buffer)) return kFailed;
    if ((flags & kPacketBuffer) == 0) {
        const Length size = *static_cast<const Length*>(pointer(buffer));
        // Written as a subtraction because offset + length could wrap. With a size of 100 and an
        // offset of 90, a length of 20 exceeds the 10 that are left.
        if (offset > size || length > size - offset) return kFailed;
        offset += sizeof(Length);
    }
    return ssl_buf_copy_in(pointer(buffer), offset, data, length, flags);
}

using namespace dxi::arguments;

constexpr dxi::Row kRows[] = {
    dxi::row<allocate>(kDxiNetBufferAllocate, value, value),
    dxi::row<give_back>(kDxiNetBufferFree, value, value),
    dxi::row<copy_in>(kDxiNetBufferCopy, value, value, reads(3), value, value),
};
constexpr dxi::Block kBlock{.rows = kRows};

}  // namespace

const kron_dxi_handler kBufferRequests = dxi::handler<kBlock>;
const dxi::Owned kModulePackets{
    [](std::uint32_t packet) { ssl_buf_free(pointer(packet), kPacketBuffer); },
    {.most = kMostBuffers}};

}  // namespace ssl
