/*
 * Checks a linked list, a command queue, a state machine and the readers of addresses, device
 * names and TLV elements at their edges. The callbacks of the queue and of the state machine
 * append to one shared string, so comparing it shows both what ran and in which order. Such a
 * comparison takes in the whole string, which therefore has to be empty when the sequence starts.
 */
#include <gtest/gtest.h>

#include <array>
#include <string>

#include "core/kernel/testing.h"
#include "core/services/msg/testing.h"
#include "dataservices/netmgr/util/ds_cmdq.h"
#include "dataservices/netmgr/util/ds_dll.h"
#include "dataservices/netmgr/util/ds_util.h"
#include "dataservices/netmgr/util/stm2.h"

namespace {

using testing_kernel::sleep_ms;

std::string seen;

std::string letters(ds_dll_el* node) {
    std::string text;
    for (void* data = nullptr; (node = ds_dll_next(node, &data)) != nullptr;) {
        text += *static_cast<char*>(data);
    }
    return text;
}

// Gives 0 for a match, which is what the list's delete looks for: key "b" against 'b' is 0, key
// "x" against 'a' is 23.
long other_letter(const void* key, const void* data) {
    return *static_cast<const char*>(key) - *static_cast<const char*>(data);
}

TEST(List, KeepsItsOrderAndItsTail) {
    char text[] = "abcd";
    ds_dll_el head, nodes[4];
    ds_dll_el* tail = ds_dll_init(&head);
    for (int i : {0, 2, 3}) tail = ds_dll_enq(&head, &nodes[i], &text[i]);
    // The list holds a, c and d here. Positions count from 0, so b at 1 lands between a and c and
    // the tail stays at d.
    ds_dll_insert(&head, &nodes[1], &text[1], 1);
    EXPECT_EQ(letters(&head), "abcd");

    // This node has a successor, so it cannot be the tail: the delete refuses although the key
    // matches, and b is still there for the last dequeue.
    ds_dll_el* false_tail = &nodes[1];
    EXPECT_EQ(ds_dll_delete(&head, &false_tail, "b", other_letter), nullptr);
    EXPECT_EQ(ds_dll_delete(&head, &tail, "x", other_letter), nullptr);
    EXPECT_EQ(ds_dll_delete(&head, &tail, "d", other_letter), &nodes[3]);
    EXPECT_EQ(ds_dll_delete_node(&head, &tail, &nodes[2]), &nodes[2]);
    EXPECT_EQ(tail, &nodes[1]);
    EXPECT_EQ(ds_dll_deq(&head, &tail, nullptr), &nodes[0]);
    EXPECT_EQ(ds_dll_deq(&head, &tail, nullptr), &nodes[1]);
    EXPECT_EQ(tail, &head);
    EXPECT_EQ(ds_dll_deq(&head, &tail, nullptr), nullptr);
}

// The sleep keeps a command running while the test queues or flushes others behind it. The name is
// held by pointer and has to outlive the command.
ds_cmd slow_command(const char* name) {
    return {[](ds_cmd*, void* data) {
                sleep_ms(20);
                (seen += "run ") += static_cast<char*>(data);
            },
            [](ds_cmd*, void* data) { (seen += "free ") += static_cast<char*>(data); },
            const_cast<char*>(name)};
}

TEST(CommandQueue, RunsInOrderAlsoWhatComesMeanwhileOrAboveItsMaximum) {
    testing_kernel::run([] {
        std::string log;
        testing_msg::capture(&log);
        ds_cmdq queue;
        // With a maximum of 0 the first command is already above it: that is logged as 1 > 0, yet
        // the command is taken and runs.
        ASSERT_EQ(ds_cmdq_init(&queue, 0, 50, nullptr), 0);
        ds_cmd commands[] = {slow_command("a,"), slow_command("b,"), slow_command("c,")};
        for (ds_cmd& command : commands) EXPECT_EQ(ds_cmdq_enq(&queue, &command), 0);
        ds_cmd empty{};
        EXPECT_EQ(ds_cmdq_enq(&queue, &empty), -1);
        sleep_ms(100);
        EXPECT_EQ(seen, "run a,free a,run b,free b,run c,free c,");
        EXPECT_NE(log.find("exceeds configured maximum! 1 > 0"), std::string::npos);
        EXPECT_EQ(ds_cmdq_deinit(&queue), 0);
        testing_msg::capture(nullptr);
    });
}

TEST(CommandQueue, FreesWhatWaitsAndOutlivesTheRunningCommand) {
    testing_kernel::run([] {
        ds_cmdq queue;
        ASSERT_EQ(ds_cmdq_init(&queue, 10, 50, "test"), 0);
        ds_cmd commands[] = {slow_command("a,"), slow_command("b,"), slow_command("c,")};
        ds_cmdq_enq(&queue, &commands[0]);
        ds_cmdq_enq(&queue, &commands[1]);
        // The first command is still asleep, so b is freed before "run a" is noted, and a itself
        // is left alone.
        ds_cmdq_flush(&queue);
        ds_cmdq_enq(&queue, &commands[2]);
        // Waits for a to finish and frees c without running it. Queue and commands live on this
        // stack, so nothing may use them afterwards.
        EXPECT_EQ(ds_cmdq_deinit(&queue), 0);
        EXPECT_EQ(seen, "free b,run a,free a,free c,");
        EXPECT_EQ(ds_cmdq_join_thread(&queue), -1);
    });
}

// The parent goes to the state that the payload names. Its second state has a child, which takes
// `kGo` itself and hands it on when `hand_on` is set.
constexpr int kGo = 7;
bool hand_on;
// Declared ahead because of a circle: `go` needs `parents`, whose tables need `go`.
extern stm2_instance parents[1], children[1];

// Asks for the current state's name, so "-A" followed by "+B" shows that the state changes between
// leaving and entering.
void note(stm2_instance* sm, const char* what) {
    seen += std::string(what) + stm2_get_state_name(sm, kStmSameState) + " ";
}
void entered(stm2_instance* sm, int, void*) { note(sm, "+"); }
void left(stm2_instance* sm, int, void*) { note(sm, "-"); }
// The payload points to an int with the next state. An input sent from inside a transition has to
// be turned away as busy.
int go(stm2_instance*, void* payload) {
    EXPECT_EQ(stm2_process_input(0, parents, 0, kGo, payload), kStmBusy);
    return *static_cast<int*>(payload);
}
int look(stm2_instance* sm, void*) {
    note(sm, "?");
    stm2_propagate_input(sm, hand_on);
    return kStmSameState;
}

constexpr stm2_input kInputs[] = {{"other", 1}, {"go", kGo}};
constexpr stm2_state kParentStates[] = {{"A", entered, left}, {"B", entered, left, children}};
// A row for each state, with a column for each input in the order of `kInputs`.
constexpr stm2_transition kParentTable[] = {nullptr, go, nullptr, go};
constexpr stm2_machine kParent{1, 2, kParentStates, 2, kInputs, kParentTable};
constexpr stm2_state kChildStates[] = {{"c", entered, left}};
constexpr stm2_transition kChildTable[] = {nullptr, look};
constexpr stm2_machine kChild{1, 1, kChildStates, 2, kInputs, kChildTable};
constexpr stm2_instance_const kParent0{&kParent, "parent", 1, 0}, kChild0{&kChild, "child", 2, 0};
stm2_instance parents[1] = {{&kParent0}}, children[1] = {{&kChild0}};

TEST(StateMachine, FollowsItsTablesWithTheChildFirst) {
    int state = 0;
    EXPECT_EQ(stm2_process_input(0, parents, 0, kGo, &state), kStmInactive);
    EXPECT_EQ(stm2_instance_init(parents, 1, nullptr), kStmNoInstance);
    ASSERT_EQ(stm2_instance_init(parents, 0, nullptr), kStmOk);
    EXPECT_STREQ(stm2_get_input_name(parents), "No Input Received");
    // Going from A to A calls nothing. 2 is one past the last state and -3 is no state; input 1
    // has an empty place in the table and 99 is unknown. Then the parent enters B before its child
    // enters c. With `hand_on` false the parent stays in B although the payload says 0. In the
    // last step the child leaves before its parent.
    const struct {
        int input, next;
        bool hand_on;
        stm2_result result;
        const char* seen;
    } kSteps[] = {
        {kGo, 0, false, kStmOk, ""},          {kGo, 2, false, kStmBadState, ""},
        {kGo, -3, false, kStmBadState, ""},   {1, 1, false, kStmNotProcessed, ""},
        {99, 1, false, kStmNotProcessed, ""}, {kGo, 1, false, kStmOk, "-A +B +c "},
        {kGo, 0, false, kStmOk, "?c "},       {kGo, kStmDeactivated, true, kStmOk, "?c -c -B "},
    };
    for (const auto& step : kSteps) {
        seen.clear();
        hand_on = step.hand_on;
        state = step.next;
        EXPECT_EQ(stm2_process_input(5, parents, 0, step.input, &state), step.result);
        EXPECT_EQ(seen, step.seen);
    }
    EXPECT_STREQ(stm2_get_state_name(parents, kStmSameState), "DEACTIVATED");
    EXPECT_EQ(stm2_get_input(parents), kGo);
    EXPECT_EQ(stm2_get_tag(parents), 5u);
}

// Starts in B, whose child is marked busy. The parent has entered B by the time the child refuses,
// so it leaves again, and no "+c" is noted.
TEST(StateMachine, UndoesAnActivationThatItsChildRefuses) {
    stm2_machine machine = kParent;
    machine.initial_state = 1;
    const stm2_instance_const constants{&machine, "parent", 1, 0};
    stm2_instance parent{&constants};
    children[0].busy = true;
    EXPECT_EQ(stm2_instance_init(&parent, 0, nullptr), kStmBusy);
    EXPECT_EQ(seen, "+B -B ");
    EXPECT_EQ(stm2_get_state(&parent), kStmDeactivated);
}

TEST(Utilities, ReadMacAddressesAndDeviceNames) {
    std::array<std::uint8_t, 6> mac{};
    ASSERT_EQ(ds_mac_addr_pton("02-1A:2b:3c:4d:FF", mac), 0);
    // Zeros, a missing digit, a letter beyond f, a wrong separator and a sign. The text checked
    // below shows that a refusal leaves `mac` as it was.
    for (const char* bad : {"00:00:00:00:00:00", "02:1a:2b:3c:4d:5", "02:1a:2b:3c:4d:5g",
                            "02.1a:2b:3c:4d:5e", "-2:1a:2b:3c:4d:5e"}) {
        EXPECT_EQ(ds_mac_addr_pton(bad, mac), -1) << bad;
    }
    char text[kDsMacTextSize];
    ds_mac_addr_ntop(mac, text);
    EXPECT_STREQ(text, "02:1a:2b:3c:4d:ff");

    ds_device_address address{};
    ASSERT_EQ(ds_get_device_address("rmnet_data3", &address), 0);
    // One more than the number in the name.
    EXPECT_EQ(address.mux_id, 4);
    EXPECT_EQ(address.endpoint_type, 5u);
    for (const char* bad : {"rmnet0", "rmnet_data", "rmnet_dataX"}) {
        EXPECT_EQ(ds_get_device_address(bad, &address), -1) << bad;
    }
}

TEST(Utilities, MoveOverWholeElementsOnly) {
    const std::uint8_t value[] = {0xAA, 0xBB};
    // Room for one element of 5 bytes: type, length with its low byte first, value. Behind it
    // stands one that claims 2 bytes of value and has 1.
    std::array<std::uint8_t, 9> bytes{0, 0, 0, 0, 0, 0x11, 2, 0, 0xCC};
    ByteWriter out(bytes);
    EXPECT_EQ(ds_write_tlv(out, {0x10, value}), 0);
    // 4 bytes are left where 5 are needed, so nothing is written, not even the type.
    EXPECT_EQ(ds_write_tlv(out, {0x10, value}), -1);
    EXPECT_EQ(bytes, (std::array<std::uint8_t, 9>{0x10, 2, 0, 0xAA, 0xBB, 0x11, 2, 0, 0xCC}));

    ByteReader in(bytes);
    ds_tlv element{};
    ASSERT_EQ(ds_read_tlv(in, &element), 0);
    EXPECT_EQ(element.value.size(), 2u);
    // The reader does not move past an element that is cut off: its 4 bytes are still left.
    EXPECT_EQ(ds_read_tlv(in, &element), -1);
    EXPECT_EQ(in.left(), 4u);
}

}  // namespace
