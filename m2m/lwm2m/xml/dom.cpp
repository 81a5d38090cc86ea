#include "m2m/lwm2m/xml/dom.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <span>

#include "m2m/lwm2m/base/buffer.h"
#include "m2m/lwm2m/base/text.h"
#include "m2m/m2mb/os/owned.h"
#include "m2m/m2mb/trace/trace.h"

TRACE_SOURCE("m2mb_lwm2m_xml", TC_LWM2M);

using m2mb::kDone;
using m2mb::kFailed;
using m2mb::kInvalid;

namespace {

template <typename Record>
bool is_initialised(const Record* record) {
    return record != nullptr && record->marker == xml::kInitialised;
}

template <typename T>
bool is_vacant(T** out) {
    return out != nullptr && *out == nullptr;
}

std::span<xml_node*> children_of(const xml_node& node) {
    return std::span(node.children, node.child_count);
}

bool is_named(const xml_node* node, const char* name) {
    return node->tag != nullptr && std::strcmp(node->tag, name) == 0;
}

bool is_text(const xml_node* node) {
    return node->text != nullptr &&
           (node->kind == TAG_TEXT_NODE || node->kind == TAG_CDATA_SECTION);
}

void free_if_any(void* block) {
    if (block != nullptr) m2mb_os_free(block);
}

// Its children must be gone.
void free_fields(xml_node& node) {
    for (const xml_attribute& attribute : std::span(node.attributes, node.attribute_count)) {
        m2mb_os_free(attribute.name);
        m2mb_os_free(attribute.value);
    }
    free_if_any(node.attributes);
    free_if_any(node.children);
    free_if_any(node.tag);
    free_if_any(node.text);
}

bool copy_fields(xml_node& to, const xml_node& from) {
    to.kind = from.kind;
    to.active = from.active;
    to.user = from.user;
    if (from.tag != nullptr && (to.tag = brant_lwm2m_strdup(from.tag)) == nullptr) return false;
    if (from.text != nullptr && (to.text = brant_lwm2m_strdup(from.text)) == nullptr) return false;
    return xml::reserve_attributes(to, from.attribute_count) &&
           std::ranges::all_of(std::span(from.attributes, from.attribute_count),
                               [&](const xml_attribute& one) {
                                   return xml::add_attribute(to, brant_lwm2m_strdup(one.name),
                                                             brant_lwm2m_strdup(one.value));
                               });
}

// Walks both trees in step. How many children a copy has tells which of the source's is next.
bool copy_children(xml_node& target, const xml_node& source) {
    xml_node* to = &target;
    const xml_node* from = &source;
    for (;;) {
        if (to->child_count < from->child_count) {
            from = from->children[to->child_count];
            to = xml::append_node(to->children, to->child_count, to);
            if (to == nullptr || !copy_fields(*to, *from)) return false;
        } else if (to == &target) {
            return true;
        } else {
            to = to->parent;
            from = from->parent;
        }
    }
}

int join_texts(const xml_node& node, char** out) {
    if (std::ranges::none_of(children_of(node), is_text)) return kFailed;
    std::size_t length = 0;
    for (const xml_node* child : children_of(node)) {
        if (is_text(child)) length += std::strlen(child->text);
    }
    char* end = *out = reinterpret_cast<char*>(lwm2m::copy_bytes(nullptr, length));
    if (end == nullptr) {
        TRACE(ERROR, "Error copying text from node %s", node.tag != nullptr ? node.tag : "");
        return kInvalid;
    }
    for (const xml_node* child : children_of(node)) {
        if (is_text(child)) end += std::string_view(child->text).copy(end, length);
    }
    return kDone;
}

// Entities count outside CDATA sections only.
int decode_text(std::string_view rest, char** out) {
    m2mb::Ptr<char[]> text(xml::copy_text(rest));
    if (text == nullptr) return kInvalid;
    char* end = text.get();
    for (std::size_t start; (start = rest.find(xml::kCdataStart)) != rest.npos;) {
        end = xml::decode_entities(rest.substr(0, start), end);
        rest.remove_prefix(start + xml::kCdataStart.size());
        const std::size_t length = rest.find(xml::kCdataEnd);
        if (length == rest.npos) {
            TRACE(ERROR, "Could not match CDATA delimiters");
            return kInvalid;
        }
        end += rest.copy(end, length);
        rest.remove_prefix(length + xml::kCdataEnd.size());
    }
    *xml::decode_entities(rest, end) = '\0';
    *out = text.release();
    return kDone;
}

}  // namespace

int xml_doc_init(xml_doc* doc) {
    if (doc == nullptr) return kInvalid;
    *doc = {"", nullptr, 0, -1, xml::kInitialised};
    return kDone;
}

int xml_doc_free(xml_doc* doc) {
    if (!is_initialised(doc)) return kInvalid;
    for (xml_node* node : std::span(doc->nodes, doc->node_count)) {
        xml_node_free(node);
        m2mb_os_free(node);
    }
    free_if_any(doc->nodes);
    doc->nodes = nullptr;
    doc->node_count = 0;
    doc->root_index = -1;
    return kDone;
}

int xml_node_init(xml_node* node) {
    if (node == nullptr) return kInvalid;
    *node = {};
    node->active = 1;
    node->marker = xml::kInitialised;
    return kDone;
}

