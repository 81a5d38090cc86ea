// What the image starts: 130 rows in groups 0 to 7.
#pragma once

#include "core/kernel/rcinit/rcinit.h"

extern const rcinit_table kStartupTable;
