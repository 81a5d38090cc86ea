#include "m2m/lwm2m/model/node.h"

#include <cstring>

#include "m2m/lwm2m/base/buffer.h"
#include "m2m/m2mb/os/owned.h"

using namespace lwm2m;

namespace {

Lwm2mPathNode* node_at(const Lwm2mPathNode& parent, ListHead* link) {
    return link != &parent.children ? static_cast<Lwm2mPathNode*>(link) : nullptr;
}

template <typename Field, typename Value>
int set(Lwm2mPathNode* node, Field Lwm2mPathNode::*field, Value value) {
    if (node == nullptr) return kFailed;
    node->*field = value;
    return 0;
}

bool is_kind(int kind) { return kind >= kResourceInstanceNode && kind <= kUnsetNode; }

bool are_alike(const Lwm2mPathNode& a, const Lwm2mPathNode& b) {
    return a.id == b.id && a.length == b.length &&
           (a.length == 0 || std::memcmp(a.value, b.value, a.length) == 0) && a.kind == b.kind &&
           a.definition == b.definition;
}

}  // namespace

Lwm2mPathNode* Lwm2mPathNode_New() { return m2mb::make<Lwm2mPathNode>().release(); }

int Lwm2mPathNode_Free(Lwm2mPathNode* node) {
    if (node == nullptr) return kFailed;
    ListHead_Remove(node);
    for (Lwm2mPathNode& child : children(*node)) Lwm2mPathNode_Free(&child);
    m2mb_os_free(node->value);
    m2mb_os_free(node);
    return 0;
}

int Lwm2mPathNode_SetKind(Lwm2mPathNode* node, int kind) {
    return is_kind(kind) ? set(node, &Lwm2mPathNode::kind, static_cast<NodeKind>(kind)) : kFailed;
}

NodeKind Lwm2mPathNode_GetKind(const Lwm2mPathNode* node) {
    return node != nullptr ? node->kind : kUnsetNode;
}

int Lwm2mPathNode_SetId(Lwm2mPathNode* node, int id) { return set(node, &Lwm2mPathNode::id, id); }

int Lwm2mPathNode_GetId(const Lwm2mPathNode* node) { return node != nullptr ? node->id : -1; }

int Lwm2mPathNode_SetValue(Lwm2mPathNode* node, const void* value, std::size_t length) {
    if (node == nullptr || length > kValueLimit || (value == nullptr && length != 0))
        return kFailed;
    if (node->value != nullptr && node->length == length) {
        if (length != 0) std::memmove(node->value, value, length);
        return 0;
    }
    std::uint8_t* copy = copy_bytes(value, length);
    if (copy == nullptr) return kFailed;
    m2mb_os_free(node->value);
    node->value = copy;
    node->length = static_cast<std::uint16_t>(length);
    return 0;
}

const std::uint8_t* Lwm2mPathNode_GetValue(const Lwm2mPathNode* node, std::size_t* length) {
    if (length != nullptr) *length = node != nullptr ? node->length : 0;
    return node != nullptr ? node->value : nullptr;
}

int Lwm2mPathNode_SetDefinition(Lwm2mPathNode* node, const Definition* definition) {
    return set(node, &Lwm2mPathNode::definition, definition);
}

const Definition* Lwm2mPathNode_GetDefinition(const Lwm2mPathNode* node) {
    return node != nullptr ? node->definition : nullptr;
}

int Lwm2mPathNode_SetCreateFlag(Lwm2mPathNode* node, bool create) {
    return set(node, &Lwm2mPathNode::create, create);
}

bool Lwm2mPathNode_GetCreateFlag(const Lwm2mPathNode* node) {
    return node != nullptr && node->create;
}

int Lwm2mPathNode_SetReplaceFlag(Lwm2mPathNode* node, bool replace) {
    return set(node, &Lwm2mPathNode::replace, replace);
}

bool Lwm2mPathNode_GetReplaceFlag(const Lwm2mPathNode* node) {
    return node != nullptr && node->replace;
}

