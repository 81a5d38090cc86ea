#include "m2m/lwm2m/xml/xml.h"

#include <sstream>

#include "m2m/lwm2m/base/testing.h"
#include "platform/testing/mutate/mutate.h"

namespace {

using testing_agent::content;
using testing_agent::free_heap;
using testing_agent::put;
using Object = M2MB_LWM2M_XML_OBJECT_T;
using Resource = lwm2m_xml_resource_def;

constexpr char kPath[] = "XML/3303.xml";
constexpr char kTemperature[] = R"(<?xml version="1.0" encoding="utf-8"?>
<!-- A sensor -->
<LWM2M><Object ObjectType="MODefinition">
  <Name>Temperature</Name><Description1><![CDATA[a < b]]> &amp; c</Description1>
  <ObjectID>3303</ObjectID><ObjectURN>urn:3303</ObjectURN><LWM2MVersion>1.0</LWM2MVersion>
  <MultipleInstances>Multiple</MultipleInstances><Mandatory>Optional</Mandatory>
  <Resources>
    <Item ID="5700"><Name>Value</Name><Operations>R</Operations>
      <MultipleInstances>Single</MultipleInstances><Mandatory>Mandatory</Mandatory><Type>Float</Type>
      <RangeEnumeration/><Units>Cel</Units><Description>Last</Description></Item>
    <Item ID="5605"><Name>Reset</Name><Operations>E</Operations>
      <MultipleInstances>Single</MultipleInstances><Mandatory>Optional</Mandatory><Type></Type>
      <RangeEnumeration/><Units/><Description/></Item>
  </Resources>
  <Description2/>
</Object></LWM2M>
)";
const std::string kHead = "3303|Temperature|a < b & c|urn:3303|1.0|0.0|0|0";
const std::string kValue = "\n5700|Value|1|1|2|0||Cel|Last";
const std::string kReset = "\n5605|Reset|0|1|9|3|||";

m2mb_lwm2m_xml_handle* handle;

// Whatever `body` takes from the heap, it must give back.
void run(const std::function<void()>& body) {
    testing_agent::run([&] {
        constexpr M2MB_LWM2M_XML_CALLBACK kIdle = [](auto, auto, auto, auto, auto) {};
        ASSERT_EQ(-1, m2mb_lwm2m_xml_init(&handle, nullptr, nullptr));
        ASSERT_EQ(1, m2mb_lwm2m_xml_init(&handle, kIdle, nullptr));
        brant_lwm2m_debug_sem_get();
        put(kPath, kTemperature);
        const std::uint32_t before = free_heap();
        body();
        EXPECT_EQ(before, free_heap());
        EXPECT_EQ(1, m2mb_lwm2m_xml_deinit(handle));
        EXPECT_EQ(0, m2mb_lwm2m_xml_deinit(handle));
    });
}

std::string shown(const Object& object) {
    std::ostringstream out;
    out << object.id << '|' << object.name << '|' << object.description << '|' << object.urn << '|'
        << +object.lwm2m_version.major << '.' << +object.lwm2m_version.minor << '|'
        << +object.object_version.major << '.' << +object.object_version.minor << '|'
        << +object.mandatory << '|' << +object.single_instance;
    EXPECT_EQ(object.resource_count, m2mb_GetCountList(object.resources));
    for (int index = 0; index < object.resource_count; ++index) {
        const auto& one = *static_cast<Resource*>(m2mb_GetItemFromList(object.resources, index));
        out << '\n'
            << one.id << '|' << one.name << '|' << +one.mandatory << '|' << +one.single_instance
            << '|' << +one.type << '|' << +one.operations << '|' << one.range << '|' << one.units
            << '|' << one.description;
    }
    return out.str();
}

std::string loaded(const char* path = kPath, std::uint32_t highest = M2MB_LWM2M_XML_1_0) {
    Object object{};
    if (m2mb_lwm2m_xml_load_file(handle, &object, path, highest) != 1) {
        EXPECT_EQ(Object{}, object);
        return "refused";
    }
    const std::string text = shown(object);
    m2mb_lwm2m_xml_obj_free(handle, &object);
    return text;
}

std::string with(std::string text, std::string_view from, std::string_view to) {
    for (std::size_t at = 0; (at = text.find(from, at)) != text.npos; at += to.size()) {
        text.replace(at, from.size(), to);
    }
    return text;
}

int update(int change, const Resource& resource, const char* path = kPath) {
    return m2mb_lwm2m_xml_update(handle, change, &resource, path, M2MB_LWM2M_XML_1_0);
}

constexpr Resource kUnits = {
    5701,    "<Units>",     0, 1, M2MB_LWM2M_XML_STRING, M2MB_LWM2M_XML_RW, "a&lt;b",
    nullptr, "\"it's\" ]]>"};

