#include "m2m/lwm2m/formats/formats.h"

#include "m2m/lwm2m/base/testing.h"
#include "platform/bytes/testing.h"
#include "platform/testing/mutate/mutate.h"

namespace {

using namespace lwm2m;
using testing_agent::free_heap;

constexpr int kObject = 3303;
enum Id {
    kInt = 1,
    kText = 2,
    kFlag = 3,
    kBlob = 4,
    kLink = 5,
    kInts = 6,
    kAction = 7,
    kWideText = 256,
    kReal = 5700,
};

DefinitionRegistry* registry;

// Whatever `body` takes from the heap, it must give back.
void run(const std::function<void()>& body) {
    testing_agent::run([&] {
        registry = definition_new_registry();
        definition_new_object(registry, "Test", kObject, -1, 0, nullptr);
        for (const auto& [id, type] : {std::pair{kInt, kInteger},
                                       {kText, kString},
                                       {kFlag, kBoolean},
                                       {kBlob, kOpaque},
                                       {kLink, kObjectLink},
                                       {kInts, kInteger},
                                       {kAction, kNone},
                                       {kWideText, kString},
                                       {kReal, kFloat}}) {
            definition_define_resource(registry, "", kObject, id, type, id == kInts ? 9 : 1, 0,
                                       kReadWrite, nullptr);
        }
        const std::uint32_t before = free_heap();
        body();
        EXPECT_EQ(before, free_heap());
    });
}

// Of exactly that size, so that the sanitiser sees a step beyond it.
using Bytes = std::vector<std::uint8_t>;

Bytes hex(std::string text) {
    std::erase(text, ' ');
    Bytes bytes(text.size() / 2);
    for (std::size_t at = 0; at < bytes.size(); ++at)
        bytes[at] = std::stoi(text.substr(2 * at, 2), nullptr, 16);
    return bytes;
}

template <typename Value>
std::string raw(Value value) {
    return {reinterpret_cast<const char*>(&value), sizeof value};
}

NodePtr resource(int id, const std::vector<std::pair<int, std::string>>& values) {
    NodePtr node = make_node(kResourceNode, id, definition_lookup_resource(registry, kObject, id));
    for (const auto& [instance, value] : values) {
        Lwm2mPathNode_SetValue(
            Lwm2mPathNode_FindOrAddChild(node.get(), instance, 0, nullptr, false), value.data(),
            value.size());
    }
    return node;
}

Bytes written(int format, const NodePtr& node) {
    Bytes bytes(70000);
    const int length = serdes_serialise_resource(format, node.get(), kObject, 0, node->id,
                                                 bytes.data(), bytes.size());
    EXPECT_GE(length, 0);
    bytes.resize(std::max(length, 0));
    return bytes;
}

// By the depth of the path. Null: it was refused.
NodePtr read(int format, const Bytes& bytes, int instance, int id) {
    auto* node = reinterpret_cast<Lwm2mPathNode*>(1);
    const int used = id != -1 ? serdes_get_deserialiser(format, &node, registry, kObject, instance,
                                                        id, bytes.data(), bytes.size())
                     : instance != -1
                         ? serdes_deserialise_instance(format, &node, registry, kObject, instance,
                                                       bytes.data(), bytes.size())
                         : serdes_deserialise_object(format, &node, registry, kObject, bytes.data(),
                                                     bytes.size());
    EXPECT_EQ(used < 0, node == nullptr);
    return NodePtr(node);
}

struct Case {
    int id;
    std::string value;
    std::string payload;
    std::string read_back = value;
};

void expect_both_ways(int format, const Case& one, const Bytes& payload) {
    SCOPED_TRACE(one.payload.substr(0, 40));
    EXPECT_EQ(payload, written(format, resource(one.id, {{0, one.value}})));
    const NodePtr back = read(format, payload, 0, one.id);
    EXPECT_EQ(0, Lwm2mPathNode_Differs(resource(one.id, {{0, one.read_back}}).get(), back.get()));
    EXPECT_NE(nullptr, Lwm2mPathNode_GetValue(Lwm2mPathNode_FirstChild(back.get()), nullptr));
}

TEST(Tlv, ValuesGoInAndComeBack) {
    run([] {
        const Case kCases[] = {
            {kInt, raw(127LL), "c1 01 7f"},
            {kInt, raw(128LL), "c2 01 00 80"},
            {kInt, raw(-129LL), "c2 01 ff 7f"},
            {kInt, raw(-2147483648LL), "c4 01 80 00 00 00"},
            {kInt, raw(2147483648LL), "c8 01 08 00 00 00 00 80 00 00 00"},
            {kInt, raw(-80), "c1 01 b0", raw(-80LL)},
            {kReal, raw(21.5), "e4 16 44 41 ac 00 00"},
            {kReal, raw(21.5f), "e4 16 44 41 ac 00 00", raw(21.5)},
            {kReal, raw(0.1), "e8 16 44 08 3f b9 99 99 99 99 99 9a"},
            {kFlag, raw(256), "c1 03 01", raw(true)},
            {kLink, raw(ObjectLink{3, 258}), "c4 05 00 03 01 02"},
            {kText, "", "c0 02"},
            {kWideText, "1234567", "e7 01 00 31 32 33 34 35 36 37"},
            {kBlob, std::string(255, 'f'), "c8 04 ff" + std::string(510, '6')},
            {kBlob, std::string(256, 'f'), "d0 04 01 00" + std::string(512, '6')},
        };
        for (const Case& one : kCases) expect_both_ways(kTlv, one, hex(one.payload));

        const NodePtr several = resource(kInts, {{300, raw(5LL)}, {1, raw(-1LL)}});
        const Bytes payload = hex("87 06 41 01 ff 61 01 2c 05");
        EXPECT_EQ(payload, written(kOldTlv, several));
        EXPECT_EQ(0, Lwm2mPathNode_Differs(several.get(), read(kOldTlv, payload, 0, kInts).get()));
        EXPECT_EQ(hex("80 06"), written(kTlv, resource(kInts, {})));
    });
}

TEST(Tlv, ObjectsWrapTheirInstancesAndNeedTheirRoom) {
    run([] {
        const Definition* definition = definition_lookup_object(registry, kObject);
        const NodePtr object = make_node(kObjectNode, kObject, definition);
        for (const auto& [id, value] : {std::pair{2, 0.5}, {0, 21.5}}) {
            Lwm2mPathNode_AttachChild(
                Lwm2mPathNode_FindOrAddChild(object.get(), id, kInstanceNode, definition, false),
                resource(kReal, {{0, raw(value)}}).release());
        }
        const Bytes payload = hex("07 00 e4 16 44 41 ac 00 00 07 02 e4 16 44 3f 00 00 00");
        for (std::size_t size = 1; size <= payload.size(); ++size) {
            Bytes out(size);
            const int length =
                serdes_serialise_object(kTlv, object.get(), kObject, out.data(), size);
            EXPECT_EQ(size == payload.size() ? 18 : kTooLong, length);
            EXPECT_TRUE(length < 0 || out == payload);
        }
        EXPECT_EQ(0, Lwm2mPathNode_Differs(object.get(), read(kTlv, payload, -1, -1).get()));

        // A read of an instance has no wrapper; a write may have one.
        const Lwm2mPathNode* first = Lwm2mPathNode_FirstChild(object.get());
        Bytes bare(7);
        EXPECT_EQ(7, serdes_serialise_instance(kTlv, first, kObject, 0, bare.data(), bare.size()));
        EXPECT_EQ(hex("e4 16 44 41 ac 00 00"), bare);
        for (const Bytes& form : {bare, hex("07 00 e4 16 44 41 ac 00 00")}) {
            EXPECT_EQ(0, Lwm2mPathNode_Differs(first, read(kTlv, form, 0, -1).get()));
        }
        const NodePtr created = read(kTlv, bare, -1, -1);
        ASSERT_EQ(1, Lwm2mPathNode_ChildCount(created.get()));
        EXPECT_EQ(0, Lwm2mPathNode_Differs(first, Lwm2mPathNode_FindChild(created.get(), -1)));
    });
}

TEST(Tlv, RefusesWhatIsMalformed) {
    run([] {
        const struct {
            const char* why;
            const char* payload;
            int instance, id;
        } kCases[] = {
            {"nothing", "", 0, kInt},
            {"half a header", "c1", 0, kInt},
            {"half an id", "e0 16", 0, -1},
            {"half a length", "d8 02 00 00", 0, kText},
            {"a length past the payload", "c2 01 00", 0, kInt},
            {"a huge length", "d8 02 ff ff ff 61", 0, -1},
            {"an instance past the payload", "04 00 c1 01 00", -1, -1},
            {"a resource past its instance", "02 00 c1 01 00 00", -1, -1},
            {"inner longer than its wrapper", "83 06 42 00 01 02", 0, kInts},
            {"a resource in a multiple one", "83 06 c1 00 01", 0, kInts},
            {"a multiple resource in another", "85 06 83 06 41 00 01", 0, -1},
            {"an instance in an instance", "05 00 03 00 c1 01 00", 0, -1},
            {"the same, for an object", "05 00 03 00 c1 01 00", -1, -1},
            {"another id than the path", "03 01 c1 01 00", 0, -1},
            {"a bare resource instance", "41 01 00", 0, -1},
            {"an instance for a resource", "03 00 c1 01 00", 0, kInt},
            {"a resource behind an instance", "03 00 c1 01 00 c1 01 00", -1, -1},
            {"an instance behind a resource", "c1 01 00 03 00 c1 01 00", -1, -1},
            {"an integer of 3 bytes", "c3 01 00 00 01", 0, kInt},
            {"a float of 2", "e2 16 44 00 00", 0, kReal},
            {"a link of 2", "c2 05 00 00", 0, kLink},
            {"an executable one", "c0 07", 0, -1},
        };
        for (const auto& one : kCases) {
            EXPECT_EQ(nullptr, read(kTlv, hex(one.payload), one.instance, one.id)) << one.why;
        }
        EXPECT_EQ(nullptr, read(kTlv, hex("d8 04 01 00 00" + std::string(0x20000, '0')), 0, kBlob));
    });
}

TEST(Tlv, KeepsThePlaceOfAnUnknownResource) {
    run([] {
        const NodePtr node = read(kTlv, hex("c1 01 00 83 63 41 00 01"), 0, -1);
        const Lwm2mPathNode* unknown = Lwm2mPathNode_FindChild(node.get(), 0x63);
        ASSERT_NE(nullptr, unknown);
        EXPECT_EQ(nullptr, unknown->definition);
        EXPECT_FALSE(Lwm2mPathNode_HasChildren(unknown));
    });
}

TEST(Tlv, LosesNothingWhenMemoryRunsOut) {
    run([] {
        const Bytes payload = hex("08 00 08 c1 01 7f 83 06 41 00 01 03 01 c1 02 61");
        const NodePtr whole = read(kTlv, payload, -1, -1);
        for (std::uint32_t left = 0; left < 4000; left += 12) {
            const testing_agent::ShortHeap heap(left);
            if (const NodePtr node = read(kTlv, payload, -1, -1)) {
                EXPECT_EQ(0, Lwm2mPathNode_Differs(whole.get(), node.get()));
                return;
            }
        }
        FAIL();
    });
}

TEST(PlainText, ValuesGoInAndComeBack) {
    run([] {
        const Case kCases[] = {
            {kInt, raw(-5000000000LL), "-5000000000"},
            {kInt, raw<std::int8_t>(-80), "-80", raw(-80LL)},
            {kReal, raw(21.5f), "21.500000", raw(21.5)},
            {kReal, raw(1e30), "1000000000000000019884624838656.000000"},
            {kFlag, raw(true), "1"},
            {kLink, raw(ObjectLink{65535, 2}), "65535:2"},
            {kText, "a b", "a b"},
            {kText, "", ""},
        };
        for (const Case& one : kCases) {
            expect_both_ways(kPlainText, one, {one.payload.begin(), one.payload.end()});
        }
        expect_both_ways(kOctetStream, {kBlob, std::string("\0\1", 2), "opaque"}, {0, 1});

        const std::pair<std::string, std::int64_t> kNumbers[] = {
            {"010", 10}, {"-08", -8}, {"0", 0}, {"-0x1F", -31}, {"+7 W", 7}};
        for (const auto& [text, number] : kNumbers) {
            const NodePtr node = read(kPlainText, {text.begin(), text.end()}, 0, kInt);
            const NodePtr expected = resource(kInt, {{0, raw(number)}});
            EXPECT_EQ(0, Lwm2mPathNode_Differs(expected.get(), node.get())) << text;
        }

        const std::pair<int, std::string> kRefused[] = {{kFlag, "true"},
                                                        {kFlag, "10"},
                                                        {kFlag, ""},
                                                        {kInt, "abc"},
                                                        {kInt, ""},
                                                        {kReal, "warm"},
                                                        {kReal, "nan"},
                                                        {kLink, "3"},
                                                        {kLink, "65536:0"},
                                                        {kBlob, "a"},
                                                        {kInt, "9223372036854775808"},
                                                        {99, "1"}};
        for (const auto& [id, text] : kRefused) {
            EXPECT_EQ(nullptr, read(kOldPlainText, {text.begin(), text.end()}, 0, id)) << text;
        }
    });
}

TEST(Formats, SayWhyTheyCannotCarryATree) {
    run([] {
        const struct {
            int format, id, instance;
            std::string value;
            std::size_t room;
            int result;
        } kCases[] = {
            {kPlainText, kText, 0, "abc", 4, 3},
            {kPlainText, kText, 0, "abc", 3, -1},
            {kPlainText, kInt, 0, raw(100), 3, -1},
            {kPlainText, kInt, 0, "abc", 9, -1},
            {kPlainText, kBlob, 0, "abc", 9, -2},
            {kPlainText, kInts, 0, raw(1), 9, -2},
            {kPlainText, kText, 1, "abc", 9, -3},
            {kOldOpaque, kBlob, 0, "abc", 3, 3},
            {kOldOpaque, kBlob, 0, "abc", 2, -1},
            {kOldOpaque, kText, 0, "abc", 9, -2},
            {kTlv, kInt, 0, "", 9, -1},
            {kTlv, kReal, 0, "ab", 9, -1},
            {11543, kText, 0, "abc", 9, -5},
        };
        for (const auto& one : kCases) {
            Bytes out(one.room);
            const NodePtr node = resource(one.id, {{one.instance, one.value}});
            EXPECT_EQ(one.result, serdes_serialise_resource(one.format, node.get(), kObject, 0,
                                                            one.id, out.data(), out.size()))
                << &one - kCases;
        }
        Bytes out(9);
        const NodePtr instance = make_node(kInstanceNode, 0);
        EXPECT_EQ(-4, serdes_serialise_resource(0, instance.get(), kObject, 0, 0, out.data(), 9));
        EXPECT_EQ(-5, serdes_serialise_instance(0, instance.get(), kObject, 0, out.data(), 9));
        EXPECT_EQ(nullptr, read(kPlainText, {'1'}, 0, -1));
    });
}

TEST(Formats, MutatedPayloadsLeaveNothingBehind) {
    run([] {
        using testing_bytes::from_hex;
        const std::vector<std::string> samples = {
            from_hex("08 00 08 c1 01 7f 83 06 41 00 01 03 01 c1 02 61"),
            from_hex("e4 16 44 41 ac 00 00 c1 03 01 c4 05 00 03 01 02 c2 04 00 ff"),
            from_hex("86 06 41 00 01 41 01 05"),
            "-21.5",
            "3:258",
            "1"};
        testing_mutate::run(
            samples,
            [](std::string_view input) {
                const Bytes payload(input.begin(), input.end());
                read(kTlv, payload, -1, -1);
                read(kTlv, payload, 0, -1);
                for (const int id : {kInt, kText, kFlag, kBlob, kLink, kInts, kAction, kReal}) {
                    for (const int format : {kTlv, kPlainText, kOctetStream})
                        read(format, payload, 0, id);
                }
            },
            1000);
    });
}

}  // namespace
