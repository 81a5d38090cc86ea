#include "dataservices/iot_app/debug/debug.h"

#include <gtest/gtest.h>

#include "dataservices/iot_app/debug/testing/link.h"
#include "platform/log/log.h"
#include "platform/modules/debug.h"
#include "platform/testing/mutate/mutate.h"

namespace {

using namespace workers;
using testing_debug::Debugger;
using testing_debug::hex;
using testing_debug::Module;
using testing_kernel::sleep_ms;

constexpr std::uint32_t kMove = 4, kNop = 10;  // within `echo`

std::string word(std::uint32_t value) { return hex(__builtin_bswap32(value), "%08x"); }
std::uint32_t address(const void* object) { return reinterpret_cast<std::uint32_t>(object); }
std::uint8_t byte_at(std::uint32_t place) { return *reinterpret_cast<const std::uint8_t*>(place); }

std::uint32_t pc_of(const std::string& stop) {
    EXPECT_EQ(stop.substr(0, 6), "T050f:");
    return stop.size() == 39 ? __builtin_bswap32(std::stoul(stop.substr(6, 8), nullptr, 16)) : 0;
}

std::uint32_t step(Debugger& gdb) {
    EXPECT_EQ(gdb.ask("s"), "OK");
    return pc_of(gdb.hear());
}

void set_register(Debugger& gdb, unsigned number, std::uint32_t value) {
    EXPECT_EQ(gdb.ask("G" + gdb.ask("g").substr(0, 8 * number) + word(value) + "12"), "OK");
}

void break_at(Debugger& gdb, std::uint32_t place) {
    EXPECT_EQ(gdb.ask("Z0," + hex(place) + ",1"), "OK");
}

void stop_in(Debugger& gdb, Memory& memory, Who who, std::uint32_t offset = kNop) {
    break_at(gdb, memory.echo + offset);
    EXPECT_EQ(gdb.ask("c"), Debugger::kSilence);
    memory.calls[who] = 77;
    EXPECT_EQ(pc_of(gdb.hear()), memory.echo + offset);
}

// Whether each has made a turn meanwhile: start thread, task.
std::pair<bool, bool> moves(const Memory& memory, std::uint32_t ms = 100) {
    const Memory before = memory;
    sleep_ms(ms);
    return {memory.turns[kStartThread] != before.turns[kStartThread],
            memory.turns[kTask] != before.turns[kTask]};
}

void with_module(const std::function<void(Debugger&, Module&, Memory&)>& body) {
    testing_debug::run(true, [&](Debugger* gdb) {
        Module module(WORKERS_IMAGE);
        body(*gdb, module, *module.memory);
    });
}

TEST(DebugServer, AnswersEachPacket) {
    with_module([](Debugger& gdb, Module& module, Memory& memory) {
        EXPECT_EQ(gdb.ask("m0,1"), "Module not under debug state");
        EXPECT_EQ(gdb.ask("s"), "E04");
        EXPECT_EQ(gdb.ask("c"), Debugger::kSilence);
        stop_in(gdb, memory, kTask);
        const std::string data = hex(address(&memory.results[kCallback]));
        const std::string firmware = hex(address(&module.instance));
        const std::pair<std::string, std::string> kCases[] = {
            {"qSupported:xmlRegisters=i386", "QNonStop+;qXfer:features:read+;qXfer:osdata:read+"},
            {"qRegisterInfob",
             "name:fp;bitsize:32;offset:44;encoding:uint;format:hex;set:General "
             "Purpose Registers;ehframe::11;dwarf:11;generic:;"},
            {"qRegisterInfog", "E45"},
            {"qRegisterInfo10", "E45"},
            {"qXfer:features:read:target.xml:2,3", "mxml"},
            {"qXfer:features:read:target.xml:ffffffff,ffffffff", "l"},
            {"T" + gdb.ask("qC").substr(2), "OK"},
            {"T1", ""},
            {"k", ""},
            {"Z1,0,4", ""},
            {"Z0,0,4", "E04"},
            {"Z0,12345678901,4", "E00"},
            {"m0,0", ""},
            {"M0,0", "OK"},
            {"m12345678901,1", "E00"},
            {"m" + firmware + ",4", "E00"},
            {"mffffffff,2", "E00"},
            {"M" + firmware + ",1:00", "E02"},
            {"M" + data + ",4:0102fFx4", "OK"},
            {"M" + data + ",2 0909", "E01"},
            {"M" + data + ",2:090", "E01"},
            {"X" + data + ",2:a}", "E01"},
            {"X" + data + ",2:}\x03}]", "OK"},
            {"m" + data + ",4", "237dff04"},
            {"S" + data, "Invalid Module specified"},
            {"S " + firmware, "OK.Module selected."},
            {"m" + data + ",1", "23"},
        };
        for (const auto& [packet, reply] : kCases) EXPECT_EQ(gdb.ask(packet), reply) << packet;
        EXPECT_EQ(gdb.ask("m" + data + ",fff").size(), 890u);

        const Module other(WORKERS_IMAGE);
        EXPECT_EQ(gdb.ask("m" + hex(address(other.memory)) + ",1"), "E00")
            << "not the selected one";
    });
}

TEST(DebugServer, APlantedByteIsNeverSeen) {
    with_module([](Debugger& gdb, Module&, Memory& memory) {
        stop_in(gdb, memory, kTask, 0);
        const std::uint32_t nop = memory.echo + kNop;
        for (int twice = 0; twice < 2; ++twice) break_at(gdb, nop);
        EXPECT_EQ(gdb.ask("m" + hex(nop) + ",2"), "9066");
        EXPECT_EQ(gdb.ask("M" + hex(nop) + ",1:f8"), "OK");
        EXPECT_EQ(byte_at(nop), 0xCC);
        EXPECT_EQ(pc_of(gdb.ask("c")), nop);
        EXPECT_EQ(byte_at(nop), 0xF8);

        for (std::uint32_t i = 0; i < 99; ++i) break_at(gdb, address(&memory) + i);
        EXPECT_EQ(gdb.ask("Z0," + hex(nop) + ",1"), "E01");
        EXPECT_EQ(byte_at(nop), 0xF8);
    });
}

TEST(DebugServer, AStopHoldsItsModuleAndNoOtherForHours) {
    with_module([](Debugger& gdb, Module& module, Memory& memory) {
        stop_in(gdb, memory, kTask);
        const auto callback = reinterpret_cast<void (*)(std::uint32_t)>(
            modules::callable(module.instance.id, {memory.callback, 0, nullptr}));
        callback(kCallback);
        EXPECT_EQ(moves(memory, 3 * 3600 * 1000), std::pair(false, false));
        EXPECT_EQ(memory.turns[kCallback], 0u);
        const Module other(WORKERS_IMAGE);
        EXPECT_EQ(moves(*other.memory), std::pair(true, true));

        EXPECT_EQ(gdb.ask("c"), Debugger::kSilence);
        EXPECT_EQ(memory.results[kTask], 77u) << "it has lain in xmm3";
        EXPECT_EQ(memory.turns[kCallback], 1u);

        stop_in(gdb, memory, kStartThread);
        EXPECT_EQ(moves(memory), std::pair(false, true));
    });
}

// gdb takes a module that it joins for stopped, and drops a stop reply until it has said "c".
TEST(DebugServer, AStopBetweenBreakpointAndContinueIsToldThen) {
    with_module([](Debugger& gdb, Module&, Memory& memory) {
        break_at(gdb, memory.echo + kNop);
        memory.calls[kTask] = 77;
        EXPECT_EQ(gdb.hear(), Debugger::kSilence);
        EXPECT_EQ(pc_of(gdb.ask("c")), memory.echo + kNop);
        EXPECT_EQ(gdb.ask("c"), Debugger::kSilence);
        EXPECT_EQ(memory.results[kTask], 77u);
    });
}

TEST(DebugServer, ASecondThreadHitsAfterTheFirstStop) {
    with_module([](Debugger& gdb, Module&, Memory& memory) {
        stop_in(gdb, memory, kStartThread);
        const std::string registers = gdb.ask("g");
        break_at(gdb, memory.echo);
        memory.calls[kTask] = 5;
        EXPECT_EQ(gdb.hear(), Debugger::kSilence);
        EXPECT_EQ(gdb.ask("g"), registers);
        EXPECT_EQ(pc_of(gdb.ask("c")), memory.echo);
        gdb.ask("c");
        EXPECT_EQ(memory.results[kStartThread] + memory.results[kTask], 82u);
    });
}

TEST(DebugServer, StepsFollowJumpsAndPassKernelCalls) {
    with_module([](Debugger& gdb, Module& module, Memory& memory) {
        stop_in(gdb, memory, kTask, 0);
        break_at(gdb, memory.echo);  // as gdb leaves it behind after a call
        break_at(gdb, memory.echo + kMove);
        EXPECT_EQ(step(gdb), memory.echo + kMove);
        EXPECT_EQ(step(gdb), memory.echo + kNop);
        const std::uint32_t turns = memory.turns[kTask];
        for (int i = 0; i < 200 && memory.turns[kTask] == turns; ++i) {
            ASSERT_EQ(modules::module_at(step(gdb)), module.instance.id);
        }
        EXPECT_EQ(memory.turns[kTask], turns + 1) << "through its sleep";
        EXPECT_EQ(memory.results[kTask], 77u);
    });
}

TEST(DebugServer, AStepOutOfACallbackGoesOn) {
    with_module([](Debugger& gdb, Module& module, Memory& memory) {
        const auto echo = reinterpret_cast<void (*)(std::uint32_t)>(
            modules::callable(module.instance.id, {memory.echo, 0, nullptr}));
        break_at(gdb, memory.echo + kNop);
        echo(1);
        EXPECT_EQ(pc_of(gdb.ask("c")), memory.echo + kNop);
        step(gdb);
        step(gdb);
        EXPECT_EQ(gdb.ask("s"), "OK");
        EXPECT_EQ(gdb.hear(), Debugger::kSilence);
        EXPECT_EQ(moves(memory), std::pair(true, true));
        EXPECT_EQ(gdb.ask("s"), "E01");
    });
}

TEST(DebugServer, WildRegistersEndOnlyTheirThread) {
    testing_debug::run(true, [](Debugger* gdb) {
        const std::tuple<unsigned, std::uint32_t, const char*> kCases[] = {
            {modules::kProgramCounter, address(reinterpret_cast<void*>(lldb_driver)), "no code"},
            {modules::kStackPointer, 16, "no stack"},
            {modules::kFlags, 0x40302, "odd flags"},
        };
        for (const auto& [number, value, fault] : kCases) {
            const Module module(WORKERS_IMAGE);
            stop_in(*gdb, *module.memory, kTask);
            set_register(*gdb, number, value);
            std::string log;
            log_capture(&log);
            gdb->ask("c");
            log_capture(nullptr);
            EXPECT_NE(log.find(fault), log.npos) << log;
            EXPECT_EQ(moves(*module.memory), std::pair(true, false));
        }
    });
}

TEST(DebugServer, ATrapThatIsNotListedStaysAFault) {
    with_module([](Debugger& gdb, Module&, Memory& memory) {
        EXPECT_EQ(gdb.ask("M" + hex(memory.echo + kNop) + ",1:cc"), "OK");
        memory.calls[kTask] = 1;
        EXPECT_EQ(gdb.hear(), Debugger::kSilence);
        EXPECT_EQ(moves(memory), std::pair(true, false));
    });
}

TEST(DebugServer, ADetachLeavesNothingBehind) {
    with_module([](Debugger& gdb, Module&, Memory& memory) {
        stop_in(gdb, memory, kTask, 0);
        set_register(gdb, modules::kCs, 0);
        break_at(gdb, memory.echo + kNop);
        EXPECT_EQ(gdb.ask("D"), "OK");
        EXPECT_EQ(gdb.ask("qC"), Debugger::kSilence);
        EXPECT_EQ(memory.results[kTask], 77u);
        EXPECT_EQ(moves(memory), std::pair(true, true));
        gdb.hang_up();
        Debugger next;
        sleep_ms(100);
        EXPECT_EQ(next.ask("g").find_first_not_of('0'), std::string::npos)
            << "it would seem to stand where it did";
    });
}

TEST(DebugServer, AHeldModuleEndsAndStopsAtItsEntryAgain) {
    testing_debug::run(true, [](Debugger* gdb) {
        Module module(WAITING_WORKERS_IMAGE);
        const std::uint32_t entry = modules::entry_of(module.instance);
        for (int run = 0; run < 2; ++run) {
            EXPECT_EQ(module.memory, nullptr);
            EXPECT_EQ(pc_of(gdb->ask("c")), entry);
            // A list that kept them would be full the second time.
            for (std::uint32_t i = 1; i < 60; ++i) break_at(*gdb, entry + 60 * run + i);
            EXPECT_EQ(modules::stop(module.instance), kernel::kSuccess);
            EXPECT_EQ(gdb->ask("m0,1"), "Module not under debug state");
            module.start();
        }
    });
}

TEST(DebugServer, WithoutAPortAModuleJustRuns) {
    testing_debug::run(false, [](Debugger*) {
        const Module module(WAITING_WORKERS_IMAGE);
        EXPECT_NE(module.memory, nullptr);
    });
}

TEST(DebugServer, MutatedPacketsCostNoLaterOne) {
    with_module([](Debugger& gdb, Module& module, Memory& memory) {
        stop_in(gdb, memory, kTask);
        const std::string data = hex(address(&memory.results[kCallback])), code = hex(memory.echo);
        const auto parse = [&](std::string_view input) {
            for (const std::string_view packet : testing_mutate::packets_of(input)) {
                // These would run the module, whose code may be anything by now.
                if (std::string_view("csD").find(packet[0]) != packet.npos) continue;
                gdb.ask(std::string(packet.substr(0, 2000)));
            }
            while (gdb.hear() != Debugger::kSilence) continue;
            EXPECT_EQ(gdb.ask("H"), "OK");
        };
        testing_mutate::run(
            {testing_mutate::row({"Z0," + code + ",1", "m" + code + ",4", "M" + code + ",2:90cc",
                                  "X" + data + ",2:a}\x03"}),
             testing_mutate::row({"S " + hex(address(&module.instance)), "m" + data + ",200",
                                  "G" + gdb.ask("g"), "?", "T1"}),
             testing_mutate::row({"qXfer:features:read:target.xml:2,3", "qRegisterInfob", "qC",
                                  "qXfer:osdata:read:modules:0,ff", "QNonStop:0", "H"})},
            parse, 200);
    });
}

}  // namespace
