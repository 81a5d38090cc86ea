#include "m2m/lwm2m/model/model.h"

#include "m2m/lwm2m/base/testing.h"

namespace {

using namespace lwm2m;
using testing_agent::free_heap;

// Whatever `body` takes from the heap, it must give back.
void run(const std::function<void()>& body) {
    testing_agent::run([&] {
        const std::uint32_t before = free_heap();
        body();
        EXPECT_EQ(before, free_heap());
    });
}

int outcome(int result) { return result >= 0 ? -Lwm2m_GetLastError() : Lwm2m_GetLastError(); }
constexpr int kDone = -200;

Lwm2mPathNode* add(const NodePtr& parent, int id, std::string_view value) {
    Lwm2mPathNode* child = make_node(kResourceInstanceNode, id).release();
    Lwm2mPathNode_SetValue(child, value.data(), value.size());
    Lwm2mPathNode_AttachChild(parent.get(), child);
    return child;
}

TEST(Definitions, TheFirstStaysAndRefusalsComeInOrder) {
    run([] {
        DefinitionRegistry* registry = definition_new_registry();
        EXPECT_EQ(kDone, outcome(definition_new_object(registry, "Nine", 9, -1, 0, nullptr)));
        EXPECT_EQ(1000, outcome(definition_new_object(registry, "Nine", 9, 65535, 0, nullptr)));
        EXPECT_EQ(1001, outcome(definition_define_object(registry, "Nine", 9, 1, 0, nullptr)));
        EXPECT_EQ(-1, definition_define_object(registry, "Far", 0x10000, 1, 0, nullptr));
        EXPECT_EQ(-1, definition_define_object(registry, nullptr, 1, 1, 0, nullptr));
        EXPECT_EQ(0, definition_define_object(registry, "One", 1, 1, 1, nullptr));
        const struct {
            int object, id;
            ResourceType type;
            int maximum;
            Operations operations;
            int result;
        } kCases[] = {
            {9, 7, kInteger, 1, kRead, kDone},  {9, 2, kNone, 1, kExecute, kDone},
            {9, 5, kString, 4, kWrite, kDone},  {9, 0x10000, kInteger, 1, kRead, 400},
            {9, 7, kInteger, 1, kExecute, 400}, {8, 7, kNone, -1, kExecute, 400},
            {9, 7, kFloat, 1, kRead, 1000},     {8, 7, kInteger, 1, kRead, 404},
        };
        for (const auto& one : kCases) {
            EXPECT_EQ(one.result, outcome(definition_define_resource(registry, "r", one.object,
                                                                     one.id, one.type, one.maximum,
                                                                     0, one.operations, nullptr)))
                << &one - kCases;
        }
        EXPECT_EQ(kInteger, definition_get_resource_type(registry, 9, 7));
        EXPECT_EQ(kInvalidType, definition_get_resource_type(registry, 9, 8));
        EXPECT_EQ(404, Lwm2m_GetLastError());
        EXPECT_EQ(1, definition_is_multiple_instance(registry, 9, -1));
        EXPECT_EQ(0, definition_is_multiple_instance(registry, 9, 7));
        EXPECT_EQ(1, definition_is_writable(registry, 9, 5));
        EXPECT_EQ(-1, definition_is_writable(registry, 9, 8));
        EXPECT_EQ(0, definition_is_readable(registry, 9, 8));
        for (const auto& [previous, next] : {std::pair{-1, 7}, {5, -1}, {2, 5}, {7, 2}, {8, -1}}) {
            EXPECT_EQ(next, definition_next_resource_id(registry, 9, previous));
        }
        EXPECT_EQ(1, definition_next_object_id(registry, 9));

        const void* value = nullptr;
        std::size_t length = 1;
        definition_get_default_value(definition_lookup_resource(registry, 9, 5), &value, &length);
        EXPECT_TRUE(value != nullptr && length == 0) << "an empty text is a value";
        definition_get_default_value(definition_lookup_resource(registry, 9, 2), &value, &length);
        EXPECT_EQ(nullptr, value);
        EXPECT_EQ(kTime, definition_type_of_name("Time"));
        EXPECT_STREQ("Unknown ResourceType", definition_type_name(9));
        definition_free_registry(registry);
    });
}

TEST(Definitions, OwnTheirDefaultsAlsoWhenMemoryRunsOut) {
    run([] {
        const NodePtr defaults = make_node(kResourceNode, 0);
        add(defaults, 3, "three");
        DefinitionRegistry* registry = definition_new_registry();
        definition_new_object(registry, "Nine", 9, 1, 0, nullptr);
        for (std::uint32_t left = 0; definition_lookup_resource(registry, 9, 0) == nullptr;
             left += 16) {
            const testing_agent::ShortHeap heap(left);
            const int result = outcome(definition_check_resource(registry, "r", 9, 0, kString, 4, 0,
                                                                 kRead, nullptr, defaults.get()));
            ASSERT_TRUE(result == 999 || result == kDone) << result;
        }
        ObjectDefinition* copy = definition_copy_object(definition_lookup_object(registry, 9));
        definition_free_registry(registry);
        const ResourceDefinition* resource = definition_lookup_resource_of_object(copy, 0);
        ASSERT_NE(nullptr, resource);
        EXPECT_EQ(0, Lwm2mPathNode_Differs(defaults.get(), resource->default_value));
        definition_free_object(copy);
    });
}

TEST(Nodes, KeepChildrenInOrderAndCompareThem) {
    run([] {
        const NodePtr node = make_node(kResourceNode, 1);
        add(node, 5, "a");
        Lwm2mPathNode* first = add(node, 2, "b");
        add(node, 2, "c");
        Lwm2mPathNode* empty = add(node, 0, "");
        std::string order;
        for (const auto& child : children(*node)) order += reinterpret_cast<char*>(child.value);
        EXPECT_EQ("bca", order);
        EXPECT_EQ(first, Lwm2mPathNode_FindOrAddChild(node.get(), 2, 0, nullptr, true));
        EXPECT_EQ(nullptr, Lwm2mPathNode_FindOrAddChild(node.get(), -1, 0, nullptr, true));
        EXPECT_EQ(-1, Lwm2mPathNode_SetKind(first, 6));
        EXPECT_EQ(-1, Lwm2mPathNode_SetValue(first, std::string(65536, 'x').data(), 65536));

        const NodePtr copy(Lwm2mPathNode_Clone(node.get()));
        EXPECT_NE(nullptr, Lwm2mPathNode_GetValue(Lwm2mPathNode_FirstChild(copy.get()), nullptr));
        EXPECT_EQ(0, Lwm2mPathNode_Differs(node.get(), copy.get()));
        Lwm2mPathNode_SetValue(first, "B", 1);
        EXPECT_EQ(1, Lwm2mPathNode_Differs(node.get(), copy.get()));
        Lwm2mPathNode_Free(empty);
        EXPECT_EQ(first, Lwm2mPathNode_FirstChild(node.get()));
    });
}

TEST(ObjectStore, MakesInstancesWithinTheLimit) {
    run([] {
        ObjectStore* store = object_store_new();
        EXPECT_EQ(2, object_store_create_instance(store, 9, 2, 4));
        EXPECT_EQ(0, object_store_create_instance(store, 9, -1, 4));
        EXPECT_EQ(1, object_store_create_instance(store, 9, -1, 4));
        EXPECT_EQ(405, outcome(object_store_create_instance(store, 9, 1, 4)));
        EXPECT_EQ(3, object_store_create_instance(store, 9, -1, 4));
        EXPECT_EQ(405, outcome(object_store_create_instance(store, 9, -1, 4)));
        EXPECT_EQ(404, outcome(object_store_create_resource(store, 9, 4, 0)));
        EXPECT_EQ(0, object_store_delete(store, 9, 1, -1, -1));
        EXPECT_EQ(-1, object_store_delete(store, 9, 1, 0, -1));
        EXPECT_EQ(3, object_store_count_instances(store, 9));
        EXPECT_EQ(0, object_store_delete(store, 9, -1, -1, -1));
        EXPECT_TRUE(object_store_exists(store, 9));
        EXPECT_FALSE(object_store_exists(store, 9, 0) || object_store_exists(store, -1));
        object_store_free(store);
    });
}

TEST(ObjectStore, TakesValuesInPieces) {
    run([] {
        using namespace std::string_view_literals;
        ObjectStore* store = object_store_new();
        object_store_create_instance(store, 9, 0, 1);
        EXPECT_EQ(404, outcome(object_store_set_value(store, 9, 0, 1, 0, 1, "a", 0, 1, nullptr)));
        object_store_create_resource(store, 9, 0, 1);
        const struct {
            std::size_t total, offset;
            std::string_view piece;
            int result;
            bool changed;
            std::string_view value;
        } kSteps[] = {
            {4, 0, "ab", kDone, true, "ab\0\0"sv}, {4, 2, "cd", kDone, true, "abcd"},
            {4, 1, "bc", kDone, false, "abcd"},    {3, 2, "xy", 400, false, "abcd"},
            {4, 4, "", 400, false, "abcd"},        {3, 1, "b", kDone, true, "\0b\0"sv},
            {0, 0, "", kDone, true, ""},           {0, 0, "", kDone, false, ""},
            {0, 0, "x", 400, false, ""},
        };
        for (const auto& step : kSteps) {
            SCOPED_TRACE(&step - kSteps);
            bool changed = !step.changed;
            EXPECT_EQ(step.result, outcome(object_store_set_value(store, 9, 0, 1, 0, step.total,
                                                                  step.piece.data(), step.offset,
                                                                  step.piece.size(), &changed)));
            EXPECT_EQ(step.changed, changed);
            const void* value = nullptr;
            std::size_t length = 0;
            ASSERT_GE(object_store_get_value(store, 9, 0, 1, 0, &value, &length), 0);
            EXPECT_EQ(step.value, std::string_view(static_cast<const char*>(value), length));
        }
        object_store_free(store);
    });
}

TEST(ObjectTree, IteratesByAscendingId) {
    run([] {
        ObjectTree* tree = nullptr;
        ASSERT_EQ(0, object_tree_new(&tree));
        EXPECT_EQ(0, object_tree_add_resource_instance(tree, 9, 0, 1, 4));
        EXPECT_EQ(0, object_tree_add_resource_instance(tree, 9, 0, 1, 4));
        EXPECT_EQ(-1, object_tree_add_resource(tree, 9, 0, 1));
        EXPECT_EQ(0, object_tree_add_instance(tree, 3, 7));
        EXPECT_EQ(-1, object_tree_add_instance(tree, 4, 65536));
        for (const auto& [previous, next] : {std::pair{-1, 3}, {3, 9}, {9, -1}, {4, -1}}) {
            EXPECT_EQ(next, object_tree_next_object(tree, previous));
        }
        EXPECT_EQ(4, object_tree_next_resource_instance(tree, 9, 0, 1, -1));
        EXPECT_EQ(-1, object_tree_next_resource(tree, 9, -1, -1));
        EXPECT_EQ(1, object_tree_count_resource_instances(tree, 9, 0, 1));
        EXPECT_EQ(-1, object_tree_delete_object(tree, -1));
        EXPECT_EQ(0, object_tree_delete_instance(tree, 9, 0));
        EXPECT_TRUE(object_tree_exists(tree, 9));
        EXPECT_EQ(0, object_tree_count_resources(tree, 9, 0));
        object_tree_free(tree);
    });
}

TEST(Monitor, TellsTheOwnAgentOfListedObjects) {
    run([] {
        const ResourcePath listed{9, 0, 0, 0}, other{8, 0, 0, 0}, written{9, 1, 2, 3};
        constexpr Watcher kHost{2, 0}, kModule{3, 1}, kSecond{5, 1}, kOther{7, 2};
        const auto watch = [](const ResourcePath& path, const Watcher& watcher, int action = 1) {
            return brant_lwm2m_set_monitor_status(&path, action, 1, watcher);
        };
        ResourcePath items[2] = {};
        EXPECT_EQ(-1, brant_lwm2m_list_monitored(items, 2, 0));
        for (const Watcher& one : {kModule, kModule, kSecond, kHost})
            EXPECT_EQ(0, watch(listed, one));
        EXPECT_EQ(-1, watch(other, kSecond)) << "the first one's module has all its places";
        EXPECT_EQ(0, watch(other, kOther));
        EXPECT_EQ(-2, watch(listed, kHost, 2));
        brant_lwm2m_forget_watcher(kSecond);
        EXPECT_EQ(1, brant_lwm2m_list_monitored(items, 2, 1));
        EXPECT_EQ(0, watch(listed, kModule, kMonitorOff));
        EXPECT_EQ(0, brant_lwm2m_list_monitored(items, 2, 1));
        EXPECT_EQ(0, watch(other, kOther, kMonitorOff));
        EXPECT_EQ(1, brant_lwm2m_list_monitored(items, 2, 0));
        EXPECT_EQ(9, items[0].object);

        brant_lwm2m_task_set_agent(nullptr, kAgentAtt);
        EXPECT_EQ(-3, brant_lwm2m_monitor_notify(&written));
        brant_lwm2m_task_set_agent(nullptr, kAgentBrn);
        EXPECT_EQ(-1, brant_lwm2m_monitor_notify(&written)) << "no queue";
        brant_lwm2m_primitive_queue_init(kAgentBrn);
        EXPECT_EQ(-3, brant_lwm2m_monitor_notify(&other));
        EXPECT_EQ(0, brant_lwm2m_monitor_notify(&written));
        Primitive code;
        void* record;
        ASSERT_EQ(0, brant_lwm2m_primitive_get(kAgentBrn, &code, &record));
        EXPECT_EQ(69, code);
        EXPECT_EQ(written, *static_cast<ResourcePath*>(record));
        m2mb_os_free(record);
        EXPECT_TRUE(brant_lwm2m_monitor_has_room(9));
        for (ResourcePath path = written; path.resource < 258; ++path.resource) {
            EXPECT_EQ(0, brant_lwm2m_monitor_notify(&path));
        }
        EXPECT_FALSE(brant_lwm2m_monitor_has_room(9));
        EXPECT_TRUE(brant_lwm2m_monitor_has_room(8)) << "nobody watches it";

        brant_lwm2m_replace_watcher(kHost, {4, 0});
        EXPECT_EQ(0, watch(listed, {4, 0}, kMonitorOff));
        EXPECT_EQ(-1, watch(listed, kHost, kMonitorOff));
        EXPECT_EQ(-3, brant_lwm2m_monitor_notify(&written));
        brant_lwm2m_primitive_queue_deinit(kAgentBrn);
    });
}

}  // namespace
