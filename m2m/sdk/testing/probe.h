// How the test and its module talk: the module asks for its next order, and reports.
#pragma once

#include <cstdint>

namespace probe {

// Request ids.
enum : std::uint32_t {
    kNextOrder = 0x10000,  // (result of the last one) gives an `Order`
    kReport,               // any three words
};

enum class Order : std::uint32_t {
    kReturn,          // from `module_main`
    kReportFacts,     // addresses of a local variable, of data and of a function
    kOfferCallbacks,  // a sum of five words that reports, one that fails, the dispatcher
    // One makes as many kernel calls to an empty service as its first word tells, the other
    // computes until the word at that address is set.
    kOfferCalls,
    kUseThreads,  // a task that answers through a queue
    kUseStatic,   // in a function, as another thread does at the same time
    kUsePools,
    kUseOthers,        // flags, mutex, semaphore, memory, ticks
    kLoop,             // for ever, without a kernel call
    kLoopAll,          // likewise, in sixteen urgent threads, below one that always wakes
    kWorkBesideLoops,  // two threads that report how long the work of three ticks took
    kPoll,             // for ever, with interrupts masked
    kYield,            // for ever
    kPassOn,           // for ever, from one thread to the other and back
    kResume,           // likewise, where each resumes the other and suspends itself
    kHold,             // for ever, with a mutex that a more urgent thread waits for
    kSleep,            // for ever
    kWriteToNull,
    kJumpToNull,
    kWriteCode,
    kDivideByZero,
    kOverflowStack,
    kLoseStack,  // loops with a stack pointer that points nowhere
    kBadPointers,
    kOverwriteBlocks,
    kMakeTooMuch,
    kUnknownService,
    kEndInReport,    // a thread that reports, and is terminated while it does
    kReportMasked,   // a report while interrupts are masked; 0 when they still are
    kOddArithmetic,  // a report while strings run backwards and all exceptions are wanted
};

}  // namespace probe
