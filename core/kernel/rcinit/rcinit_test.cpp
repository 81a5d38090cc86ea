/*
 * Runs the whole start-up framework in a test kernel on small tables built at compile time. The
 * functions and tasks of those tables append to one trace, and its order shows which group ran
 * when, in which thread, and who waited for whom. A test starts the framework, waits for
 * "initgroups" and then checks the trace, the look-ups or the log. The shutdown tests go on to
 * signal "ssr:shutdown" and wait for "ssr:ack". Misuse is expected to end in a fatal error.
 */
#include "core/kernel/rcinit/rcinit.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "core/kernel/rcinit/rcevt.h"
#include "core/kernel/rcinit/table.h"
#include "core/kernel/testing.h"
#include "core/memory/heap.h"
#include "platform/log/log.h"
#include "platform/testing/fatal.h"

namespace {

std::vector<std::string> trace;

// The name is a template argument, so each name gives a function of its own with its own address,
// which the look-ups by address need.
template <rcinit_text name>
void function() {
    char thread[20];
    kron_thread_get_name(thread, sizeof thread);
    trace.push_back(std::string(name.text) + " on " + thread);
}

// The two entries enclose the handshake: "serves" appears once the group has been released and the
// thread gets to run.
template <rcinit_text name>
void task() {
    trace.push_back(std::string(name.text) + " begins");
    rcinit_task_ready();
    trace.push_back(std::string(name.text) + " serves");
}

// The framework looks these two up by name and dies without them. They have no entry because it
// starts them itself. A smaller priority number is more urgent.
constexpr rcinit_info kFramework[] = {
    rcinit_task<"rcinit">(71, 6144),
    rcinit_task<"rcinit_worker">(70, 6144),
};

// A table of up to three groups, the framework's own rows standing in group 7.
template <const auto&... groups>
struct Table {
    static constexpr auto kNames = rcinit_names(kFramework, groups...);
    // The policy keeps pointers into these lists, so they have to be static members and not
    // temporaries.
    static constexpr std::tuple kLists{rcinit_list(groups)...};
    static constexpr auto kFrameworkList = rcinit_list(kFramework);
    static constexpr rcinit_policy policy() {
        rcinit_policy made{"default", {}};
        unsigned group = 0;
        // The fold runs from left to right, so the first list becomes group 0. With three lists,
        // groups 3 to 6 stay null, which means empty.
        std::apply([&](const auto&... list) { ((made.groups[group++] = list.data()), ...); },
                   kLists);
        made.groups[7] = kFrameworkList.data();
        return made;
    }
    static constexpr rcinit_policy kPolicies[] = {policy()};
    static constexpr rcinit_table kTable{kNames, kPolicies};
};

void start_and_wait(const rcinit_table& table, rcinit_setting_reader settings = nullptr) {
    rcinit_start(table, settings);
    // Events keep their count, so this also returns when start-up has ended before the wait
    // begins.
    rcevt_wait_count(rcevt_create("initgroups"), 1);
}

constexpr rcinit_info kTwoFunctions[] = {
    rcinit_function<"one", function<"one">>(),
    rcinit_function<"two", function<"two">>(),
};
// Listed out of order of urgency on purpose for the trace, which shows them beginning as 60, 80,
// 200.
constexpr rcinit_info kThreeTasks[] = {
    rcinit_task<"low", task<"low">>(200, 2048),
    rcinit_task<"high", task<"high">>(60, 2048),
    rcinit_task<"middle", task<"middle">>(80, 2048),
};
constexpr rcinit_info kLastFunction[] = {rcinit_function<"last", function<"last">>()};

TEST(Rcinit, StartsGroupAfterGroup) {
    testing_kernel::run(
        [] {
            start_and_wait(Table<kTwoFunctions, kThreeTasks, kLastFunction>::kTable);
            // Gives the tasks less urgent than the framework time to come out of the handshake and
            // write "serves".
            testing_kernel::sleep_ms(10);
        },
        220);
    const std::vector<std::string> expected = {
        "one on rcinit_worker",  "two on rcinit_worker", "high begins",
        "middle begins",         "low begins",
        "high serves",  // more urgent than the framework, which goes on before the other two
        "last on rcinit_worker", "middle serves",        "low serves",
    };
    EXPECT_EQ(trace, expected);
}

TEST(Rcinit, LooksRowsUpWithoutCase) {
    // By hand: 0x64, then 0x640 + 0x6F = 0x6AF, then 0x6AF0 + 0x67 = 0x6B57. Nothing reaches the
    // top four bits, so nothing is folded back.
    EXPECT_EQ(rcinit_hash("dog"), 0x6B57u);
    EXPECT_EQ(rcinit_lookup_priority("low"), 0u);  // before the start
    testing_kernel::run([] {
        start_and_wait(Table<kTwoFunctions, kThreeTasks, kLastFunction>::kTable);
        for (const auto& rows : {std::span<const rcinit_info>(kTwoFunctions), {kThreeTasks}}) {
            for (const auto& row : rows) EXPECT_EQ(rcinit_lookup(row.name), &row);
        }
        EXPECT_EQ(rcinit_lookup("LOW"), &kThreeTasks[0]);
        EXPECT_EQ(rcinit_lookup_priority("Low"), 200u);
        EXPECT_EQ(rcinit_lookup_stack_size("low"), 2048u);
        EXPECT_EQ(rcinit_lookup_cpu("low"), 0xFF);
        EXPECT_NE(rcinit_lookup_thread("low"), nullptr);
        EXPECT_EQ(rcinit_lookup_thread("one"), nullptr);
        // The address is that of the function itself, not of the adapter that the row holds as its
        // entry.
        EXPECT_EQ(rcinit_lookup_entry("one"), reinterpret_cast<std::uintptr_t>(&function<"one">));

        // Begins like "low", which must not be enough for a match.
        EXPECT_EQ(rcinit_lookup("lower"), nullptr);
        EXPECT_EQ(rcinit_lookup_priority("lower"), 0u);
        EXPECT_EQ(rcinit_lookup_thread("lower"), nullptr);

        EXPECT_EQ(rcinit_lookup_group("MIDDLE"), 1u);
        EXPECT_EQ(rcinit_lookup_group("lower"), 8u);
        EXPECT_EQ(rcinit_lookup_group(reinterpret_cast<std::uintptr_t>(&function<"last">)), 2u);
        // The framework's rows in group 7 have no function, and an address of 0 must not find
        // them.
        EXPECT_EQ(rcinit_lookup_group(std::uintptr_t{0}), 8u);
        EXPECT_EQ(rcinit_current_group(), 8u);
    });
}

// ---- Tasks that an init function starts

void (*owner)();
void run_owner() { owner(); }
void serve(std::uint32_t) { task<"served">(); }

// Group 0 for the tests of `rcinit_start_task`. The row "odd" has kind 5, which is neither a
// function nor a task, so starting it must fail.
constexpr rcinit_info kOwned[] = {
    rcinit_function<"owner", run_owner>(),
    rcinit_task<"owned">(90, 2048),
    rcinit_task<"with entry", task<"with entry">>(90, 2048),
    {"odd", rcinit_hash("odd"), 5, nullptr, 90, 2048, kRcinitAnyCpu, &rcinit_context_of<"odd">},
};
constexpr rcinit_info kLater[] = {
    rcinit_task<"later">(90, 2048),
};

TEST(Rcinit, AnInitFunctionStartsATaskAndWaitsForIt) {
    owner = [] {
        // Returns after the handshake of the new task, so "served begins" comes before "owner goes
        // on".
        rcinit_start_task(rcinit_lookup("owned"), serve);
        trace.push_back("owner goes on");
    };
    testing_kernel::run([] { start_and_wait(Table<kOwned>::kTable); });
    // The task does not wait for its group; it is only less urgent than its owner.
    EXPECT_EQ(trace[0], "served begins");
    EXPECT_EQ(trace[1], "owner goes on");
    EXPECT_EQ(trace[2], "served serves");
}

TEST(Rcinit, StartingATaskElsewhereIsFatal) {
    const auto die = [](void (*misuse)(), const rcinit_table& table) {
        owner = misuse;
        testing_kernel::run([&] { start_and_wait(table); });
    };
    // Each case breaks one condition: no row, no entry, a row with an entry of its own, a row of
    // group 1, and a row that is no task.
    void (*const cases[])() = {
        [] { rcinit_start_task(nullptr, serve); },
        [] { rcinit_start_task(rcinit_lookup("owned"), nullptr); },
        [] { rcinit_start_task(rcinit_lookup("with entry"), serve); },
        [] { rcinit_start_task(rcinit_lookup("later"), serve); },
        [] { rcinit_start_task(rcinit_lookup("odd"), serve); },
    };
    for (const auto misuse : cases) {
        EXPECT_FATAL(die(misuse, Table<kOwned, kLater>::kTable), "tasks.cpp");
    }
    // The same call that is right in group 0.
    EXPECT_FATAL(die([] { rcinit_start_task(rcinit_lookup("owned"), serve); },
                     Table<kLater, kOwned>::kTable),
                 "tasks.cpp");
}

// The first stack would take 1 GiB, so its thread cannot be created; the second row shows that the
// rest of the group still starts.
constexpr rcinit_info kTooLarge[] = {
    rcinit_task<"too large", task<"too large">>(90, 0x40000000),
    rcinit_task<"fits", task<"fits">>(90, 2048),
};

TEST(Rcinit, ATaskThatCannotBeCreatedIsReportedNotWaitedFor) {
    std::string log;
    log_capture(&log);
    testing_kernel::run([] { start_and_wait(Table<kTooLarge, kLastFunction>::kTable); });
    // The hash shows the folding: after "too lar" it is 0x7B617282, whose top 7 is XORed in as
    // 0x70 and cleared, which leaves 0x0B6172F2.
    EXPECT_NE(log.find("too large (0172f3b5) cannot be created"), std::string::npos);
    EXPECT_EQ(trace,
              (std::vector<std::string>{"fits begins", "last on rcinit_worker", "fits serves"}));
}

TEST(Rcinit, OnlyItsOwnTasksWaitInTheHandshake) {
    std::string log;
    log_capture(&log);
    testing_kernel::run([] {
        rcinit_task_ready();
        start_and_wait(Table<kTwoFunctions>::kTable);
        testing_kernel::spawn("a thread of somebody", 50, rcinit_task_ready);
    });
    // The log shows the first 16 characters of the thread's name.
    EXPECT_NE(log.find("rcinit: a thread of some is no task"), std::string::npos);
}

// ---- Policies and stack blocks

constexpr rcinit_info kChoice[] = {
    rcinit_policy_function<"choice", [] { return "SMALL"; }>(),
    rcinit_function<"one", function<"one">>(),
};
constexpr rcinit_info kSmall[] = {rcinit_function<"small", function<"small">>()};
constexpr auto kChoiceList = rcinit_list(kChoice);
constexpr auto kSmallList = rcinit_list(kSmall);
constexpr auto kLastList = rcinit_list(kLastFunction);
// Holds the rows of both policies, since either may be chosen. The framework's rows stand here but
// in no group, which is enough for them to be found by name.
constexpr auto kPolicyNames = rcinit_names(kChoice, kSmall, kLastFunction, kFramework);
constexpr rcinit_policy kTwoPolicies[] = {
    {"default", {kChoiceList.data(), kLastList.data()}},
    {"small", {kSmallList.data()}},
};

TEST(Rcinit, APolicyFunctionChoosesWhatStarts) {
    testing_kernel::run([] {
        // The table is a temporary. That works because `rcinit_start` copies it and its spans
        // point to constants of this file.
        start_and_wait({kPolicyNames, kTwoPolicies});
        EXPECT_EQ(rcinit_current_policy(), 1u);
    });
    // Neither "one", which follows "choice" in the list that was left, nor "last" in the next
    // group has run.
    EXPECT_EQ(trace, std::vector<std::string>{"small on rcinit_worker"});
}

// The entry of 1 means that nothing is run, so these rows get their stacks but no thread. The
// contexts are named so that the test can read the addresses.
rcinit_task_context prepared[] = {{nullptr, nullptr, 1, {}}, {nullptr, nullptr, 1, {}}};
constexpr rcinit_info kStacks[] = {
    {"first", 0, 5, rcinit_call<run_owner>, 90, 1001, kRcinitAnyCpu, &prepared[0]},
    {"second", 0, 8, rcinit_call<run_owner>, 90, 2000, kRcinitAnyCpu, &prepared[1]},
};

TEST(Rcinit, StacksOfAGroupShareABlock) {
    testing_kernel::run([] { start_and_wait(Table<kStacks>::kTable); });
    const auto first = reinterpret_cast<std::uintptr_t>(prepared[0].stack_block);
    const auto second = reinterpret_cast<std::uintptr_t>(prepared[1].stack_block);
    EXPECT_NE(first, 0u);
    EXPECT_EQ(first % 8, 0u);
    // 1416 is 177 times 8, so the second stack is aligned like the first.
    EXPECT_EQ(second - first, 1416u);  // 1001 + 415
}

// ---- Shutdown

void note(void* text) { trace.push_back(static_cast<const char*>(text)); }
void hang(void*) { testing_kernel::sleep_ms(60'000); }

void register_termination() {
    rcinit_term_register(0, note, const_cast<char*>("0"));
    // Takes far longer than the group is given, so the callback registered behind it never gets
    // its turn, while group 0 is still ended.
    rcinit_term_register(3, hang, nullptr);
    rcinit_term_register(3, note, const_cast<char*>("3 too late"));
    rcinit_term_register(7, note, const_cast<char*>("7"));
    rcinit_term_register(7, note, const_cast<char*>("7 again"));
    EXPECT_FALSE(rcinit_term_register(8, note, nullptr));
}

TEST(Rcinit, EndsTheGroupsFromTheLastWithinTheirTimes) {
    testing_kernel::run([] {
        start_and_wait(Table<kTwoFunctions>::kTable,
                       [](const char* property, std::uint32_t* value) {
                           if (std::string(property) != "rcinit_term_timeout_group_3") return false;
                           *value = 400;
                           return true;
                       });
        // Drops what start-up wrote, so that the trace holds the shutdown alone.
        trace.clear();
        register_termination();
        EXPECT_EQ(rcinit_term_get_timeout(7), 5000u);
        EXPECT_EQ(rcinit_term_get_timeout(8), 0u);

        const std::uint64_t before = kron_sysclock_get_ticks();
        rcevt_signal_by_name("ssr:shutdown");
        rcevt_wait_count(rcevt_create("ssr:ack"), 1);
        // 192,000 ticks are 10 ms, and adding half of that rounds to the nearest. The result of 40
        // is 400 ms, the time-out of group 3; the other groups add next to nothing.
        EXPECT_EQ((kron_sysclock_get_ticks() - before + 96'000) / 192'000, 40u);  // ticks
    });
    EXPECT_EQ(trace, (std::vector<std::string>{"7", "7 again", "0"}));
}

TEST(Rcinit, AGroupThatDoesNotEndIsFatalWhenSetSo) {
    const auto die = [] {
        testing_kernel::run([] {
            start_and_wait(Table<kTwoFunctions>::kTable,
                           [](const char* property, std::uint32_t* value) {
                               *value = 1;
                               return std::string(property) == "rcinit_term_err_fatal_enable";
                           });
            register_termination();
            rcevt_signal_by_name("ssr:shutdown");
            testing_kernel::sleep_ms(1000);
        });
    };
    EXPECT_FATAL(die(), "termination.cpp");
}

TEST(Rcinit, AFullHeapIsNoRequestForAShutdown) {
    owner = [] {
        // Made while there is still memory, so that the framework finds the event later and fails
        // at registering for it instead.
        rcevt_create("ssr:shutdown");
        // Takes blocks of a size until none is left, then halves the size, down to single bytes,
        // so that not even a small registration fits.
        for (std::size_t size = heap::record().usable; size != 0; size /= 2) {
            while (heap::malloc(size) != nullptr) continue;
        }
    };
    EXPECT_FATAL(testing_kernel::run([] { start_and_wait(Table<kOwned>::kTable); }), "rcinit.cpp");
}

TEST(Rcinit, AShutdownRequestDuringStartUpIsNotLost) {
    // Comes before the framework registers for the event. The count is then already 1, so it skips
    // the wait and goes straight on to the shutdown.
    owner = [] { rcevt_signal_by_name("ssr:shutdown"); };
    testing_kernel::run([] {
        start_and_wait(Table<kOwned>::kTable);
        EXPECT_NE(rcevt_wait_count(rcevt_create("ssr:ack"), 1), nullptr);
    });
}

}  // namespace
