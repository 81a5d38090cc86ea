// The tree of values that a request or an answer carries: object, instances, resources, resource
// instances. A node owns its children and its value. For a null node a call answers -1, null or
// false.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "m2m/lwm2m/base/list.h"
#include "m2m/lwm2m/model/definitions.h"

namespace lwm2m {

enum NodeKind : std::uint8_t {
    kResourceInstanceNode = 0,
    kResourceNode = 1,
    kInstanceNode = 2,
    kObjectNode = 3,
    kRootNode = 4,  // of an object tree
    kUnsetNode = 5,
};

inline constexpr std::size_t kValueLimit = 0xFFFF;  // bytes

}  // namespace lwm2m

// For reading, and for `lwm2m::children`; the calls below change it.
struct Lwm2mPathNode : ListHead {
    Lwm2mPathNode* parent = nullptr;
    ListHead children;  // by ascending id
    lwm2m::NodeKind kind = lwm2m::kUnsetNode;
    const lwm2m::Definition* definition = nullptr;
    int id = -1;
    std::uint8_t* value = nullptr;  // null: not set. Else a zero follows the bytes
    std::uint16_t length = 0;
    bool create = false;   // a request asks to create it
    bool replace = false;  // of a resource: its present instances are to go
};

Lwm2mPathNode* Lwm2mPathNode_New();
int Lwm2mPathNode_Free(Lwm2mPathNode* node);  // takes it from its parent first

int Lwm2mPathNode_SetKind(Lwm2mPathNode* node, int kind);
lwm2m::NodeKind Lwm2mPathNode_GetKind(const Lwm2mPathNode* node);  // `kUnsetNode` for null
int Lwm2mPathNode_SetId(Lwm2mPathNode* node, int id);              // before it is attached
int Lwm2mPathNode_GetId(const Lwm2mPathNode* node);
// Length 0 sets an empty value, which is not the same as none. A failure keeps the old one.
int Lwm2mPathNode_SetValue(Lwm2mPathNode* node, const void* value, std::size_t length);
// Null when none was set. `length` may be null.
const std::uint8_t* Lwm2mPathNode_GetValue(const Lwm2mPathNode* node, std::size_t* length);
int Lwm2mPathNode_SetDefinition(Lwm2mPathNode* node, const lwm2m::Definition* definition);
const lwm2m::Definition* Lwm2mPathNode_GetDefinition(const Lwm2mPathNode* node);
int Lwm2mPathNode_SetCreateFlag(Lwm2mPathNode* node, bool create);
bool Lwm2mPathNode_GetCreateFlag(const Lwm2mPathNode* node);
int Lwm2mPathNode_SetReplaceFlag(Lwm2mPathNode* node, bool replace);
bool Lwm2mPathNode_GetReplaceFlag(const Lwm2mPathNode* node);

// The parent owns the child afterwards. It goes behind those with the same id.
int Lwm2mPathNode_AttachChild(Lwm2mPathNode* parent, Lwm2mPathNode* child);
Lwm2mPathNode* Lwm2mPathNode_FirstChild(const Lwm2mPathNode* node);
Lwm2mPathNode* Lwm2mPathNode_NextChild(const Lwm2mPathNode* parent, const Lwm2mPathNode* child);
int Lwm2mPathNode_ChildCount(const Lwm2mPathNode* node);
bool Lwm2mPathNode_HasChildren(const Lwm2mPathNode* node);
Lwm2mPathNode* Lwm2mPathNode_FindChild(const Lwm2mPathNode* node, int id);
// A child that is there stays as it is. Null for a negative id.
Lwm2mPathNode* Lwm2mPathNode_FindOrAddChild(Lwm2mPathNode* node, int id, int kind,
                                            const lwm2m::Definition* definition, bool create);

Lwm2mPathNode* Lwm2mPathNode_Clone(const Lwm2mPathNode* node);  // with children, without flags
// 1 or 0, by what lies below the two: their own ids and values do not count.
int Lwm2mPathNode_Differs(const Lwm2mPathNode* a, const Lwm2mPathNode* b);

namespace lwm2m {

struct FreeNode {
    void operator()(Lwm2mPathNode* node) const { Lwm2mPathNode_Free(node); }
};
using NodePtr = std::unique_ptr<Lwm2mPathNode, FreeNode>;

// Empty without memory.
NodePtr make_node(NodeKind kind, int id, const Definition* definition = nullptr);

inline Entries<Lwm2mPathNode> children(const Lwm2mPathNode& node) {
    return entries<Lwm2mPathNode>(node.children);
}

// Null when the node has no definition, or an object's.
inline const ResourceDefinition* resource_definition(const Lwm2mPathNode* node) {
    const Definition* definition = Lwm2mPathNode_GetDefinition(node);
    if (definition == nullptr || !definition->is_resource) return nullptr;
    return static_cast<const ResourceDefinition*>(definition);
}

}  // namespace lwm2m
