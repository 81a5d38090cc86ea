#include <iterator>
#include <span>

#include "m2m/m2mb/os/family/family.h"
#include "m2m/m2mb/os/family/records.h"
#include "m2m/m2mb/os/os.h"
#include "m2m/m2mb/rm/rm.h"

namespace {

constexpr std::uint16_t kResponse = 12;
constexpr std::uint32_t kBlock = 0x100;

// One block of subfunctions for each kind of object. Modules send none of most of them, but those
// built with an older library may: their records are judged like all others.
constexpr std::uint16_t kTasks[] = {2, 12, 12, 8, 12, 12, 2,  3, 8,  28, 18, 20, 20, 2,
                                    8, 8,  8,  8, 8,  8,  12, 8, 12, 12, 14, 24, 12};
constexpr std::uint16_t kBlock2[] = {12, 8, 25, 24, 16, 18, 18};
constexpr std::uint16_t kBlock3[] = {12, 8, 12, 24, 18, 18, 8, 8};
constexpr std::uint16_t kBlock4[] = {12, 8, 8, 24, 18, 18, 8, 19, 18};
constexpr std::uint16_t kBlock5[] = {12, 8, 12, 8, 8, 18, 24, 18};
constexpr std::uint16_t kBlock6[] = {12, 8, 8, 8, 24, 18, 18};
constexpr std::uint16_t kBlock7[] = {12, 8, 16, 16, 24, 12, 20, 24, 18, 18};
constexpr std::span<const std::uint16_t> kBlocks[] = {kTasks,  kBlock2, kBlock3, kBlock4,
                                                      kBlock5, kBlock6, kBlock7};
constexpr std::uint16_t kWithoutResult[] = {0x101, 0x702, 0x703};

M2MB_RM_SIZES_T sizes(std::uint32_t subfunction) {
    if (subfunction < kBlock) return {0, 0};
    const std::uint32_t block = subfunction / kBlock - 1;
    const std::uint32_t index = subfunction % kBlock;
    if (block >= std::size(kBlocks) || index >= kBlocks[block].size()) return {0, 0};
    std::uint16_t response = kResponse;
    for (const std::uint16_t exception : kWithoutResult) {
        if (exception == subfunction) response = 2;
    }
    return {kBlocks[block][index], response};
}

std::int32_t m2mb_os_dispatcher_req_priv(std::uint32_t subfunction, void* request, void* response,
                                         M2MB_RM_CLIENT_T*) {
    if (subfunction / kBlock != 1) return M2MB_REQIND_NOT_SERVED;
    if (request == nullptr || response == nullptr) return M2MB_REQIND_ERROR_INVALID_PARAMETER;
    auto& answer = *static_cast<M2MB_RESPONSE_T*>(response);
    if (subfunction == M2MB_OS_GET_TICK_DURATION) {
        answer.number = m2mb_os_getSysTickDuration_ms();
        return M2MB_RESULT_SUCCESS;
    }
    if (subfunction != M2MB_OS_GET_RAM_INFO) return M2MB_REQIND_NOT_SERVED;
    const auto& ram = *static_cast<const M2MB_OS_RAM_INFO_T*>(request);
    if (ram.total != nullptr && ram.available != nullptr) {
        answer.word = m2mb_os_getRamInfo(ram.total, ram.available);
    }
    return M2MB_RESULT_SUCCESS;
}

constexpr M2MB_RM_POINTER_T kPointers[] = {
    {M2MB_OS_GET_RAM_INFO, offsetof(M2MB_OS_RAM_INFO_T, total), M2MB_RM_WRITE, m2mb_rm_bytes(4)},
    {M2MB_OS_GET_RAM_INFO, offsetof(M2MB_OS_RAM_INFO_T, available), M2MB_RM_WRITE,
     m2mb_rm_bytes(4)},
};
constexpr M2MB_RM_FAMILY_T kFamily = {
    .sizes = sizes,
    .pointers = kPointers,
    .dispatch = m2mb_os_dispatcher_req_priv,
};

}  // namespace

void m2mb_os_register() { m2mb_rm_register_family(M2MB_FAMILY_OS, kFamily); }
