#include "m2m/fota/agents/agents.h"

#include <algorithm>
#include <span>

#include "m2m/fota/agents/xkcf.h"
#include "m2m/fota/api/breaks.h"
#include "m2m/fota/api/fota.h"
#include "m2m/fota/api/payload.h"
#include "m2m/fota/api/report.h"

namespace {

using fota::kFlashAccess;
using fota::kSteps;
using fota::Payload;
using Fault = Payload::Fault;

struct Code {
    Fault fault;
    int result;
};

// The last row is also for all other faults.
constexpr Code kRawCodes[] = {
    {Fault::kEmpty, -2},      {Fault::kNoTarget, -3}, {Fault::kNoBlockMemory, -4},
    {Fault::kUnreadable, -5}, {Fault::kNoPlace, -6},
};
constexpr Code kPackedCodes[] = {
    {Fault::kNoLibrary, -1},           {Fault::kMagicUnreadable, -2}, {Fault::kWrongMagic, -3},
    {Fault::kChunkHeadUnreadable, -4}, {Fault::kNoChunkMemory, -5},   {Fault::kNoBlockMemory, -6},
    {Fault::kUnreadable, -7},          {Fault::kNotUnpacked, -8},     {Fault::kNoPlace, -9},
};

int conclude(Fault fault, std::span<const Code> codes) {
    if (fault == Fault::kNone) {
        m2mb_fota_trace(kSteps, 0, "Done");
        return 0;
    }
    const auto row = std::ranges::find(codes, fault, &Code::fault);
    return row != codes.end() ? row->result : codes.back().result;
}

Fault install(upd_pkg_image_header image, fota::AgentType as) {
    image.agent_type = as;
    Payload payload(image);
    fota::Breaks breaks;
    for (Payload::Block block; payload.next(&block);) {
        if (block.offset == 0 && !m2mb_fota_note_write()) return Fault::kNoPlace;
        breaks.go_on(block.size);
        if (as == fota::kRawAgent) {
            const int percent = std::uint64_t{block.offset} * 100 / image.payload_length;
            m2mb_fota_trace(kSteps, 0, "Prctg %d", percent);
        }
        m2mb_fota_trace(kFlashAccess, 0, "Rb  [0x%02X] Offset: 0x%08X, Size: 0x%08X",
                        fota::kPackageArea, block.source_offset, block.source_size);
        if (as == fota::kRawAgent) {
            m2mb_fota_trace(kFlashAccess, 0, "Wr  [0x%02X] Offset: 0x%08X, Size: 0x%08X",
                            image.partition, block.offset, payload.block_size());
        } else {
            m2mb_fota_trace(kFlashAccess, 0, "Wr  [0x%02X] Offset: 0x%08X", image.partition,
                            block.offset);
        }
        if (!m2mb_fota_base_partition_block_write(image.partition, block.offset, block.bytes)) {
            return Fault::kNoPlace;
        }
    }
    return payload.fault();
}

}  // namespace

int fota_agent_start_raw(const upd_pkg_image_header* image) {
    if (image == nullptr) return -1;
    m2mb_fota_trace(kSteps, 0, "Starting agent raw");
    return conclude(install(*image, fota::kRawAgent), kRawCodes);
}

int fota_agent_start_type1(const upd_pkg_image_header* image) {
    if (image == nullptr) return -1;
    m2mb_fota_trace(kSteps, 0, "Starting agent type 1");
    return conclude(install(*image, fota::kPackedAgent), kPackedCodes);
}

int fota_agent_special_cases(const upd_pkg_image_header* image) {
    if (image == nullptr) return -1;
    m2mb_fota_trace(kSteps, 0, "Starting agent special cases");
    if (image->keep_kcf == 0) {
        m2mb_fota_trace(kSteps, 0, "Erasing CNV elements from ( %d )...", image->kcf_erase_from);
        if (xkcf_erase_agent(image->kcf_erase_from) != 0) return -1;
    }
    m2mb_fota_trace(kSteps, 0, "Done");
    return 0;
}
