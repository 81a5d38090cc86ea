#include "m2m/lwm2m/xml/dom.h"

#include "m2m/lwm2m/base/testing.h"

namespace {

using testing_agent::free_heap;
using testing_agent::put;

xml_doc doc;

// Whatever `body` takes from the heap, it must give back.
void run(const std::function<void()>& body) {
    testing_agent::run([&] {
        xml_doc_init(&doc);
        brant_lwm2m_debug_sem_get();
        const std::uint32_t before = free_heap();
        body();
        xml_doc_free(&doc);
        EXPECT_EQ(before, free_heap());
    });
}

// Kind, tag, attributes, "'text'" and the children in brackets.
std::string shown(const xml_node& node) {
    std::string text = std::to_string(node.kind) + (node.tag != nullptr ? node.tag : "");
    for (const auto& one : std::span(node.attributes, node.attribute_count)) {
        text += std::string(" ") + one.name + "=" + one.value;
    }
    if (node.text != nullptr) text += std::string("'") + node.text + "'";
    for (const auto* child : std::span(node.children, node.child_count)) {
        text += "(" + shown(*child) + ")";
    }
    return text;
}

std::string parsed(std::string_view text, bool text_as_nodes = true) {
    const std::vector<char> exact(text.begin(), text.end());
    const int error = xml_doc_parse({exact.data(), exact.size()}, &doc, text_as_nodes);
    std::string all = error != 0 ? std::to_string(error) : "";
    for (const auto* node : std::span(doc.nodes, doc.node_count)) all += "(" + shown(*node) + ")";
    return all;
}

std::string text_of_root() {
    char* text = nullptr;
    const int result = xml_node_get_text(doc.nodes[doc.root_index], &text);
    const m2mb::Ptr<char[]> owned(text);
    return result == 1 ? text : std::to_string(result);
}

constexpr char kAllKinds[] =
    "<?xml v?>\n<!DOCTYPE a [<!ENTITY b>]><a x = 'y' z=w><!-- > "
    "-->t&lt;<![CDATA[&lt;>]]><b/></a>\n";

TEST(XmlParser, MakesTheTreeOrTellsWhyNot) {
    run([] {
        const std::pair<const char*, const char*> kCases[] = {
            {kAllKinds,
             "(4<?xml v?>)(7 a [<!ENTITY b>)(2a x=y z=w(5<!-- > -->)(9't<')(6'&lt;>')(3b))"},
            {"", ""},
            {"\xEF\xBB\xBF<?xml v?><a/>", "(4<?xml v?>)(3a)"},
            {"<a b=c/><d e=\"&amp;lt; &x; '\" f=/>", "(3a b=c)(3d e=&lt; &x; ' f=)"},
            {"<a>1 > 0</a >", "(2a(9'1 > 0'))"},
            {"<!DOCTYPE a><!--->-->", "(7 a)(5<!--->-->)"},
            {"<a><!-- > ", "-1"},
            {"<!DOCTYPE [>", "-1"},
            {"<a/><?xml?>", "-3"},
            {"<a b>", "-3"},
            {"<a b='c>'/>", "-3"},
            {"<a b=c/d>", "-3"},
            {"<a><b", "-3"},
            {"<a>", "-4"},
            {"<a/>text", "-4"},
            {"text<a/>", "-5"},
            {"<![CDATA[x]]>", "-5"},
            {"<a></b>", "-6"},
            {"<a/></a>", "-6"},
        };
        for (const auto& [text, tree] : kCases) EXPECT_EQ(tree, parsed(text)) << text;
        EXPECT_EQ("-3", parsed("<![CDATA[x]]>", false));
    });
}

TEST(XmlParser, GivesTheSameTextInBothModes) {
    run([] {
        for (const bool text_as_nodes : {true, false}) {
            parsed(kAllKinds, text_as_nodes);
            EXPECT_EQ(2, doc.root_index);
            EXPECT_EQ("t<&lt;>", text_of_root());
            parsed("<a><b>inner</b></a>", text_as_nodes);
            EXPECT_EQ("0", text_of_root());
        }
    });
}

TEST(XmlParser, FindsChildrenAndAttributes) {
    run([] {
        parsed("<a p=1 q=2 p=3><b n=0/>b<c/><b n=1/></a>");
        xml_node* root = doc.nodes[0];
        xml_node* child = nullptr;
        EXPECT_EQ(0, xml_node_find_child(root, "b", 2, &child));
        ASSERT_EQ(1, xml_node_find_child(root, "b", 1, &child));
        EXPECT_EQ("3b n=1", shown(*child));
        EXPECT_EQ(-1, xml_node_find_child(root, "b", 0, &child)) << "the variable is taken";
        EXPECT_EQ(2, xml_node_remove_attribute(root, 0));
        EXPECT_EQ(-1, xml_node_remove_attribute(root, 2));
        xml_attribute* attribute = nullptr;
        ASSERT_EQ(1, xml_node_find_attribute(root, "p", &attribute));
        EXPECT_STREQ("3", attribute->value);
        xml_node raw{};
        EXPECT_EQ(-1, xml_node_free(&raw));
    });
}

TEST(XmlParser, LosesNothingWhenMemoryRunsOut) {
    run([] {
        const std::string whole = parsed(kAllKinds);
        xml_doc_free(&doc);
        xml_node copy;
        xml_node_init(&copy);
        for (std::uint32_t left = 0; copy.child_count == 0 && left < 5000; left += 8) {
            const testing_agent::ShortHeap heap(left);
            const std::string tree = parsed(kAllKinds);
            ASSERT_TRUE(tree == "-1" || tree == whole) << tree;
            if (tree == whole && xml_node_copy(&copy, doc.nodes[2], true) == 1) {
                EXPECT_EQ(shown(*doc.nodes[2]), shown(copy));
            }
            xml_doc_free(&doc);
        }
        EXPECT_EQ(4, copy.child_count);
        xml_node_free(&copy);
    });
}

TEST(XmlParser, SurvivesBadFiles) {
    run([] {
        std::string nested, binary;
        for (int depth = 0; depth < 8000; ++depth) nested += "<a>";
        for (int byte = 0; byte < 4096; ++byte) binary += static_cast<char>(byte * 37 + 1);
        const struct {
            std::string text;
            int error;
            const char* trace;
        } kCases[] = {
            {"<a>\n\n</b>\n", -6, "f.xml:3: An error was found (UNEXPECTED_NODE_END(-6)), loading"},
            {binary, -5, "TEXT_OUTSIDE_NODE"},
            {nested, -4, "UNEXPECTED_END_OF_FILE"},
            {nested + nested + nested, -1, "MEMORY"},
            {std::string(M2MB_OS_HEAP_SIZE + 1, ' '), -1, "Could not allocate 950273 bytes"},
        };
        testing_agent::Trace trace;
        for (const auto& one : kCases) {
            put("f.xml", one.text);
            EXPECT_EQ(one.error, XMLDoc_parse_file_DOM_text_as_nodes("f.xml", &doc, true));
            EXPECT_TRUE(trace.had(one.trace));
            EXPECT_EQ(0, doc.node_count);
        }
        EXPECT_EQ(-1, XMLDoc_parse_file_DOM_text_as_nodes("none.xml", &doc, true));
    });
}

}  // namespace
