// What the test module asks of its test.
#pragma once

namespace caller {

enum Wish { kFailedLine, kForeignMemory, kForeignCall, kRoam, kThrough };

}  // namespace caller
