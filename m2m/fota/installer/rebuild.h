// Rewrites the sectors of a section in the plan's order.
#pragma once

#include "m2m/fota/installer/plan.h"
#include "m2m/fota/installer/resume.h"

namespace installer {

[[nodiscard]] bool kv_section_apply(Plan& plan, Resume resume);
// In the image's order, for the device's `preview`. The old image is still whole.
[[nodiscard]] bool preview_section(Plan& plan);

}  // namespace installer
