// How far an earlier run has come with a section.
//
// Each position has two half steps: its buffers are saved, then its sector is written. So at most
// one sector is neither old nor new, and the buffers have all that it is made of.
#pragma once

#include <cstdint>
#include <optional>

#include "m2m/fota/installer/plan.h"

namespace installer {

struct Resume {
    std::uint32_t step = 0;  // half steps that are done
    // The sectors from this position on are still old. It lies before the step's own when some are
    // old and new at once, and the earlier run may then not have saved their buffers.
    std::uint32_t old_from = 0;
};

// For the sections of one run. No answer means a failure.
class Scout {
  public:
    std::optional<Resume> kv_resume_point(const Plan& plan);

    // Signatures do not tell of a cut that has destroyed only excluded bytes. No answer here also
    // means that there was none.
    static std::optional<Resume> find_lost_excluded_bytes(const Plan& plan);

    // Whether a sector is not what the marks say: of a finished section, or of one not yet begun.
    bool has_found_corruption() const { return corrupted_sector_.has_value(); }

  private:
    // No verdict: the mark names this section, or there is none.
    std::optional<Resume> kv_backup_find(const Plan& plan, bool must_exist);
    void note_corrupted(const Plan& plan, std::uint32_t position);

    std::optional<std::uint32_t> corrupted_sector_;  // of the partition
};

// Reads the fail-safe copy into `plan.work`. Whether it is that of the sector at `position`.
bool read_fail_safe_copy(const Plan& plan, std::uint32_t position);

}  // namespace installer