xml_node* xml_node_alloc(int count) {
    if (count < 1 || count > static_cast<int>(M2MB_OS_HEAP_SIZE)) return nullptr;
    auto* nodes = static_cast<xml_node*>(m2mb_os_malloc(count * sizeof(xml_node)));
    for (int index = 0; nodes != nullptr && index < count; ++index) xml_node_init(&nodes[index]);
    return nodes;
}

int xml_node_free(xml_node* node) {
    if (!is_initialised(node)) return kInvalid;
    for (xml_node* at = node; at != node || node->child_count != 0;) {
        if (at->child_count != 0) {
            at = at->children[--at->child_count];
            continue;
        }
        xml_node* parent = at->parent;
        free_fields(*at);
        m2mb_os_free(at);
        at = parent;
    }
    xml_node* parent = node->parent;
    free_fields(*node);
    xml_node_init(node);
    node->parent = parent;
    return kDone;
}

int xml_node_copy(xml_node* target, const xml_node* source, bool deep) {
    if (!is_initialised(target) || !is_initialised(source) || target == source) return kInvalid;
    xml_node_free(target);
    target->parent = source->parent;
    if (copy_fields(*target, *source) && (!deep || copy_children(*target, *source))) return kDone;
    xml_node_free(target);
    return kFailed;
}

int xml_node_get_text(const xml_node* node, char** out) {
    if (!is_initialised(node) || !is_vacant(out)) return kInvalid;
    if (node->text == nullptr) return join_texts(*node, out);
    if (!is_text(node)) return decode_text(node->text, out);
    *out = brant_lwm2m_strdup(node->text);
    return *out != nullptr ? kDone : kInvalid;
}

int xml_node_find_child(const xml_node* node, const char* name, int occurrence, xml_node** out) {
    if (!is_initialised(node) || name == nullptr || occurrence < 0 || !is_vacant(out)) {
        return kInvalid;
    }
    for (xml_node* child : children_of(*node)) {
        if (is_named(child, name) && occurrence-- == 0) {
            *out = child;
            return kDone;
        }
    }
    return kFailed;
}

int xml_node_count_children(const xml_node* node, const char* name, int* count) {
    if (!is_initialised(node) || name == nullptr || count == nullptr) return kInvalid;
    *count = std::ranges::count_if(children_of(*node),
                                   [&](const xml_node* child) { return is_named(child, name); });
    return kDone;
}

int xml_node_children_named(const xml_node* node, const char* name, xml_node*** out, int* count) {
    if (!is_vacant(out) || xml_node_count_children(node, name, count) != kDone) return kInvalid;
    if (*count == 0) return kDone;
    *out = static_cast<xml_node**>(m2mb_os_malloc(*count * sizeof(xml_node*)));
    if (*out == nullptr) return kFailed;
    std::ranges::copy_if(children_of(*node), *out,
                         [&](const xml_node* child) { return is_named(child, name); });
    return kDone;
}

int xml_node_find_attribute(const xml_node* node, const char* name, xml_attribute** out) {
    if (!is_initialised(node) || name == nullptr || !is_vacant(out)) return kInvalid;
    for (xml_attribute& attribute : std::span(node->attributes, node->attribute_count)) {
        if (std::strcmp(attribute.name, name) == 0) {
            *out = &attribute;
            return kDone;
        }
    }
    return kFailed;
}

int xml_node_remove_attribute(xml_node* node, int index) {
    if (!is_initialised(node) || index < 0 || index >= node->attribute_count) return kInvalid;
    xml_attribute* gone = &node->attributes[index];
    m2mb_os_free(gone->name);
    m2mb_os_free(gone->value);
    std::copy(gone + 1, node->attributes + node->attribute_count, gone);
    return --node->attribute_count;
}

namespace xml {

char* copy_text(std::string_view text) {
    return reinterpret_cast<char*>(lwm2m::copy_bytes(text.data(), text.size()));
}

char* decoded_copy(std::string_view text) {
    auto* copy = static_cast<char*>(m2mb_os_malloc(text.size() + 1));
    if (copy != nullptr) *decode_entities(text, copy) = '\0';
    return copy;
}

// An array has room for the next power of two: growing by one would copy it for every node.
xml_node* append_node(xml_node**& nodes, int& count, xml_node* parent) {
    if (count == 0 || std::has_single_bit<unsigned>(count)) {
        void* larger = m2mb_os_realloc(nodes, std::max(2 * count, 1) * sizeof *nodes);
        if (larger == nullptr) return nullptr;
        nodes = static_cast<xml_node**>(larger);
    }
    xml_node* node = xml_node_alloc(1);
    if (node == nullptr) return nullptr;
    node->parent = parent;
    return nodes[count++] = node;
}

bool reserve_attributes(xml_node& node, int count) {
    if (count == 0) return true;
    node.attributes = static_cast<xml_attribute*>(m2mb_os_malloc(count * sizeof(xml_attribute)));
    return node.attributes != nullptr;
}

bool add_attribute(xml_node& node, char* name, char* value) {
    node.attributes[node.attribute_count++] = {name, value, 1};
    return name != nullptr && value != nullptr;
}

}  // namespace xml
