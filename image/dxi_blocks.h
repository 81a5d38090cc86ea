// The blocks of numbered requests that exist before the start-up groups run.
#pragma once

#include "core/kernel/dxi/dxi.h"

extern const kron_dxi_block kDxiBlocks[];
