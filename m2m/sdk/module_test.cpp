// Modules as customers build them, from image to end.
#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <deque>
#include <fstream>
#include <functional>
#include <iterator>
#include <map>
#include <random>
#include <vector>

#include "core/kernel/module/module.h"
#include "core/kernel/signals.h"
#include "core/kernel/testing.h"
#include "m2m/m2mb/os/os.h"
#include "m2m/m2mb/rm/rm.h"
#include "m2m/sdk/testing/probe.h"
#include "platform/flash/files.h"
#include "platform/flash/testing.h"
#include "platform/hw/clock.h"
#include "platform/log/log.h"
#include "platform/modules/image.h"
#include "platform/modules/services.h"

namespace {

using modules::Access;
using probe::Order;
using Bytes = std::vector<std::uint8_t>;

constexpr std::uint32_t kNone = ~0u;

// What the module is to do, and what it answered.
struct {
    // Taken from the front, one each time the module asks. All running modules share this queue.
    std::deque<Order> orders;
    // What the module passes when it asks for its next order. The first entry of a start precedes
    // any order.
    std::vector<std::uint32_t> results;
    std::vector<std::array<std::uint32_t, 3>> reports;
    std::function<void()> in_module;  // runs in its thread, at a report
} g;

// Stands in for the firmware's requests. A report is stored before `in_module` runs, so that
// function can already read it. Any other request delivers the result of the last order and
// fetches the next one; with none left the module is told to return, so a test need not end its
// list with kReturn.
std::int32_t serve(std::uint32_t index, std::uint32_t p0, std::uint32_t p1, std::uint32_t p2) {
    // The hook gets the number counted from the first request, while probe::kReport is the full
    // identifier.
    if (index + modules::kFirstRequest == probe::kReport) {
        g.reports.push_back({p0, p1, p2});
        if (g.in_module) g.in_module();
        return static_cast<std::int32_t>(reinterpret_cast<std::uint32_t>(&g));
    }
    g.results.push_back(p0);
    const Order next = g.orders.empty() ? Order::kReturn : g.orders.front();
    if (!g.orders.empty()) g.orders.pop_front();
    return static_cast<std::int32_t>(next);
}

Bytes probe_image() {
    std::ifstream in(PROBE_IMAGE, std::ios::binary);
    return {std::istreambuf_iterator<char>(in), {}};
}

void store(const Bytes& image, const char* name = "/mod/probe.bin") {
    EXPECT_EQ(flash::replace(flash::Path(name), image.data(), image.size(),
                             {.missing = true, .directories = true}),
              fs_error::kNone);
}

// One instance serves all tests. Loading into it is refused while it is loaded, so each test has
// to leave it unloaded.
modules::Instance instance;

// Runs the orders in a fresh start of the module, and gives their results.
std::vector<std::uint32_t> obey(std::deque<Order> orders) {
    // Results and reports start empty, but `in_module` stays as it was. Tests therefore reset it
    // before they end, above all where it holds references to their local variables.
    g.orders = std::move(orders);
    g.results.clear();
    g.reports.clear();
    EXPECT_EQ(modules::start(instance), kernel::kSuccess);
    // The module has this one second for all its orders; what is still going on afterwards is
    // stopped.
    testing_kernel::sleep_ms(1000);
    EXPECT_EQ(modules::stop(instance), kernel::kSuccess);
    // Drops the entry from before the first order. One order that is carried out leaves one
    // result, and one that ends or holds the module leaves none, which is why many tests expect an
    // empty list.
    if (!g.results.empty()) g.results.erase(g.results.begin());
    return g.results;
}

// Loads the module once around the body, which may start it as often as it likes. The hook is set
// before the kernel runs, so that no start can come without it. If loading fails, ASSERT leaves
// the inner function, and neither the body nor the unloading takes place.
void run(const std::function<void()>& body) {
    const testing_flash::Folder folder;
    modules::set_request_hook(serve);
    testing_kernel::run([&] {
        store(probe_image());
        ASSERT_EQ(modules::load(instance, "probe", "/mod/probe.bin"), kernel::kSuccess);
        body();
        EXPECT_EQ(modules::unload(instance), kernel::kSuccess);
        EXPECT_EQ(instance.id, 0u);
    });
}

TEST(Modules, RunInTheirOwnRange) {
    run([] {
        const std::uint32_t id = instance.id;
        const std::uint32_t memory = instance.memory;
        // A second load into a loaded instance is refused and leaves it usable, as the starts
        // below show.
        EXPECT_EQ(modules::load(instance, "probe", "/mod/probe.bin"), kernel::kNotDone);
        bool code = false, data = false, local = false;
        g.in_module = [&] {
            // Only the first report carries addresses. They are looked at from within the request
            // because access is granted only while the module runs, as the end of this test shows.
            if (g.reports.size() != 1) return;
            const auto [stack, variable, function] = g.reports[0];
            local = modules::may_access(id, stack, 4, Access::kWrite);
            data = kron_addr_in_module_data(variable) && !kron_addr_in_module_code(variable);
            code = kron_addr_in_module_code(function) && !kron_addr_in_module_data(function);
        };
        // The second round expects the same 42 and 1 as the first, so what the module changed in
        // one start must not be seen in the next.
        for (int start = 0; start < 2; ++start) {
            EXPECT_EQ(obey({Order::kReportFacts}).size(), 1u);
            EXPECT_TRUE(code && data && local);
            ASSERT_EQ(g.reports.size(), 2u);
            EXPECT_GE(g.reports[0][1], memory);
            EXPECT_LT(g.reports[0][1], memory + instance.memory_size);
            // Initialised, and not what an earlier start has left.
            EXPECT_EQ(g.reports[1][0], 42u);
            EXPECT_EQ(g.reports[1][1], 1u);
        }
        g.in_module = nullptr;
        EXPECT_TRUE(obey({Order::kSleep}).empty()) << "it is stopped in its sleep";
        EXPECT_FALSE(modules::may_access(id, memory, 4, Access::kRead)) << "it does not run";
    });
}

TEST(Modules, UseTheKernel) {
    run([] {
        // One zero for each of the eight orders. An order that ended the module would also shorten
        // the list, so the comparison covers both a wrong result and a missing one.
        const std::vector<std::uint32_t> good{0, 0, 0, 0, 0, 0, 0, 0};
        const kernel::Ticks before = kernel::tick_get();
        EXPECT_EQ(obey({Order::kUseThreads, Order::kUseStatic, Order::kUsePools, Order::kUseOthers,
                        Order::kUnknownService, Order::kBadPointers, Order::kOverwriteBlocks,
                        Order::kMakeTooMuch}),
                  good);
        // `obey` sleeps for 1000 ms, which is 100 ticks of 10 ms, and what the module does in that
        // time must not add to it. The 5 ticks of slack are for starting and stopping.
        EXPECT_NEAR(kernel::tick_get() - before, 100, 5) << "the firmware measures time by it";
    });
}

TEST(Modules, CannotMaskInterruptsForTheFirmware) {
    run([] {
        // This runs in the module's thread but inside the request, and there interrupts have to be
        // open whatever the module did before asking.
        g.in_module = [] { EXPECT_EQ(kernel::interrupts_posture(), kernel::Posture::kOpen); };
        EXPECT_EQ(obey({Order::kReportMasked}), std::vector<std::uint32_t>{0});
        EXPECT_EQ(g.reports.size(), 1u);
        g.in_module = nullptr;
    });
}

TEST(Modules, LeaveTheFirmwareItsArithmetic) {
    run([] {
        // Both are static so that the function, which captures nothing, can write them. They are
        // read inside the request, since only there do they show the state in which firmware code
        // runs.
        static std::uint32_t flags, control;
        g.in_module = [] {
            flags = __builtin_ia32_readeflags_u32();
            control = __builtin_ia32_stmxcsr();
        };
        EXPECT_EQ(obey({Order::kOddArithmetic}), std::vector<std::uint32_t>{0});
        // The direction flag of x86. Compiled code relies on its being clear, as string
        // instructions would otherwise run towards lower addresses.
        constexpr std::uint32_t kBackwards = 1 << 10;
        EXPECT_EQ(flags & kBackwards, 0u);
        // The mask leaves out the six low bits, which merely record past exceptions. The rest must
        // be 0x1F80, the usual state of x86: all exceptions masked, rounding to nearest, and small
        // numbers not replaced by zero.
        EXPECT_EQ(control & 0xFFC0, 0x1F80u);
        g.in_module = nullptr;
    });
}

TEST(Modules, AreStoppedByAnInvalidAccess) {
    run([] {
        // Where the address depends on where the module was loaded, only the start of the line is
        // compared. The jump to null has both addresses at 0, since it is the fetch of the
        // instruction that fails.
        const struct {
            Order order;
            const char* line;
        } cases[] = {
            {Order::kWriteToNull, "invalid access at 0x00000000"},
            {Order::kJumpToNull, "invalid access at 0x00000000, pc 0x00000000"},
            {Order::kWriteCode, "invalid access at 0x"},
            {Order::kDivideByZero, "arithmetic fault"},
            {Order::kOverflowStack, "invalid access at 0x"},
        };
        for (const auto& c : cases) {
            std::string log;
            log_capture(&log);
            // A fault ends the thread before it can ask again, so no result comes. If it did
            // survive, the result of the order would make the list longer and the test fail.
            EXPECT_TRUE(obey({c.order, Order::kReturn}).empty());
            log_capture(nullptr);
            EXPECT_NE(log.find(c.line), log.npos) << c.line << " in " << log;
            EXPECT_NE(log.find("ends thread Module Start Thread"), log.npos) << log;
        }
        // And it is as good as new.
        EXPECT_EQ(obey({Order::kUsePools}).front(), 0u);
    });
}

// In real time: only the host's signal brings the firmware back.
TEST(Modules, ThatLoopStopNobody) {
    hw::clock_mode(hw::ClockMode::kHost);
    run([] {
        static int rounds = 0;
        // It can count only when the more urgent module is made to give way. In the second that
        // `obey` waits, sleeps of 50 ms allow about 20 rounds; more than 2 are asked for, which
        // leaves room for a slow host.
        testing_kernel::spawn("less urgent", 250, [] {
            for (;; ++rounds) testing_kernel::sleep_ms(50);
        });
        for (const Order order : {Order::kLoop, Order::kPoll, Order::kPassOn, Order::kResume,
                                  Order::kHold, Order::kLoseStack}) {
            const std::uint64_t before = hw::clock_now();
            rounds = 0;
            EXPECT_TRUE(obey({order}).empty());
            EXPECT_GT(rounds, 2);
            // The module never ends by itself here, so this also limits how long stopping it may
            // take.
            EXPECT_LT(hw::clock_now() - before, 30ull * hw::kCountsPerSecond);
        }
        EXPECT_EQ(obey({Order::kUsePools}).front(), 0u);
    });
}

// Nor many together, for longer than one of them, whatever a more urgent one does.
TEST(Modules, ThatLoopInManyThreadsStopNobodyForLong) {
    hw::clock_mode(hw::ClockMode::kHost);
    run([] {
        static std::uint64_t longest = 0;
        // Measures the longest time between two of its own wakings. It sleeps for 20 ms, so
        // anything far above that is time in which it was kept from running; less than half a
        // second is allowed.
        testing_kernel::spawn("watchdog", 10, [] {
            for (std::uint64_t before = hw::clock_now();;) {
                testing_kernel::sleep_ms(20);
                longest =
                    std::max(longest, hw::clock_now() - std::exchange(before, hw::clock_now()));
            }
        });
        obey({Order::kLoopAll});
        EXPECT_LT(longest, hw::kCountsPerSecond / 2);
    });
}

TEST(Modules, ThatWorkNowAndThenAreOnTimeBesideThoseThatLoop) {
    hw::clock_mode(hw::ClockMode::kHost);
    run([] {
        obey({Order::kWorkBesideLoops});
        // Both halves are needed: the limit on the first word of each report says nothing if
        // hardly any report came in the second that `obey` waits.
        EXPECT_GT(g.reports.size(), 4u);
        for (const auto& report : g.reports) EXPECT_LT(report[0], 6u);
    });
}

// Nor one that is more urgent than what works for it, and always has another request: the worker of
// the module API, or any other thread of the firmware.
TEST(Modules, ThatKeepTheFirmwareBusyStopNobody) {
    hw::clock_mode(hw::ClockMode::kHost);
    run([] {
        // The worker has to be there before `m2mb_worker_call` gives it work.
        m2mb_os_init();
        m2mb_rm_start();
        static int rounds = 0;
        testing_kernel::spawn("less urgent", 250, [] {
            for (;; ++rounds) testing_kernel::sleep_ms(50);
        });
        // Keeps the processor busy for 5 ms, a two-hundredth of a second, without sleeping. It is
        // static so that functions without captures can use it.
        static const auto compute = [] {
            const std::uint64_t end = hw::clock_now() + hw::kCountsPerSecond / 200;
            while (hw::clock_now() < end) continue;
        };
        static kron_signal_t asked, answered;
        kron_signal_init(&asked);
        kron_signal_init(&answered);
        // Serves one request at a time: it waits for `asked`, computes, and sets `answered` in the
        // step of the loop. Both waits clear their bit, so an old answer cannot satisfy a later
        // request.
        testing_kernel::spawn("serves", 231, [] {
            for (;; kron_signal_set(&answered, 1)) {
                kron_signal_wait(&asked, 1, kSignalClear);
                compute();
            }
        });
        // The two ways to keep the firmware working: through the worker of the module API, and
        // through a thread that is woken by a signal. Both are less direct than computing in the
        // module's own thread, as the time is spent elsewhere.
        void (*const requests[])() = {
            [] {
                const auto work = [](auto...) -> std::int32_t {
                    compute();
                    return 0;
                };
                std::uint8_t records[2][M2MB_RM_LARGEST_RECORD]{};
                M2MB_RM_WORK_T message{nullptr, 0, records[0], records[1], 0, work};
                m2mb_worker_call(&message);
            },
            [] {
                kron_signal_set(&asked, 1);
                kron_signal_wait(&answered, 1, kSignalClear);
            },
        };
        for (const auto request : requests) {
            // Each start of the module begins with its own priority again, so the change is made
            // at each report. At 50 the module is more urgent than the serving thread at 231 and
            // the counting one at 250.
            g.in_module = [=] {
                constexpr std::uint32_t kUrgent = 50;
                kernel::thread_priority_change(kernel::current(), kUrgent, nullptr);
                request();
            };
            rounds = 0;
            // 200 requests of 5 ms fill the whole second that `obey` waits, so there is always
            // another one. About 20 rounds of 50 ms would fit beside them, and more than 10 are
            // wanted.
            obey(std::deque<Order>(200, Order::kReportFacts));
            EXPECT_GT(rounds, 10);
        }
        g.in_module = nullptr;
    });
}

TEST(Modules, ThatComputeGiveWayOnceATickAndWhenTheyYield) {
    hw::clock_mode(hw::ClockMode::kHost);
    run([] {
        static int turns;
        // It gives the processor up after each turn, so `turns` counts how often the module let
        // something less urgent run.
        testing_kernel::spawn("least urgent", kernel::kLowestPriority, [] {
            for (;; ++turns) kernel::thread_relinquish();
        });
        g.in_module = nullptr;
        // Starts the module itself instead of using `obey`, so as to count only in a window of 500
        // ms, after 300 ms in which the start has settled. The count is copied before stopping,
        // since the thread counts on meanwhile.
        const auto turns_beside = [](Order order) {
            g.orders = {order};
            EXPECT_EQ(modules::start(instance), kernel::kSuccess);
            testing_kernel::sleep_ms(300);
            turns = 0;
            testing_kernel::sleep_ms(500);
            const int result = turns;
            EXPECT_EQ(modules::stop(instance), kernel::kSuccess);
            return result;
        };
        // Also while the host's signal comes more often than the tick.
        static hw::Alarm often{.fire = [](void*) {
            hw::alarm_set(often, hw::clock_now() + hw::kCountsPerSecond / 1000);
        }};
        hw::alarm_set(often, hw::clock_now());
        const int in_ticks = turns_beside(Order::kPoll);
        hw::alarm_clear(often);
        // The window has 50 ticks but about 500 signals. Giving way once a tick makes about 50
        // turns, and giving way at each signal would go far beyond 200.
        EXPECT_GT(in_ticks, 2);
        EXPECT_LT(in_ticks, 200);  // of 50 ticks
        // The 50 ticks alone could not bring more than 300 turns, so the yielding itself must let
        // the other thread in. The frequent alarm is off by now and cannot help.
        EXPECT_GT(turns_beside(Order::kYield), 300);
    });
}

TEST(Modules, ThatComputeShareTheTime) {
    hw::clock_mode(hw::ClockMode::kHost);
    run([] {
        // The same image from a second file and in an instance of its own. `run` looks after the
        // first instance only, so this one is stopped and unloaded below.
        modules::Instance other;
        store(probe_image(), "/mod/other.bin");
        ASSERT_EQ(modules::load(other, "other", "/mod/other.bin"), kernel::kSuccess);
        static std::map<const kernel::Thread*, int> calls;
        g.in_module = [] { ++calls[kernel::current()]; };
        // Both modules take from this one queue. It is long enough that neither should run dry and
        // return while they are compared.
        g.orders.assign(1'000'000, Order::kReportFacts);
        ASSERT_EQ(modules::start(instance), kernel::kSuccess);
        ASSERT_EQ(modules::start(other), kernel::kSuccess);
        testing_kernel::sleep_ms(500);
        // What was counted during the first half second is dropped, as one module started before
        // the other.
        calls.clear();
        testing_kernel::sleep_ms(500);
        // Each module reports from one thread. A single entry would mean that one of them got no
        // turn at all.
        ASSERT_EQ(calls.size(), 2u);
        const auto [few, many] = std::minmax(calls.begin()->second, calls.rbegin()->second);
        // A rough share is enough: if one made 400 calls, the other needs at least 101.
        EXPECT_GT(few, many / 4);
        EXPECT_EQ(modules::stop(instance), kernel::kSuccess);
        EXPECT_EQ(modules::stop(other), kernel::kSuccess);
        EXPECT_EQ(modules::unload(other), kernel::kSuccess);
        g.in_module = nullptr;
    });
}

// Neither one that computed for long nor the time between them counts.
TEST(Modules, AreAsUrgentInEachCallbackAsTheyWant) {
    hw::clock_mode(hw::ClockMode::kHost);
    run([] {
        g.orders = {Order::kOfferCalls};
        ASSERT_EQ(modules::start(instance), kernel::kSuccess);
        testing_kernel::sleep_ms(100);
        ASSERT_EQ(g.reports.size(), 1u);

        static const kernel::Thread* caller;
        // Lets the module compute in a callback and reads the priority of its thread after the
        // given time. The looking thread has priority 10, so it gets through, and it stores the
        // priority before it sets `done`, whose address the callback was given.
        const auto priority_after = [](std::uint32_t ms) {
            static std::uint32_t done, priority;
            done = 0;
            testing_kernel::spawn("looks", 10, [=] {
                testing_kernel::sleep_ms(ms);
                kernel::ThreadInfo info;
                kernel::thread_info(caller, &info);
                priority = info.priority;
                done = 1;
            });
            // Runs in the thread that makes the call, before the module's function, and so tells
            // whose priority to look at. Returning true lets the call go on.
            const auto note = [](const std::uint32_t(&)[5]) {
                caller = kernel::current();
                return true;
            };
            const std::uint32_t words[8] = {reinterpret_cast<std::uint32_t>(&done)};
            EXPECT_TRUE(modules::call(instance.id, g.reports[0][1], words, nullptr, note));
            return priority;
        };
        // A callback that computes for 500 ms sinks to the lowest priority. After a pause the next
        // one is seen at 190 again after 20 ms, so neither the earlier computing nor the pause is
        // held against it.
        EXPECT_EQ(priority_after(500), kernel::kLowestPriority);
        testing_kernel::sleep_ms(20);
        EXPECT_EQ(priority_after(20), 190u);
        EXPECT_EQ(modules::stop(instance), kernel::kSuccess);
    });
}

TEST(Modules, AreCalledBackInTheirOwnThread) {
    run([] {
        const std::uint32_t id = instance.id;
        using Function = std::uint32_t (*)(std::uint32_t, std::uint32_t, std::uint32_t,
                                           std::uint32_t, std::uint32_t);
        static std::uint32_t sum, sum_plain, fail;
        static std::vector<std::uint32_t> cleaned;
        // Called with the words of the callback. Keeping the fifth shows for which call it ran.
        const auto clean_up = [](const std::uint32_t(&words)[5]) { cleaned.push_back(words[4]); };
        // Registering happens inside a request, as it applies to the module whose thread is
        // running. Only the first report brings the three addresses; later ones come from the
        // callbacks themselves.
        g.in_module = [&] {
            if (g.reports.size() != 1) return;
            const auto [function, failing, dispatcher] = g.reports[0];
            const auto firmware = reinterpret_cast<std::uint32_t>(serve);
            const struct {
                std::uint32_t id, function, dispatcher;
                int result;
            } cases[] = {{32, function, dispatcher, 0},   {31, function, dispatcher, -1},
                         {128, function, dispatcher, -1}, {40, function, 0, -1},
                         {40, firmware, dispatcher, 3},   {40, function, firmware, 3}};
            for (const auto& c : cases) {
                EXPECT_EQ(kron_module_callback_register(c.id, 0, 0, c.function, c.dispatcher, &sum,
                                                        clean_up),
                          c.result);
            }
            // Registering the same function under another identifier must give the same callable
            // address, not a second one.
            const std::uint32_t first = sum;
            kron_module_callback_register(33, 0, 0, function, dispatcher, &sum, clean_up);
            EXPECT_EQ(sum, first) << "the same callback";
            sum_plain = kron_module_callable({function, 0, nullptr});
            EXPECT_NE(sum_plain, 0u);
            fail = kron_module_callable({failing, 0, nullptr});
            EXPECT_NE(fail, 0u);
            EXPECT_EQ(kron_module_callable({firmware, 0, nullptr}), 0u);
        };
        g.orders = {Order::kOfferCallbacks};
        ASSERT_EQ(modules::start(instance), kernel::kSuccess);
        testing_kernel::sleep_ms(100);
        ASSERT_EQ(g.reports.size(), 1u);
        const std::uint32_t function = g.reports[0][0];
        EXPECT_EQ(kron_module_of_callable(sum), id);
        // Only the exact address of a callable counts, not one that lies within it.
        EXPECT_EQ(kron_module_of_callable(sum + 1), 0u);

        // Called like an ordinary function from a firmware thread. It returns 0 at once, and the
        // module's thread does the work later.
        EXPECT_EQ(reinterpret_cast<Function>(sum)(1, 2, 3, 4, 5), 0u);
        reinterpret_cast<Function>(fail)(0, 0, 0, 0, 0);
        reinterpret_cast<Function>(sum_plain)(10, 2, 3, 4, 6);
        EXPECT_EQ(g.reports.size(), 1u) << "it is only queued";
        testing_kernel::sleep_ms(100);
        // One report from the start and one from each of the two adding callbacks. The failing one
        // between them adds none and does not keep the last from running.
        ASSERT_EQ(g.reports.size(), 3u);
        // The first word is a sum: 1 + 2 = 3 here, and 10 + 2 = 12 for the other.
        EXPECT_EQ(g.reports[1], (std::array<std::uint32_t, 3>{3, 3, 4}));
        EXPECT_EQ(g.reports[2], (std::array<std::uint32_t, 3>{12, 3, 4}));
        // Only the registered callback has a function to clean up with, so its fifth word, 5, is
        // there, and the 6 of the plain one is not.
        EXPECT_EQ(cleaned, std::vector<std::uint32_t>{5});

        std::uint32_t result = 0;
        // This way waits for the result: 1 + 2 + 3 + 4 + 5 = 15. An address beyond the module's
        // code is refused on the next lines.
        EXPECT_TRUE(modules::call(id, function, {1, 2, 3, 4, 5}, &result));
        EXPECT_EQ(result, 15u);
        EXPECT_FALSE(modules::call(id, function + 0x00100000, {}, &result));

        g.in_module = nullptr;
        EXPECT_EQ(modules::stop(instance), kernel::kSuccess);
        // With the module stopped, its addresses stay harmless to call: the direct call is
        // refused, the callable returns 0, and it no longer belongs to a module.
        EXPECT_FALSE(modules::call(id, function, {}, &result));
        EXPECT_EQ(reinterpret_cast<Function>(sum)(1, 2, 3, 4, 5), 0u);
        EXPECT_EQ(kron_module_of_callable(sum), 0u);
    });
}

// A request may call back into the module in the same thread.
TEST(Modules, CallsWithinCallsHaveAnEnd) {
    run([] {
        static std::uint32_t sum;
        static std::vector<bool> came_back;
        // The called function reports too, and that runs this function again, one level deeper in
        // the same thread. If a call came back properly it would give 1 + 1 + 1 + 1 + 1 = 5.
        g.in_module = [] {
            if (g.reports.size() == 1) sum = g.reports[0][0];
            std::uint32_t result = 0;
            const bool done =
                modules::call(kron_current_module().id, sum, {1, 1, 1, 1, 1}, &result);
            came_back.push_back(done && result == 5);
        };
        std::string log;
        log_capture(&log);
        EXPECT_TRUE(obey({Order::kOfferCallbacks}).empty());
        log_capture(nullptr);
        EXPECT_NE(log.find("too many calls within calls"), log.npos) << log;
        // The innermost call ends the thread, and with it all module code on the way out.
        EXPECT_EQ(std::ranges::count(came_back, true), 0);
        g.in_module = nullptr;
    });
}

TEST(Modules, TellServicesThatTheyEnd) {
    run([] {
        static std::vector<std::uint32_t> told;
        static bool release, writable;
        static std::uint32_t buffer;
        // Called twice when a stop finds a request under way: first when the stop begins, then
        // when the last thread is through. `writable` keeps the outcome of the last call, so the
        // module's memory must still be there even then.
        kron_module_on_end([](std::uint32_t id) {
            told.push_back(id);
            release = true;
            writable = kron_copy_to_module(id, reinterpret_cast<void*>(buffer), 4, &id, 4) == 0;
        });
        const std::uint32_t id = instance.id;

        // A request that is under way comes to its end first.
        static bool done;
        // The request ends only after the first notice has set `release`. So the stop must give
        // notice before it waits, or this loop would never be left.
        g.in_module = [] {
            buffer = g.reports[0][0];
            while (!release) testing_kernel::sleep_ms(10);
            done = true;
        };
        g.orders = {Order::kReportFacts};
        ASSERT_EQ(modules::start(instance), kernel::kSuccess);
        testing_kernel::sleep_ms(100);
        EXPECT_FALSE(done);
        EXPECT_EQ(modules::stop(instance), kernel::kSuccess);
        EXPECT_TRUE(done && writable);
        EXPECT_EQ(told, (std::vector<std::uint32_t>{id, id}));
        // After the stop the same copy to the same address is refused.
        EXPECT_EQ(kron_copy_to_module(id, reinterpret_cast<void*>(buffer), 4, &id, 4), -9);
        g.in_module = nullptr;
    });
}

TEST(Modules, ARequestThatLastsIsNotCutOff) {
    run([] {
        static int told, done;
        kron_module_on_end([](std::uint32_t) { ++told; });
        g.in_module = [] {
            // 1000 ticks of 10 ms are 10 s, which is longer than a stop is willing to wait.
            kernel::thread_sleep(1000);
            ++done;
        };
        std::string log;
        log_capture(&log);
        g.orders = {Order::kEndInReport};
        ASSERT_EQ(modules::start(instance), kernel::kSuccess);
        testing_kernel::sleep_ms(3000);
        // The entry from before the first order and the result of kEndInReport. The module's main
        // thread has gone on while another of its threads is still in the request.
        EXPECT_EQ(g.results, (std::vector<std::uint32_t>{0, 0})) << "ended and deleted";

        // The stop gives up waiting but does not cut the request off, as `done` is still 0 below.
        // Until the request ends, the instance can be neither started nor unloaded.
        EXPECT_EQ(modules::stop(instance), kernel::kNotDone);
        log_capture(nullptr);
        EXPECT_NE(log.find("thread reporter is still in request 0x10001"), log.npos) << log;
        EXPECT_EQ(modules::start(instance), kernel::kNotDone);
        EXPECT_EQ(modules::unload(instance), kernel::kNotDone);
        EXPECT_TRUE(modules::is_late(instance));
        EXPECT_EQ(told, 1);
        EXPECT_EQ(done, 0);

        // The request needs 10 s. The two sleeps make 9, and the stop in between has waited for
        // the rest. No second stop is needed: the late module ends when its request does, and the
        // second notice follows.
        testing_kernel::sleep_ms(6000);
        EXPECT_FALSE(modules::is_running(instance));
        EXPECT_EQ(told, 2);
        EXPECT_EQ(done, 1);
        // The instance can be used again, and this ordinary run adds a single notice.
        EXPECT_TRUE(obey({}).empty());
        EXPECT_EQ(told, 3);
        g.in_module = nullptr;
    });
}

// Puts a word into the object of an image, whose checks are right again.
Bytes changed(const Bytes& image, std::size_t offset, std::uint32_t word) {
    // Offsets count from the start of the object, behind the header, and the word must lie wholly
    // within it. Making the image anew gives it matching checks, so a load gets as far as the
    // changed word and is not refused for a wrong sum.
    Bytes object(image.begin() + modules::kHeaderSize, image.end());
    std::memcpy(object.data() + offset, &word, sizeof word);
    return modules::make_image({}, object);
}

TEST(Modules, UnsoundImagesAreRefused) {
    const testing_flash::Folder folder;
    testing_kernel::run([] {
        const Bytes good = probe_image();
        const auto word_at = [&](std::size_t offset) {
            std::uint32_t word;
            std::memcpy(&word, good.data() + modules::kHeaderSize + offset, sizeof word);
            return word;
        };
        // Of a 32-bit object: program headers of 32 bytes follow the header of 52.
        constexpr std::size_t kProgram = 52, kProgramSize = 32;
        // Walks the program headers of the ELF object until the type matches. There is no other
        // end, so the probe must have such a header; 1 is a segment to load and 2 the dynamic
        // table.
        const auto program = [&](unsigned type) {
            std::size_t offset = kProgram;
            while (word_at(offset) != type) offset += kProgramSize;
            return offset;
        };
        const std::size_t load = program(1), dynamic = program(2);
        // The table lies at the file offset in the second word of its program header. Its entries
        // are 8 bytes, a tag and a value, and the tag looked for must be there.
        const auto dynamic_entry = [&](unsigned tag) {
            std::size_t offset = word_at(dynamic + 4);
            while (word_at(offset) != tag) offset += 8;
            return offset;
        };
        // Tag 17 holds the address of the relocations. It is used as an offset into the object,
        // which is right as long as both agree for that segment.
        const std::size_t relocations = word_at(dynamic_entry(17) + 4);

        // Finds the first segment whose flags have bit 0 set, which marks it as executable.
        std::size_t code = load;
        while ((word_at(code + 24) & 1) == 0) code += kProgramSize;

        const auto cut = [&](std::size_t size) { return Bytes(good.begin(), good.begin() + size); };
        const auto flipped = [&](std::size_t offset) {
            Bytes image = good;
            image[offset] ^= 1;
            return image;
        };
        // The first group damages the header or the length, the second the object behind correct
        // checks. For the processor, 3 | 62 << 16 is 0x003E0003: still a shared object, but for
        // x86-64. Turning tag 14, the object's own name, into 1 makes it name another object that
        // it needs. The very large sizes and offsets would wrap round in 32 bits if they were
        // simply added.
        const struct {
            const char* why;
            Bytes image;
        } cases[] = {
            {"empty", {}},
            {"half a header", cut(100)},
            {"no body", cut(modules::kHeaderSize)},
            {"cut short", cut(good.size() - 4)},
            {"mark", flipped(0)},
            {"unused byte of the header", flipped(90)},
            {"check of the body", flipped(modules::kBodyCrcOffset)},
            {"check of the header", flipped(modules::kHeaderCrcOffset)},
            {"body", flipped(good.size() - 1)},
            {"no object", changed(good, 0, 0)},
            {"another processor", changed(good, 16, 3 | 62 << 16)},
            {"program headers beyond the end", changed(good, 28, 0xFFFFFFF0)},
            {"entry in data", changed(good, 24, word_at(dynamic + 8))},
            {"entry beyond the end", changed(good, 24, 0xFFFFFFFF)},
            {"segment beyond the file", changed(good, load + 4, 0xFFFFF000)},
            {"segment size that overflows", changed(good, load + 16, 0xFFFFFFFF)},
            {"memory size that overflows", changed(good, load + 20, 0xFFFFFFFF)},
            {"segments that overlap", changed(good, load + 20, 0x2000)},
            {"code that is not in the file", changed(good, code + 16, 0)},
            {"relocation outside", changed(good, relocations, 0x00F00000)},
            {"relocation in code", changed(good, relocations, 0x1000)},
            {"relocation of another kind", changed(good, relocations + 4, 1)},
            {"relocations beyond the end", changed(good, dynamic_entry(18) + 4, 0x7FFFFFF8)},
            {"needs another object", changed(good, dynamic_entry(14), 1)},
            {"initialisers beyond the end", changed(good, dynamic_entry(27) + 4, 0x7FFFFFFC)},
        };
        for (const auto& c : cases) {
            store(c.image);
            std::string log;
            log_capture(&log);
            // An unsound file is a bad option, while a missing one, below, is a bad object. Either
            // way the instance stays empty, so the next case can use it.
            EXPECT_EQ(modules::load(instance, "bad", "/mod/probe.bin"), kernel::kBadOption)
                << c.why;
            log_capture(nullptr);
            EXPECT_TRUE(log.starts_with("module file /mod/probe.bin: ")) << c.why;
            EXPECT_EQ(instance.id, 0u);
        }
        EXPECT_EQ(modules::load(instance, "none", "/mod/none.bin"), kernel::kBadObject);

        // Zeros are an instruction that writes to where a register points.
        store(changed(good, word_at(code + 4) + word_at(24) - word_at(code + 8), 0));
        // The word went to the entry point: its address less that of the code segment, plus the
        // segment's offset in the file. Loading succeeds because it looks at tables and not at
        // instructions, and the fault comes only when the module starts.
        ASSERT_EQ(modules::load(instance, "zeros", "/mod/probe.bin"), kernel::kSuccess);
        std::string log;
        log_capture(&log);
        obey({});
        log_capture(nullptr);
        EXPECT_NE(log.find("module probe.bin: invalid access at 0x00000000"), log.npos) << log;
        EXPECT_EQ(modules::unload(instance), kernel::kSuccess);

        // Any word of the tables at the start of the object may hold anything.
        std::minstd_rand random(1);
        for (int i = 0; i < 1000; ++i) {
            // Even rounds change the first 0x1A0 bytes, odd ones the 0xA0 bytes of the dynamic
            // table. Dividing and multiplying by 4 aligns the offset: 103 becomes 100.
            const std::size_t offset = i % 2 == 0 ? random() % 0x1A0 / 4 * 4
                                                  : word_at(dynamic + 4) + random() % 0xA0 / 4 * 4;
            // Every third word is drawn from the full range; the others stay below 0x8000, where
            // they are more likely to pass for an offset or address and get further into the
            // checks.
            const std::uint32_t word = i % 3 == 0 ? random() : random() % 0x8000;
            store(changed(good, offset, word));
            // Either answer will do, as some changes do no harm. What matters is that loading
            // comes back, and that whatever it accepted can be unloaded. None of these images is
            // started.
            if (modules::load(instance, "any", "/mod/probe.bin") == kernel::kSuccess) {
                EXPECT_EQ(modules::unload(instance), kernel::kSuccess);
            }
        }

        // A bare object starts only with somebody's approval.
        store(Bytes(good.begin() + modules::kHeaderSize, good.end()));
        ASSERT_EQ(modules::load(instance, "bare", "/mod/probe.bin"), kernel::kSuccess);
        // Without the header the object loads but may not start. Approval fails with -7 while
        // there is nobody to ask, succeeds once a verifier agrees, and gives -4 when it is asked
        // for again.
        EXPECT_EQ(modules::start(instance), kernel::kNotAvailable);
        EXPECT_EQ(kron_module_auth_image(instance), -7);
        kron_module_set_verifier([](const modules::Instance&) { return true; });
        EXPECT_EQ(kron_module_auth_image(instance), 0);
        EXPECT_EQ(kron_module_auth_image(instance), -4);
        EXPECT_EQ(modules::start(instance), kernel::kSuccess);
        // Here the module is unloaded without a stop before it.
        EXPECT_EQ(modules::unload(instance), kernel::kSuccess);
    });
}

}  // namespace