TEST(XmlFiles, AnUpdatedFileIsWellFormedAndLoadsTheSame) {
    run([] {
        EXPECT_EQ(kHead + kValue + kReset, loaded());
        const std::string units = "\n5701|<Units>|0|1|0|2|a&lt;b||\"it's\" ]]>";
        EXPECT_EQ(1, update(M2MB_LWM2M_XML_ADD, kUnits));
        EXPECT_EQ(kHead + kValue + kReset + units, loaded());
        const std::string file = content(kPath);
        const testing_host::Folder folder;
        testing_host::write_file(folder.path / "3303.xml", file);
        EXPECT_EQ("", testing_host::shell("xmllint --noout " + (folder.path / "3303.xml").string() +
                                          " 2>&1"));

        Resource other = kUnits;
        other.id = 9;
        EXPECT_EQ(0, update(M2MB_LWM2M_XML_ADD, kUnits));
        EXPECT_EQ(1, update(M2MB_LWM2M_XML_REMOVE, other));
        EXPECT_EQ(1, update(M2MB_LWM2M_XML_MODIFY, other));
        EXPECT_EQ(1, update(3, kUnits));
        EXPECT_EQ(file, content(kPath));

        other.id = 5700;
        EXPECT_EQ(1, update(M2MB_LWM2M_XML_MODIFY, other));
        EXPECT_EQ(1, update(M2MB_LWM2M_XML_REMOVE, kUnits));
        EXPECT_EQ(kHead + with(units, "5701", "5700") + kReset, loaded());
        EXPECT_EQ(1, update(M2MB_LWM2M_XML_REMOVE, other));
        other.id = 5605;
        EXPECT_EQ(0, update(M2MB_LWM2M_XML_REMOVE, other)) << "a file needs one";
        EXPECT_EQ(kHead + kReset, loaded());

        put("v1.0/t.xml", kTemperature);
        EXPECT_EQ(1, update(M2MB_LWM2M_XML_ADD, kUnits, "v1.0/t.xml"));
        EXPECT_EQ(file, content("v1.0/t.xml"));
    });
}

TEST(XmlFiles, AreWrittenInTheirFormWhereThePathSays) {
    run([] {
        Object object;
        ASSERT_EQ(1, m2mb_lwm2m_xml_obj_set(handle, &object, 7, "N", "D", "U", {1, 1}, {2, 3}, true,
                                            false));
        const auto add = [&](int id) {
            return m2mb_lwm2m_xml_res_add(handle, &object, id, "n", false, true,
                                          M2MB_LWM2M_XML_TYPE(id),
                                          M2MB_LWM2M_XML_OPERATIONS(id % 5), "r", "u", "d");
        };
        EXPECT_EQ(0, m2mb_lwm2m_xml_add(handle, &object, "a/b/")) << "a file needs a resource";
        EXPECT_EQ("(none)", content("a/b/7.xml"));
        add(6);
        ASSERT_EQ(1, m2mb_lwm2m_xml_add(handle, &object, "a/b/"));
        const std::string file = content("a/b/7.xml");
        EXPECT_TRUE(file.starts_with("<?xml version=\"1.0\" encoding=\"UTF-8\"?>\r\n\r\n<!--"));
        EXPECT_EQ(
            "<Object ObjectType=\"MODefinition\">\r\n\t\t<Name>N</Name>\r\n"
            "\t\t<Description1>D</Description1>\r\n\t\t<ObjectID>7</ObjectID>\r\n"
            "\t\t<ObjectURN>U</ObjectURN>\r\n\t\t<LWM2MVersion>1.1</LWM2MVersion>\r\n"
            "\t\t<ObjectVersion>2.3</ObjectVersion>\r\n"
            "\t\t<MultipleInstances>Multiple</MultipleInstances>\r\n"
            "\t\t<Mandatory>Mandatory</Mandatory>\r\n\t\t<Resources>\r\n\t\t\t<Item ID=\"6\">\r\n"
            "\t\t\t\t<Name>n</Name>\r\n\t\t\t\t<Operations>W</Operations>\r\n"
            "\t\t\t\t<MultipleInstances>Single</MultipleInstances>\r\n"
            "\t\t\t\t<Mandatory>Optional</Mandatory>\r\n\t\t\t\t<Type>Objlnk</Type>\r\n"
            "\t\t\t\t<RangeEnumeration>r</RangeEnumeration>\r\n\t\t\t\t<Units>u</Units>\r\n"
            "\t\t\t\t<Description>d</Description>\r\n\t\t\t</Item>\r\n\t\t</Resources>\r\n"
            "  \t\t<Description2></Description2>\r\n  \t</Object>\n  </LWM2M>\r\n",
            file.substr(file.find("<Object ")));

        for (const int id : {5, 1, 3, 0, 9, 2, 8, 4, 7}) EXPECT_EQ(1, add(id));
        EXPECT_EQ(0, add(3));
        for (int id = 0; id < 10; ++id) {
            EXPECT_EQ(id, static_cast<Resource*>(m2mb_GetItemFromList(object.resources, id))->id);
        }
        const std::pair<const char*, const char*> kPaths[] = {
            {"c/d/my.xml", "c/d/my.xml"}, {"c/d", "c/d/7.xml"},    {"/e.f/", "e.f/7.xml"},
            {"g/missing", nullptr},       {"h.i/my.xml", nullptr}, {"my.xml", nullptr}};
        for (const auto& [path, written] : kPaths) {
            EXPECT_EQ(written != nullptr, m2mb_lwm2m_xml_add(handle, &object, path)) << path;
            if (written != nullptr) {
                EXPECT_EQ(shown(object), loaded(written, M2MB_LWM2M_XML_1_1));
            }
        }
        EXPECT_EQ(-1, m2mb_lwm2m_xml_add(nullptr, &object, "a/"));
        EXPECT_EQ(-1, m2mb_lwm2m_xml_load_file(handle, &object, kPath, 1)) << "it is not empty";
        m2mb_lwm2m_xml_obj_free(handle, &object);
    });
}

