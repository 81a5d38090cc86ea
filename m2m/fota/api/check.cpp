// Proves the stored package whole, and the module's partitions what it says they are.
#include <algorithm>
#include <array>
#include <optional>

#include "m2m/fota/api/awake.h"
#include "m2m/fota/api/breaks.h"
#include "m2m/fota/api/context.h"
#include "m2m/fota/api/payload.h"
#include "m2m/fota/api/report.h"
#include "m2m/fota/api/stored_package.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_fota_api.c", TC_FOTA);

namespace fota {
namespace {

using Image = upd_pkg_image_header;

constexpr std::uint32_t kWholePackage = 1000;  // in a partition's place
constexpr std::uint16_t kBlameLevel = 1;

DeltaCheck g_can_install_delta = [](const Image&, FuturePartition&, std::uint32_t, auto*) {
    return false;
};

M2MB_FOTA_RESULT blame(std::uint32_t partition, M2MB_FOTA_RESULT result) {
    m2mb_fota_urc(kBlameLevel, 0, "#OTAUP: partition [0x%02lX], ret %d",
                  static_cast<unsigned long>(partition), result);
    return result;
}

bool report_and_compare(std::uint32_t partition, const Digest& computed, const Digest& stored) {
    m2mb_fota_urc_digest(partition, computed);
    m2mb_fota_urc_digest(partition, stored);
    if (computed == stored) TRACE(LOG, "OK");
    return computed == stored;
}

M2MB_FOTA_RESULT check_header(const upd_pkg_header& header) {
    TRACE(LOG, "Checking package integrity");
    if (!header.has_tag()) {
        TRACE(ERROR, "No tag");
        return blame(kPackageArea, M2MB_FOTA_NO_TAG);
    }
    Digest digest;
    if (!m2mb_fota_partition_sha256(kPackageArea, header.checked_length, header.kCheckedFrom,
                                    digest.data())) {
        TRACE(ERROR, "Header SHA256 Error");
        return blame(kWholePackage, M2MB_FOTA_NO_DIGEST);
    }
    if (report_and_compare(kPackageArea, digest, header.sha256)) return M2MB_FOTA_SUCCESS;
    TRACE(ERROR, "UP Header CRC Error");
    return blame(kPackageArea, M2MB_FOTA_WRONG_DIGEST);
}

M2MB_FOTA_RESULT image_failure(const Image& image, int index, M2MB_FOTA_RESULT result) {
    if (result == M2MB_FOTA_NO_DIGEST) {
        TRACE(ERROR, "SHA256 Partition Calc Error, Index: %d, AgentType %d", index,
              image.agent_type);
    } else if (result == M2MB_FOTA_WRONG_DIGEST) {
        TRACE(ERROR, "SHA256 Check Error, Index: %d, AgentType %d", index, image.agent_type);
    }
    return blame(image.partition, result);
}

// The installation itself changes the protected ones, so no digest of them would be right after it.
bool has_forbidden_target(const Image& image) {
    const char* name;
    const bool is_compared = image.check_target == 1 && image.agent_type != kCustomisationAgent;
    if (is_protected(image.partition)) return image.writes_partition() || is_compared;
    return image.writes_partition() && image.install == 1 &&
           !m2mb_fota_base_partition_name_get(image.partition, &name);
}

// The factory record at the start of "ico" has the bytes from which the LwM2M agents derive their
// keys. Digests of ever longer parts of it, or a delta that moves its bytes, would tell them one by
// one.
bool tells_factory_record(const Image& image) {
    constexpr std::uint32_t kRecordSize = 992;
    if (image.partition != kKcfStore || image.agent_type == kCustomisationAgent) return false;
    return image.agent_type == kDeltaAgent ||
           (image.check_source == 1 && image.source_length < kRecordSize) ||
           (image.check_target == 1 && image.target_length < kRecordSize);
}

// Each start would stop at such an image.
bool has_impossible_agent(const Image& image) {
    if (image.install != 1) return false;
    switch (image.agent_type) {
        case kRawAgent:
        case kPackedAgent:
        case kDeltaAgent:
        case kCustomisationAgent:
        case kNoAgent:
            return false;
        case kSpecialAgent:
            return image.keep_kcf == 0 &&
                   (image.kcf_erase_from < 0 || image.kcf_erase_from > kKcfProfiles);
        default:
            return true;
    }
}

M2MB_FOTA_RESULT check_partition(const Image& image, int index, std::uint8_t action) {
    if (has_forbidden_target(image) || tells_factory_record(image) || has_impossible_agent(image)) {
        return M2MB_FOTA_NO_DIGEST;
    }
    const bool is_source = action == M2MB_FOTA_CHECK_SOURCE;
    if ((is_source ? image.check_source : image.check_target) != 1) {
        TRACE(LOG, "Skip FingerPrintCheck %d", index);
        return M2MB_FOTA_SUCCESS;
    }
    TRACE(LOG, "Checking partition %d", image.partition);
    if (image.agent_type == kCustomisationAgent) {
        TRACE(LOG, "Skip customization FingerPrintCheck %d", index);
        return M2MB_FOTA_SUCCESS;
    }
    Digest digest;
    const std::uint32_t length = is_source ? image.source_length : image.target_length;
    if (!m2mb_fota_partition_sha256(image.partition, length, 0, digest.data())) {
        return M2MB_FOTA_NO_DIGEST;
    }
    const Digest& stored = is_source ? image.source_sha256 : image.target_sha256;
    return report_and_compare(image.partition, digest, stored) ? M2MB_FOTA_SUCCESS
                                                               : M2MB_FOTA_WRONG_DIGEST;
}

// ---- The rehearsal. An image that its agent refuses, and one that the check after the update
// does, stops the module at each start. So both are found out before.

// Calls `use(content)` with what the partition will hold when `image` is installed: an earlier
// image may have changed it. What several of them leave, or a delta, is not foreseen, and passes
// unseen.
M2MB_FOTA_RESULT with_content_below(const Image& image, int index, const auto& use) {
    std::optional<Image> below;
    while (--index >= 0) {
        const auto earlier = read_image_header(index);
        if (!earlier) return M2MB_FOTA_READ_FAILED;
        if (earlier->install != 1 || !earlier->writes_partition() ||
            earlier->partition != image.partition) {
            continue;
        }
        if (below || earlier->agent_type > kPackedAgent) return M2MB_FOTA_SUCCESS;
        below = earlier;
    }
    FuturePartition content(image.partition, below);
    return use(content);
}

// Reads the payload as its agent will. The digest is that of the partition's first `length` bytes
// then, which may go on behind the payload.
M2MB_FOTA_RESULT read_payload(const Image& image, int index, std::uint32_t length,
                              std::optional<Digest>* digest) {
    Payload payload(image);
    Sha256 hash;
    Breaks breaks;
    std::uint32_t done = 0;
    for (Payload::Block block; payload.next(&block);) {
        if (!breaks.go_on(block.size)) return M2MB_FOTA_READ_FAILED;
        const std::uint32_t size = std::min(length - done, payload.block_size());
        hash.add(block.bytes, size);
        done += size;
    }
    if (payload.fault() == Payload::Fault::kNoBlockMemory) return M2MB_FOTA_NO_MEMORY;
    if (payload.fault() != Payload::Fault::kNone) return M2MB_FOTA_WRONG_DIGEST;
    digest->reset();
    const auto read_rest = [&](FuturePartition& content) {
        for (std::uint8_t piece[2048]; done < length;) {
            const std::uint32_t size = std::min<std::uint32_t>(length - done, sizeof piece);
            if (!breaks.go_on(size)) return M2MB_FOTA_READ_FAILED;
            if (!content.read(done, piece, size)) return M2MB_FOTA_NO_DIGEST;
            hash.add(piece, size);
            done += size;
        }
        *digest = hash.finish();
        return M2MB_FOTA_SUCCESS;
    };
    if (done < length) return with_content_below(image, index, read_rest);
    *digest = hash.finish();
    return M2MB_FOTA_SUCCESS;
}

M2MB_FOTA_RESULT read_delta(const Image& image, int index, std::uint32_t length,
                            std::optional<Digest>* digest) {
    return with_content_below(image, index, [&](FuturePartition& content) {
        return g_can_install_delta(image, content, length, digest) ? M2MB_FOTA_SUCCESS
                                                                   : M2MB_FOTA_WRONG_DIGEST;
    });
}

// The same for any image.
M2MB_FOTA_RESULT foretell(const Image& image, int index, std::uint32_t length,
                          std::optional<Digest>* digest) {
    if (image.agent_type <= kPackedAgent) return read_payload(image, index, length, digest);
    if (image.agent_type == kDeltaAgent) return read_delta(image, index, length, digest);
    return M2MB_FOTA_SUCCESS;
}

// For each partition, the index of the last image that writes it, or -1.
using LastWriters = std::array<int, kPartitionIds>;

void note_writer(const Image& image, int index, LastWriters& writers) {
    if (image.install != 1) return;
    if (image.writes_partition()) writers[image.partition] = index;
    if (image.agent_type == kSpecialAgent && image.keep_kcf == 0 &&
        image.kcf_erase_from < kKcfProfiles) {
        writers[kKcfStore] = index;
    }
}

// For an image that is not the last writer of its partition, or not as an image.
M2MB_FOTA_RESULT foretell_target(const Image& image, int last_writer,
                                 std::optional<Digest>* digest) {
    digest->reset();
    if (last_writer < 0) {  // the partition stays as it is
        const bool is_done = m2mb_fota_partition_sha256(image.partition, image.target_length, 0,
                                                        digest->emplace().data());
        return is_done ? M2MB_FOTA_SUCCESS : M2MB_FOTA_NO_DIGEST;
    }
    const auto writer = read_image_header(last_writer);
    if (!writer) return M2MB_FOTA_READ_FAILED;
    if (writer->agent_type == kSpecialAgent) return M2MB_FOTA_NO_DIGEST;  // not foreseen
    return foretell(*writer, last_writer, image.target_length, digest);
}

M2MB_FOTA_RESULT rehearse(const Image& image, int index, const LastWriters& writers) {
    std::optional<Digest> target;
    if (image.install == 1) {
        const std::uint32_t length = image.check_target == 1 ? image.target_length : 0;
        const M2MB_FOTA_RESULT result = foretell(image, index, length, &target);
        if (result != M2MB_FOTA_SUCCESS) return result;
    }
    if (image.check_target != 1 || image.agent_type == kCustomisationAgent) {
        return M2MB_FOTA_SUCCESS;
    }
    const int last_writer = image.partition < writers.size() ? writers[image.partition] : -1;
    if (last_writer != index || image.agent_type == kSpecialAgent) {
        const M2MB_FOTA_RESULT result = foretell_target(image, last_writer, &target);
        if (result != M2MB_FOTA_SUCCESS) return result;
    }
    return !target || *target == image.target_sha256 ? M2MB_FOTA_SUCCESS : M2MB_FOTA_WRONG_DIGEST;
}

// `check_image(image, index)` for each, up to the first that fails.
M2MB_FOTA_RESULT for_each_image(std::uint16_t count, const auto& check_image) {
    for (int index = 0; index < count; ++index) {
        const auto image = read_image_header(index);
        if (!image) return blame(kWholePackage, M2MB_FOTA_READ_FAILED);
        const M2MB_FOTA_RESULT result = check_image(*image, index);
        if (result != M2MB_FOTA_SUCCESS) return image_failure(*image, index, result);
    }
    return M2MB_FOTA_SUCCESS;
}

M2MB_FOTA_RESULT check_images(std::uint16_t count, std::uint8_t action) {
    LastWriters writers;
    writers.fill(-1);
    const M2MB_FOTA_RESULT result = for_each_image(count, [&](const Image& image, int index) {
        const M2MB_FOTA_RESULT checked = check_partition(image, index, action);
        if (checked == M2MB_FOTA_SUCCESS) note_writer(image, index, writers);
        return checked;
    });
    if (result != M2MB_FOTA_SUCCESS || action != M2MB_FOTA_CHECK_SOURCE) return result;
    return for_each_image(
        count, [&](const Image& image, int index) { return rehearse(image, index, writers); });
}

M2MB_FOTA_RESULT check(std::uint8_t action) {
    TRACE(LOG, "Check action %d", action);
    if (action > M2MB_FOTA_CHECK_TARGET) {
        TRACE(ERROR, "Bad action %d", action);
        return blame(kWholePackage, M2MB_FOTA_BAD_ACTION);
    }
    const Partition area(kPackageArea);
    const auto header = read_package_header();
    if (!header) return blame(kWholePackage, M2MB_FOTA_READ_FAILED);
    M2MB_FOTA_RESULT result = check_header(*header);
    if (result == M2MB_FOTA_SUCCESS) result = check_images(header->image_count, action);
    if (result != M2MB_FOTA_SUCCESS) return result;
    if (back_up(action) != M2MB_FOTA_SUCCESS) return blame(kWholePackage, M2MB_FOTA_BACKUP_FAILED);
    TRACE(LOG, "Check OK");
    return M2MB_FOTA_SUCCESS;
}

int check_for(const M2MB_FOTA_T* starter, M2MB_FOTA_T* handle, std::uint8_t action) {
    std::uint32_t writes_before;
    {
        const Lock lock(context.mutex);
        if (!admit(handle)) return m2mb::kFailed;
        if (action == M2MB_FOTA_CHECK_SOURCE && is_replaced(handle)) {
            forget_fetched(handle);  // whoever checks again wants the other one
            return conclude(M2MB_FOTA_NO_TAG);
        }
        context.busy = true;
        stay_awake();
        writes_before = context.area_writes;
    }
    const M2MB_FOTA_RESULT result = check(action);
    const Lock lock(context.mutex);
    context.busy = false;
    if (result == M2MB_FOTA_SUCCESS && action == M2MB_FOTA_CHECK_SOURCE) {
        // Whoever could install it already still can.
        if (!context.checked || starter == nullptr) context.starter = starter;
        context.checked = context.area_writes == writes_before;
    }
    return conclude(result);
}

}  // namespace

void register_delta_check(DeltaCheck can_install) { g_can_install_delta = can_install; }

}  // namespace fota

int m2mb_fota_update_package_check(M2MB_FOTA_T* handle, std::uint8_t action) {
    return fota::check_for(nullptr, handle, action);
}

int m2mb_fota_update_package_check_alone(M2MB_FOTA_T* handle) {
    return fota::check_for(handle, handle, M2MB_FOTA_CHECK_SOURCE);
}

int m2mb_fota_update_package_check_setup(M2MB_FOTA_T* handle, std::uint8_t action) {
    return m2mb_fota_update_package_check(handle, action);
}

int m2mb_fota_update_package_check_setup_ext(M2MB_FOTA_T* handle, M2MB_ATP_T* parser,
                                             std::uint16_t instance, std::uint8_t action,
                                             std::uint16_t level) {
    fota::report_to(parser, instance);
    m2mb_fota_check_param_set(handle, level);
    const int result = m2mb_fota_update_package_check(handle, action);
    fota::report_to(nullptr, 0);
    return result;
}
