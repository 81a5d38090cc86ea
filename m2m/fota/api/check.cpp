// Proves the stored package whole, and the module's partitions what it says they are.
#include <algorithm>
#include <array>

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
constexpr std::uint32_t kPauseMs = 10;

bool (*g_can_install_delta)(const Image&) = [](const Image&) { return false; };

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
    if (!std::ranges::equal(header.tag, kPackageTag)) {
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

bool has_forbidden_target(const Image& image) {
    const char* name;
    if (!image.writes_partition()) return false;
    if (is_protected(image.partition)) return true;
    return image.install == 1 && !m2mb_fota_base_partition_name_get(image.partition, &name);
}

M2MB_FOTA_RESULT check_partition(const Image& image, int index, std::uint8_t action) {
    if (has_forbidden_target(image)) return M2MB_FOTA_NO_DIGEST;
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

// The header's digest need not cover the payloads, and a damaged one would stop the module halfway
// through its update. One that makes only a part of its target cannot be proved.
M2MB_FOTA_RESULT prove_payload(const Image& image) {
    Payload payload(image);
    Sha256 hash;
    std::uint32_t missing = image.target_length;
    for (Payload::Block block; payload.next(&block);) {
        const std::uint32_t size = std::min(missing, block.size);
        hash.add(block.bytes, size);
        missing -= size;
        m2mb_os_taskSleep(m2mb_os_ms2ticks(kPauseMs));
    }
    if (payload.fault() == Payload::Fault::kNoBlockMemory) return M2MB_FOTA_NO_MEMORY;
    const bool is_right = payload.fault() == Payload::Fault::kNone &&
                          (missing != 0 || hash.finish() == image.target_sha256);
    return is_right ? M2MB_FOTA_SUCCESS : M2MB_FOTA_WRONG_DIGEST;
}

// A delta that the installer refuses at the next start would stop the module for good.
bool is_refused_delta(const Image& image) {
    return image.agent_type == kDeltaAgent && image.install == 1 && !g_can_install_delta(image);
}

// For each partition, the index of the last image that writes it, or -1.
using LastWriters = std::array<int, kPartitionIds>;

void note_writer(const Image& image, int index, LastWriters& writers) {
    if (image.install != 1) return;
    if (image.writes_partition()) writers[image.partition] = index;
    if (image.agent_type == kSpecialAgent && image.keep_kcf == 0) writers[kKcfStore] = index;
}

M2MB_FOTA_RESULT check_images(std::uint16_t count, std::uint8_t action) {
    LastWriters writers;
    writers.fill(-1);
    for (int index = 0; index < count; ++index) {
        const auto image = read_image_header(index);
        if (!image) return blame(kWholePackage, M2MB_FOTA_READ_FAILED);
        const M2MB_FOTA_RESULT result = check_partition(*image, index, action);
        if (result != M2MB_FOTA_SUCCESS) return image_failure(*image, index, result);
        if (action == M2MB_FOTA_CHECK_SOURCE && is_refused_delta(*image)) {
            return image_failure(*image, index, M2MB_FOTA_WRONG_DIGEST);
        }
        note_writer(*image, index, writers);
    }
    if (action != M2MB_FOTA_CHECK_SOURCE) return M2MB_FOTA_SUCCESS;

    std::ranges::sort(writers);
    for (const int index : writers) {
        if (index < 0) continue;
        const auto image = read_image_header(index);
        if (!image) return blame(kWholePackage, M2MB_FOTA_READ_FAILED);
        if (image->agent_type > kPackedAgent || image->check_target != 1) continue;
        const M2MB_FOTA_RESULT result = prove_payload(*image);
        if (result != M2MB_FOTA_SUCCESS) return image_failure(*image, index, result);
    }
    return M2MB_FOTA_SUCCESS;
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

}  // namespace

void register_delta_check(bool (*can_install)(const Image&)) { g_can_install_delta = can_install; }

}  // namespace fota

int m2mb_fota_update_package_check(M2MB_FOTA_T* handle, std::uint8_t action) {
    using fota::context;
    std::uint32_t writes_before;
    {
        const Lock lock(context.mutex);
        if (!fota::admit(handle)) return m2mb::kFailed;
        context.busy = true;
        writes_before = context.area_writes;
    }
    const M2MB_FOTA_RESULT result = fota::check(action);
    const Lock lock(context.mutex);
    context.busy = false;
    if (result == M2MB_FOTA_SUCCESS && action == M2MB_FOTA_CHECK_SOURCE) {
        context.checked = context.area_writes == writes_before;
    }
    return fota::conclude(result);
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
