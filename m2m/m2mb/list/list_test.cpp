#include "m2m/m2mb/list/list.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "m2m/m2mb/os/testing.h"

namespace {

void* item(std::uint32_t value) { return reinterpret_cast<void*>(value); }

std::vector<std::uint32_t> items(M2MB_LIST_T* list) {
    std::vector<std::uint32_t> found;
    for (int i = 0; i < m2mb_GetCountList(list); ++i) {
        found.push_back(reinterpret_cast<std::uint32_t>(m2mb_GetItemFromList(list, i)));
    }
    return found;
}

using Items = std::vector<std::uint32_t>;

TEST(List, KeepsItsOrder) {
    testing_kernel::run([] {
        testing_os::start();
        M2MB_LIST_T* sorted = m2mb_CreateList(M2MB_LIST_SORTED, nullptr);
        const std::pair<std::uint32_t, int> adds[] = {{5, 0}, {9, 1}, {2, 0}, {7, 2}, {7, 3}};
        for (const auto& [value, index] : adds) {
            EXPECT_EQ(m2mb_AddItemIntoList(sorted, item(value)), index);
        }
        EXPECT_EQ(items(sorted), (Items{2, 5, 7, 7, 9}));

        M2MB_LIST_T* list = m2mb_CreateList(M2MB_LIST_NO_MUTEX, nullptr);
        EXPECT_EQ(m2mb_InsertItemIntoList(list, item(1), 0), 0);
        EXPECT_EQ(m2mb_InsertItemIntoList(list, item(2), 0), 0);
        EXPECT_EQ(m2mb_InsertItemIntoList(list, item(3), 1), 1);
        EXPECT_EQ(m2mb_InsertItemIntoList(list, item(4), 9), -1);
        EXPECT_EQ(list->last_error, M2MB_LIST_NO_INDEX);
        EXPECT_EQ(items(list), (Items{2, 3, 1, 4}));
        EXPECT_EQ(m2mb_PullItemFromList(list, 3), item(4));
        EXPECT_EQ(m2mb_PullItemFromList(list, 0), item(2));
        EXPECT_EQ(m2mb_DeleteItemFromList(list, 5), -1);
        EXPECT_EQ(list->last_error, M2MB_LIST_NO_INDEX);
        EXPECT_EQ(m2mb_DestroyEmptyList(&list), -1);
        EXPECT_EQ(m2mb_DeleteItemFromList(list, 0), 1);
        EXPECT_EQ(items(list), Items{1});
        EXPECT_EQ(m2mb_DeleteItemFromList(list, 0), 0);
        EXPECT_EQ(m2mb_DestroyEmptyList(&list), 0);
        EXPECT_EQ(list, nullptr);
        EXPECT_EQ(m2mb_AddItemIntoList(list, item(1)), -5);
    });
}

int compare_text(const void* a, const void* b) {
    return std::strcmp(static_cast<const char*>(a), static_cast<const char*>(b));
}

int freed;

TEST(List, OwnsUniqueItems) {
    testing_kernel::run([] {
        testing_os::start();
        std::uint32_t before, after;
        m2mb_os_getMemInfo(1, &before);
        const auto text = [](const char* value) {
            return std::strcpy(static_cast<char*>(m2mb_os_malloc(8)), value);
        };
        M2MB_LIST_OPS_T ops = {compare_text, nullptr};
        M2MB_LIST_T* list = nullptr;
        char* one = text("one");
        char* again = text("one");
        EXPECT_EQ(m2mb_AddHandleIntoList(&list, &ops, one), 1);
        EXPECT_EQ(m2mb_AddItemIntoList(list, again), -2);
        EXPECT_EQ(list->last_error, M2MB_LIST_DUPLICATE);
        EXPECT_EQ(m2mb_AddHandleIntoList(&list, &ops, text("two")), 1);
        EXPECT_EQ(m2mb_FindHandleInList(list, again), 0);
        EXPECT_EQ(m2mb_getIndexHandleList(list, again), -1);  // another with the same text
        EXPECT_EQ(m2mb_getIndexHandleList(list, one), 0);
        void* found = nullptr;
        EXPECT_EQ(m2mb_FindAndGetItemInList(list, "three", &found), 0);
        EXPECT_EQ(list->last_error, M2MB_LIST_NOT_FOUND);
        EXPECT_EQ(m2mb_FindAndGetItemInList(list, "one", &found), 1);
        EXPECT_EQ(found, one);

        m2mb_DeleteHandleFromList(list, 0);  // back to the heap
        m2mb_SetListOps(list, compare_text, [](void* block) {
            ++freed;
            m2mb_os_free(block);
        });
        m2mb_DestroyList(&list);
        EXPECT_EQ(freed, 1);
        m2mb_os_free(again);
        m2mb_os_getMemInfo(1, &after);
        EXPECT_EQ(after, before);
    });
}

TEST(List, SelectsOneOrSeveral) {
    testing_kernel::run([] {
        testing_os::start();
        const auto make = [](std::uint32_t flags) {
            M2MB_LIST_T* list = m2mb_CreateList(flags, nullptr);
            for (std::uint32_t value : {1, 2, 3, 4}) m2mb_AddItemIntoList(list, item(value));
            return list;
        };
        M2MB_LIST_T* one = make(0);
        EXPECT_EQ(m2mb_FirstSelectedInList(one), -1);
        m2mb_SelectItemInList(one, 1);
        m2mb_SelectItemInList(one, 3);
        EXPECT_EQ(m2mb_SelectItemInList(one, 4), -3);
        EXPECT_EQ(m2mb_FirstSelectedInList(one), 3);
        EXPECT_EQ(m2mb_GetSelectedCountList(one), 1);
        m2mb_SelectItemInList(one, -1);
        EXPECT_EQ(m2mb_FirstSelectedInList(one), -1);

        M2MB_LIST_T* several = make(M2MB_LIST_MULTI);
        const int chosen[] = {3, 0, 9};
        EXPECT_EQ(m2mb_SetSelectionInList(several, chosen, 3, true), 2);
        int indexes[3] = {};
        EXPECT_EQ(m2mb_GetSelectedItemsInList(several, indexes, 3), 2);
        EXPECT_EQ(indexes[0] * 10 + indexes[1], 3);
        EXPECT_EQ(m2mb_GetSelectedItemsInList(several, indexes, 1), 1);
        EXPECT_EQ(m2mb_SetSelectionInList(several, nullptr, -1, true), 2);
        EXPECT_EQ(m2mb_GetSelectedCountList(several), 4);
        EXPECT_EQ(m2mb_FirstSelectedInList(several), -1);
        EXPECT_EQ(several->last_error, M2MB_LIST_NO_INDEX);
        EXPECT_EQ(m2mb_SetSelectionInList(one, chosen, 1, true), -1);
    });
}

}  // namespace
