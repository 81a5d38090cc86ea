// For tests of what stops the system.
#pragma once

#include <gtest/gtest.h>

#include "platform/hw/reset.h"

// Runs `statement` in a process of its own, which must end in a reset after it has logged `text`.
#define EXPECT_FATAL(statement, text) \
    EXPECT_EXIT(statement, testing::ExitedWithCode(hw::kResetStatus), text)