TEST(XmlFiles, AreRefusedWithTheReason) {
    run([] {
        const struct {
            const char *from, *to, *reason;
            std::uint32_t highest = M2MB_LWM2M_XML_1_0;
        } kCases[] = {
            {kTemperature, "", "Root node does not contain children"},
            {kTemperature, "<LWM2M/>", "Root node does not contain children"},
            {"</LWM2M>", "", "Error while loading XML/3303.xml"},
            {"LWM2M>", "Other>", "Root node must be \"LWM2M\""},
            {"</LWM2M>", "<Object/></LWM2M>", "More than one object"},
            {"MODefinition", "Other", "is not recognized"},
            {">3303<", ">65536<", "Value of \"ObjectID\" node is not correct"},
            {">3303<", "><", "Value of \"ObjectID\" node is not correct"},
            {">1.0<", ">1.1<", "version 1.1 is not supported by the caller"},
            {">1.0<", ">1.256<", "is not supported by the caller"},
            {">1.0<", ">1.2<", "version 1.2 is not supported by the parser", 0x0002},
            {">Multiple<", ">Many<", "for object instance has an invalid value"},
            {"<Description2/>", "<Resources/>", "exactly one node \"Resources\""},
            {"<Description2/>", "", "Couldn't find node \"Description2\""},
            {"Item", "Other", "at least one node \"Item\""},
            {"5605", "56x", "Value of \"ID\" attribute is not correct"},
            {">E<", ">X<", "Couldn't process occurrence 1 of node \"Item\""},
            {"Float", "Corelnk", "Item ID 5700: Corelnk is supported from", M2MB_LWM2M_XML_1_1},
            {"<Units/>", "", "Couldn't find node \"Units\""},
        };
        testing_agent::Trace trace;
        for (const auto& one : kCases) {
            put(kPath, with(kTemperature, one.from, one.to));
            EXPECT_EQ("refused", loaded(kPath, one.highest)) << one.reason;
            EXPECT_TRUE(trace.had(one.reason));
        }
    });
}

TEST(XmlFiles, VersionsHaveDefaults) {
    run([] {
        const std::pair<const char*, const char*> kCases[] = {
            {"", "1.0|0.0"},
            {"<LWM2MVersion/><ObjectVersion/>", "1.0|1.0"},
            {"<LWM2MVersion>x</LWM2MVersion><ObjectVersion>2</ObjectVersion>", "1.0|0.0"},
            {"<ObjectVersion>2,10</ObjectVersion><ObjectVersion>3.0</ObjectVersion>", "1.0|2.10"},
        };
        for (const auto& [elements, versions] : kCases) {
            put(kPath, with(kTemperature, "<LWM2MVersion>1.0</LWM2MVersion>", elements));
            EXPECT_EQ(with(kHead, "1.0|0.0", versions) + kValue + kReset, loaded());
        }
    });
}

TEST(XmlFiles, AnUpdateWithoutMemoryLeavesTheFile) {
    run([] {
        int result = 0;
        for (std::uint32_t left = 0; result != 1 && left < 40000; left += 100) {
            ASSERT_EQ(kTemperature, content(kPath));
            const testing_agent::ShortHeap heap(left);
            result = update(M2MB_LWM2M_XML_ADD, kUnits);
        }
        EXPECT_TRUE(loaded().starts_with(kHead + kValue + kReset + "\n5701"));
    });
}

TEST(XmlFiles, MutatedOnesLeaveNothingBehind) {
    run([] {
        const auto load = [](std::string_view input) {
            put(kPath, std::string(input));
            loaded(kPath, M2MB_LWM2M_XML_1_1);
        };
        testing_mutate::run({kTemperature}, load, 500);
    });
}

}  // namespace
