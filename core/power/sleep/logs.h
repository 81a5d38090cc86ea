// The driver logs of this folder.
#pragma once

#include "core/debugtools/ulog/ulog.h"

namespace sleeping {

struct Logs {
    ULogHandle info;  // every decision
    ULogHandle warnings;
    ULogHandle errors;
    ULogHandle statistics;
};
extern Logs logs;

}  // namespace sleeping