// Children mostly come in order, so the search begins at the end.
int Lwm2mPathNode_AttachChild(Lwm2mPathNode* parent, Lwm2mPathNode* child) {
    if (parent == nullptr || child == nullptr) return kFailed;
    ListHead_Remove(child);
    ListHead* before = parent->children.previous;
    while (before != &parent->children && node_at(*parent, before)->id > child->id) {
        before = before->previous;
    }
    ListHead_InsertAfter(child, before);
    child->parent = parent;
    return 0;
}

Lwm2mPathNode* Lwm2mPathNode_FirstChild(const Lwm2mPathNode* node) {
    return node != nullptr ? node_at(*node, node->children.next) : nullptr;
}

Lwm2mPathNode* Lwm2mPathNode_NextChild(const Lwm2mPathNode* parent, const Lwm2mPathNode* child) {
    if (parent == nullptr || child == nullptr || child->parent != parent) return nullptr;
    return node_at(*parent, child->next);
}

int Lwm2mPathNode_ChildCount(const Lwm2mPathNode* node) {
    return node != nullptr ? ListHead_Count(&node->children) : kFailed;
}

bool Lwm2mPathNode_HasChildren(const Lwm2mPathNode* node) {
    return node != nullptr && !node->children.empty();
}

// From the end, too: what was just added is asked for most.
Lwm2mPathNode* Lwm2mPathNode_FindChild(const Lwm2mPathNode* node, int id) {
    if (node == nullptr) return nullptr;
    Lwm2mPathNode* first = nullptr;
    for (Lwm2mPathNode* child = node_at(*node, node->children.previous);
         child != nullptr && child->id >= id; child = node_at(*node, child->previous)) {
        if (child->id == id) first = child;
    }
    return first;
}

Lwm2mPathNode* Lwm2mPathNode_FindOrAddChild(Lwm2mPathNode* node, int id, int kind,
                                            const Definition* definition, bool create) {
    if (node == nullptr || id < 0 || !is_kind(kind)) return nullptr;
    if (Lwm2mPathNode* found = Lwm2mPathNode_FindChild(node, id)) return found;
    Lwm2mPathNode* child = make_node(static_cast<NodeKind>(kind), id, definition).release();
    Lwm2mPathNode_SetCreateFlag(child, create);
    Lwm2mPathNode_AttachChild(node, child);
    return child;
}

Lwm2mPathNode* Lwm2mPathNode_Clone(const Lwm2mPathNode* node) {
    NodePtr copy = node != nullptr ? make_node(node->kind, node->id, node->definition) : nullptr;
    if (copy == nullptr) return nullptr;
    if (node->value != nullptr &&
        Lwm2mPathNode_SetValue(copy.get(), node->value, node->length) != 0) {
        return nullptr;
    }
    for (const Lwm2mPathNode& child : children(*node)) {
        if (Lwm2mPathNode_AttachChild(copy.get(), Lwm2mPathNode_Clone(&child)) != 0) return nullptr;
    }
    return copy.release();
}

int Lwm2mPathNode_Differs(const Lwm2mPathNode* a, const Lwm2mPathNode* b) {
    if (Lwm2mPathNode_ChildCount(a) != Lwm2mPathNode_ChildCount(b)) return 1;
    if (a == nullptr) return 0;
    const Lwm2mPathNode* other = Lwm2mPathNode_FirstChild(b);
    for (const Lwm2mPathNode& one : children(*a)) {
        if (!are_alike(one, *other) || Lwm2mPathNode_Differs(&one, other) != 0) return 1;
        other = Lwm2mPathNode_NextChild(b, other);
    }
    return 0;
}

NodePtr lwm2m::make_node(NodeKind kind, int id, const Definition* definition) {
    NodePtr node(Lwm2mPathNode_New());
    if (node == nullptr) return nullptr;
    node->kind = kind;
    node->id = id;
    node->definition = definition;
    return node;
}
