/*
 * Decides whether a delta may be used at all, before anything is done with it.
 * `read_checked_header` reads the header, refuses file system images, and has `kv_check_versions`
 * compare versions, test the free memory if asked to, and compute the signature over the delta.
 * The cheap comparisons come first, the signature, which reads the delta to its end, after them. A
 * refusal leaves its code in `vcmG.last_error`.
 */
#include "m2m/fota/installer/checks.h"

#include "m2m/fota/installer/arena.h"
#include "m2m/fota/installer/signature.h"

namespace installer {
namespace {

constexpr std::uint32_t kSignedPiece = 0x10000;
constexpr std::uint32_t kLeastRamToTest = 65792;

// Memory with too few address lines shows the last write in its first word.
bool check_memory() {
    constexpr std::uint32_t kFirst = 4321, kOthers = 1234, kWordsPerKick = 128 * 1024 / 4;
    const Bytes memory = free_memory();
    // Volatile, so that the compiler neither drops the writes nor answers the reads below from
    // what it has just written.
    auto* const words = reinterpret_cast<volatile std::uint32_t*>(memory.data());
    const auto address = reinterpret_cast<std::uintptr_t>(memory.data());
    trace_if(kVerbose, "Kivra: %s\n", "Beginning of check_memory");
    words[0] = kFirst;
    for (std::uint32_t i = 1; i < memory.size() / sizeof *words; ++i) {
        words[i] = kOthers;
        // A failed kick does not stop the loop; its error comes out through `ok()` at the end.
        if (i % kWordsPerKick == 0) kick_watchdog_if(kKickWhileSigning);
    }
    if (words[0] == kOthers) {
        return fail(kBadRam, "Kivra: RAM seems to be cyclic start_mem_addr 0x%08x \n", address);
    }
    if (words[0] != kFirst) {
        return fail(kBadRam, "Kivra: RAM seems to be totally corrupted start_mem_addr 0x%08x \n",
                    address);
    }
    trace_if(kVerbose, "Kivra: %s\n", "End of check_memory with succsess");
    return ok();
}

bool check_signature(const kv_delta_header& header) {
    const ArenaScope scope;
    Bytes buffer;
    // Takes what is free, up to 64 KiB, but asks for no less than a header's size, so with too
    // little memory the allocation fails.
    if (!allocate(&buffer, std::clamp(free_memory().size(), Header::kSize, kSignedPiece))) {
        return false;
    }
    std::uint32_t sig = 0;
    // The signature does not cover its own field, and each piece continues from the value of the
    // one before. With a full buffer, a delta of 100000 bytes is read as 65536 bytes from 4 on,
    // then 34460.
    for (std::uint64_t at = sizeof header.delta_sig; at < header.size(); at += buffer.size()) {
        const Bytes piece =
            buffer.first(std::min<std::uint64_t>(buffer.size(), header.size() - at));
        if (!read_delta(at, piece)) return false;
        sig = kv_signature(piece, sig);
        trace_if(kTraceDeltaSignature, "Kivra: Delta signature at 0x%llx is 0x%08x\n",
                 at + piece.size(), sig);
    }
    if (sig == header.delta_sig) return ok();
    trace("Kivra: Error in delta signature - found 0x%08x expected 0x%08x\n", sig,
          header.delta_sig);
    return fail(kCorruptDelta, "Kivra: Delta is corrupt (signature failure) [0x%08x]\n",
                kCorruptDelta);
}

}  // namespace

bool kv_check_versions(const kv_delta_header& header, bool may_test_ram, std::uint32_t operation) {
    if (operation != kVerifyOld && header.ver != kProtocolVersion) {
        return fail(kWrongVersion, "Kivra: UPI version %x does not match delta version %x\n",
                    kProtocolVersion, header.ver);
    }
    if (header.scout_ver != kScoutVersion) {
        return fail(kWrongScoutVersion,
                    "Kivra: Delta scout version %x and UPI scout version %x do not match\n",
                    header.scout_ver, kScoutVersion);
    }
    if ((header.runtype_flags & kReverseDelta) != 0) {
        return fail(kNoReverseUpdate,
                    "Kivra: The UPI was not compiled to support reverse delta.\n");
    }
    // The device bits come from `vcmG.run_flags`, not from `header`, so they have to be set by
    // now. The test overwrites the free memory, from which the signature's buffer is taken next.
    if (may_test_ram && is_set(kDeviceBits) && !check_memory()) return false;
    return check_signature(header);
}

bool read_checked_header(std::uint32_t operation, Header* header) {
    if (!read_header(0, header) || !refuse_file_system_image(*header)) return false;
    // With less free memory than this the test is left out, and the delta is not refused for it.
    if (!kv_check_versions(*header, free_memory().size() >= kLeastRamToTest, operation)) {
        trace("Kivra: Delta is corrupted!\n");
        return false;
    }
    return header->size() != 0 || fail(kCorruptDelta, "Kivra: Delta size is 0\n");
}

bool refuse_file_system_image(const kv_delta_header& header) {
    // Flags of 0x80000 are refused; 0x80080 also has the file tree bit and passes.
    return (header.runtype_flags & (kFileTree | kFileSystemImageDelta)) != kFileSystemImageDelta ||
           fail(kUnsupportedPartition, "Kivra: Error - Partition type %s not supported\n",
                "PT_FSIMAGE");
}

}  // namespace installer
