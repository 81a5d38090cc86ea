// Deep copies between the heap and a module's memory, and between the two generations.
//
// Nothing of a module's is trusted, or read twice: each record is checked where it lies, and then
// taken as a copy. The first failure stops the work. The copier frees what it has made, unless that
// is handed over.
#pragma once

#include <cstring>
#include <optional>
#include <type_traits>

#include "dataservices/iot_app/lwm2m/service/registry.h"

namespace lwm2m_service {

class Copier {
  public:
    Copier() = default;  // within the heap
    static Copier from_calling_module();
    static Copier for_application(const lwm2m_app_ctx& application);
    ~Copier();
    Copier(const Copier&) = delete;
    Copier& operator=(const Copier&) = delete;

    // 0; -2 for what is not the module's, is not as long as it says, or has no pool; -3.
    int result() const { return result_; }
    int hand_over();  // the same; with 0 the copies are no longer the copier's

    // ---- Each answers its copy; null for null.

    template <class T>
    T* record(const T* from) {
        return from != nullptr ? static_cast<T*>(block(from, sizeof *from)) : nullptr;
    }
    std::uint8_t* bytes(const std::uint8_t* from, std::uint32_t length);
    // In a discover, a multiple resource may have a count and no array.
    lwm2m_value* values(const lwm2m_value* from, std::uint32_t count, bool is_discover = false);

    // One object with its instances, in the generation of `To`.
    template <class To, class From>
    To* object(const From* from) {
        return list<To>(from, 1, [this](const From& source, To& to) { fill_object(source, to); });
    }
    lwm2m_data* objects(const lwm2m_data* from);  // to the end of the list
    lwm2m_write_attributes* attributes(const lwm2m_write_attributes* from);  // likewise

    template <class Id>
    lwm2m_id_list<Id>* paths(const lwm2m_id_list<Id>* from) {
        using Node = lwm2m_id_node<Id>;
        lwm2m_id_list<Id>* const copy = record(from);
        if (copy == nullptr) return nullptr;
        copy->ids = list<Node>(copy->ids, copy->count, [](const Node& in, Node& to) { to = in; });
        return copy;
    }

    // A record that the firmware has filled.
    template <class T>
    T* place(const T& content) {
        return static_cast<T*>(allocate(sizeof content, &content));
    }

  private:
    static constexpr std::uint32_t kToTheEnd = UINT32_MAX;

    struct Made {
        Made* next;
        void* block;
    };

    Copier(const coap::Memory& from, const coap::Memory& to, lwm2m_handle handle)
        : from_(from), to_(to), handle_(handle) {}

    std::nullptr_t fail(int result);
    void* allocate(std::uint32_t size, const void* content);
    void* block(const void* from, std::uint32_t size);
    void write(void* to, const void* content, std::uint32_t size);
    void deepen(lwm2m_value& value, int depth, bool is_discover);
    lwm2m_value* array(const lwm2m_value* from, std::uint32_t count, int depth, bool is_discover);
    lwm2m_resource_info* resources(const lwm2m_resource_info* from, std::uint32_t count);

    template <class Node>
    std::optional<Node> read(const Node* from) {
        if (result_ != 0) return std::nullopt;
        if (!from_.holds(from, sizeof *from)) return fail(LWM2M_BAD_PARAMETER), std::nullopt;
        Node copy;
        std::memcpy(&copy, static_cast<const void*>(from), sizeof copy);
        return copy;
    }

    // If any node comes twice, so does the last.
    template <class Node>
    bool is_ring(const Node* first, const Node* last, std::uint32_t count) {
        for (std::optional<Node> node; count > 1 && first != last && (node = read(first)); --count)
            first = node->next;
        return count > 1;
    }

    // A list that is not there at all stays so: that is for the operation to judge.
    template <class To, class From, class Fill>
    To* list(const From* first, std::uint32_t count, Fill fill) {
        To *head = nullptr, *tail = nullptr;
        const From *from = first, *last = nullptr;
        std::uint32_t taken = 0;
        for (; first != nullptr && taken < count; ++taken) {
            if (from == nullptr && count == kToTheEnd) return head;
            const std::optional<From> source = read(from);
            if (!source) return nullptr;
            To node;
            std::memset(&node, 0, sizeof node);  // a module sees the gaps too
            fill(*source, node);
            node.next = nullptr;
            To* const copy = place(node);
            if (copy == nullptr) return nullptr;
            if (tail != nullptr) write(&tail->next, &copy, sizeof copy);
            if (head == nullptr) head = copy;
            tail = copy;
            last = std::exchange(from, source->next);
        }
        return from_.is_pool() && is_ring(first, last, taken) ? fail(LWM2M_BAD_PARAMETER) : head;
    }

    template <class From, class To>
    void fill_object(const From& source, To& to) {
        using Instance = std::remove_pointer_t<decltype(to.instances)>;
        to.id = source.id;
        to.instance_count = source.instance_count;
        to.instances = list<Instance>(
            source.instances, source.instance_count, [this](const auto& in, Instance& instance) {
                instance.id = in.id;
                instance.resource_count = in.resource_count;
                instance.resources = resources(in.resources, in.resource_count);
            });
    }

    const coap::Memory from_{}, to_{};
    const lwm2m_handle handle_ = 0;  // for the log
    Made* made_ = nullptr;
    std::uint32_t size_ = 0;
    int result_ = 0;
};

}  // namespace lwm2m_service
