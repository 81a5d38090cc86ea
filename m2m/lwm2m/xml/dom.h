// Inside `xml`: a file as a tree of nodes on the module layer's heap. Nothing here recurses, so the
// depth of a file costs no stack.
#pragma once

#include <cstdint>

#include <string_view>

#include "m2m/lwm2m/xml/scanner.h"

struct xml_attribute {
    char* name;
    char* value;  // its entities are decoded
    int active;
};

// Owns all that it points at, but its parent.
struct xml_node {
    char* tag;  // null for text and CDATA
    char* text;
    xml_attribute* attributes;
    int attribute_count;
    xml_node* parent;
    xml_node** children;
    int child_count;
    xml_tag_kind kind;
    int active;
    int user;
    std::uint32_t marker;  // a call fails for a node that was not initialised
};

struct xml_doc {
    char file_name[256];
    xml_node** nodes;
    int node_count;
    int root_index;  // of the first element; -1: none
    std::uint32_t marker;
};

// Unless they say otherwise, calls answer 1, 0 for "none" or a lack of memory, and -1 for a bad
// argument. What `out` points at must be null.

int xml_doc_init(xml_doc* doc);
int xml_doc_free(xml_doc* doc);  // it is empty again

int xml_node_init(xml_node* node);
xml_node* xml_node_alloc(int count);  // for `m2mb_os_free`; null: no memory
int xml_node_free(xml_node* node);    // what it holds, not the node itself
// Frees what `target` held. After a failure that is empty.
int xml_node_copy(xml_node* target, const xml_node* source, bool deep);

// 0, or an `xml::Error` and an empty document. Without `text_as_nodes` an element's texts and CDATA
// sections are joined in its own text, as they stand in the file.
int XMLDoc_parse_file_DOM_text_as_nodes(const char* path, xml_doc* doc, bool text_as_nodes);
int xml_doc_parse(std::string_view text, xml_doc* doc, bool text_as_nodes);  // the same from memory

// For `m2mb_os_free`: the text with entities decoded and without CDATA's delimiters. -1 also for a
// lack of memory, which must not pass for "no text".
int xml_node_get_text(const xml_node* node, char** out);
int xml_node_find_child(const xml_node* node, const char* name, int occurrence, xml_node** out);
int xml_node_count_children(const xml_node* node, const char* name, int* count);
// An array for `m2mb_os_free`, or none for a count of 0.
int xml_node_children_named(const xml_node* node, const char* name, xml_node*** out, int* count);
int xml_node_find_attribute(const xml_node* node, const char* name, xml_attribute** out);
int xml_node_remove_attribute(xml_node* node, int index);  // the new count, or -1

namespace xml {

inline constexpr std::uint32_t kInitialised = 0x584D4C31;

// For `m2mb_os_free`; null without memory.
char* copy_text(std::string_view text);
char* decoded_copy(std::string_view text);

// A new node at the end of the array. Null: no memory.
xml_node* append_node(xml_node**& nodes, int& count, xml_node* parent);
// A node's attributes are made in two steps: room for all, then each. False: no memory.
bool reserve_attributes(xml_node& node, int count);
bool add_attribute(xml_node& node, char* name, char* value);  // takes both, also when one is null

}  // namespace xml
