/*
 * Checks the order, search, removal and free ids of the id lists on nodes in plain arrays, and
 * then the debug message and the state line against a captured log.
 */
#include "dataservices/iot_app/lwm2m/support/support.h"

#include <gtest/gtest.h>

#include "core/services/msg/testing.h"

namespace {

struct Node {
    Node* next;
    std::uint16_t id;
};

template <std::size_t Count>
Node* list_of(Node (&nodes)[Count]) {
    Node* head = nullptr;
    for (Node& node : nodes) head = lwm2m_idlist_add(head, &node);
    return head;
}

TEST(IdList, StaysInOrderAndPutsEqualIdsLast) {
    // Adding ids 5, 3, 5 in turn links nodes 1, 0, 2, so a search for 5 meets nodes[0] first.
    Node nodes[] = {{nullptr, 5}, {nullptr, 3}, {nullptr, 5}};
    Node* const head = list_of(nodes);
    EXPECT_EQ(head, &nodes[1]);
    EXPECT_EQ(lwm2m_idlist_find(head, 5), &nodes[0]);
    EXPECT_EQ(lwm2m_idlist_find(head, 4), nullptr);
    EXPECT_EQ(lwm2m_idlist_count(head), 3);

    // Starts as non-null, so the check below shows that a failed removal writes null.
    Node* removed = head;
    EXPECT_EQ(lwm2m_idlist_remove(head, 4, &removed), head);
    EXPECT_EQ(removed, nullptr);
    EXPECT_EQ(lwm2m_idlist_remove(head, 5, &removed), head);
    EXPECT_EQ(removed, &nodes[0]);
    EXPECT_EQ(lwm2m_idlist_remove(head, 3, nullptr), &nodes[2]);
}

TEST(IdList, ANewIdIsTheFirstGap) {
    Node gap[] = {{nullptr, 0}, {nullptr, 1}, {nullptr, 1}, {nullptr, 3}};
    Node late[] = {{nullptr, 1}, {nullptr, 2}};
    // The candidate goes 0, 1, 2, stays 2 at the second 1, and stops before 3.
    EXPECT_EQ(lwm2m_idlist_new_id(list_of(gap)), 2);
    EXPECT_EQ(lwm2m_idlist_new_id(list_of(late)), 0);
    EXPECT_EQ(lwm2m_idlist_new_id<Node>(nullptr), 0);
}

TEST(Support, PrintsWithoutThePrefixAndRecordsOnlyWhenEnabled) {
    std::string log;
    testing_msg::capture(&log);
    lwm2m_printf("step %d", 7);
    lwm2m_record_state("early");
    EXPECT_STREQ(lwm2m_state_line(), "");
    lwm2m_client_enabled = true;
    // The field is wider than the buffer, which keeps 255 characters and the final zero.
    lwm2m_record_state("%300s", "");
    EXPECT_EQ(lwm2m_state_line(), std::string(255, ' '));
    testing_msg::capture(nullptr);
    EXPECT_EQ(log, "step 7\n");
}

}  // namespace
