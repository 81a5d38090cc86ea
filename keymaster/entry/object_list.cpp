/*
 * Keeps registered objects in a doubly linked ring around g_head, which is itself no entry.
 * Registering refuses a null object or a taken uid and otherwise appends a node with its own
 * reference; finding hands the caller a further one. Releasing empties the ring and leaves it
 * ready for use.
 */
#include "keymaster/entry/object_list.h"

#include "keymaster/services/memory.h"
#include "keymaster/services/services.h"

namespace km {
namespace {

enum Appended { kAppended = 0, kNullObject = 10, kUidTaken = 11, kListFull = 12 };
constexpr int kAlreadyRegistered = 12;
constexpr int kNoRoomToRegister = 13;

struct Node {
    Node *next, *previous;
    std::uint32_t uid;
    trix_object object;
};

constinit Node g_head{&g_head, &g_head, 0, {}};

const Node* find(std::uint32_t uid) {
    for (const Node* node = g_head.next; node != &g_head; node = node->next) {
        if (node->uid == uid) return node;
    }
    return nullptr;
}

Appended ObjectList_append(std::uint32_t uid, trix_object object) {
    if (trix_is_null(object)) return kNullObject;
    if (find(uid) != nullptr) return kUidTaken;
    Node* node = make<Node>().release();
    if (node == nullptr) {
        KM_LOG("ObjectList_append() out of memory: %u bytes", sizeof(Node));
        return kListFull;
    }
    // Comes after the last way to fail, so a refused object keeps its count.
    trix_retain(object);
    *node = {&g_head, g_head.previous, uid, object};
    g_head.previous->next = node;
    g_head.previous = node;
    return kAppended;
}

}  // namespace

// Forgets the nodes without freeing them or dropping their references; release_object_list() does
// that.
void reset_object_list() { g_head.next = g_head.previous = &g_head; }

void release_object_list() {
    while (g_head.next != &g_head) {
        const Ptr<Node> node(g_head.next);
        // The node leaves the ring before its object is released, so a release that looks into the
        // list finds it whole.
        g_head.next = node->next;
        g_head.next->previous = &g_head;
        trix_release(node->object);
    }
}

int register_object(std::uint32_t uid, trix_object object) {
    // The two sets of numbers overlap: 12 means a full list inside ObjectList_append but a taken
    // uid to callers, so its result cannot be passed on as it is.
    switch (ObjectList_append(uid, object)) {
        case kAppended:
            return kTrixOk;
        case kNullObject:
            return kNoSuchObject;
        case kUidTaken:
            return kAlreadyRegistered;
        case kListFull:
            return kNoRoomToRegister;
    }
    return kTrixError;
}

int find_object(std::uint32_t uid, trix_object* object) {
    const Node* node = find(uid);
    *object = node != nullptr ? node->object : trix_object{};
    trix_retain(*object);
    return node != nullptr ? kTrixOk : kNoSuchObject;
}

}  // namespace km
