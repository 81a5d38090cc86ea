#include "core/kernel/dxi/owned.h"

#include <utility>

#include "core/kernel/dxi/module_access.h"
#include "core/memory/heap.h"

namespace dxi {

struct Holding {
    const Owned* kind;
    std::uint32_t handle;
    std::uint32_t module;
    Holding* next;
};

namespace {

// The newest first. It needs no lock: nothing below makes a kernel call while it walks the list.
Holding* g_holdings;

// The link that leads to the first match, or the null link at the end.
template <typename Matches>
Holding*& find(Matches matches) {
    Holding** link = &g_holdings;
    while (*link != nullptr && !matches(**link)) link = &(*link)->next;
    return *link;
}

template <typename Matches>
heap::Ptr<Holding> take(Matches matches) {
    Holding*& link = find(matches);
    return heap::Ptr<Holding>(link != nullptr ? std::exchange(link, link->next) : nullptr);
}

void add(Holding* holding) { holding->next = std::exchange(g_holdings, holding); }

auto of_caller(const Owned* kind) {
    return [=, module = dxi_calling_module()](const Holding& one) {
        return one.kind == kind && one.module == module;
    };
}

auto of_anybody(const Owned* kind, std::uint32_t handle) {
    return [=](const Holding& one) { return one.kind == kind && one.handle == handle; };
}

auto of_caller(const Owned* kind, std::uint32_t handle) {
    return [=, is_own = of_caller(kind)](const Holding& one) {
        return one.handle == handle && is_own(one);
    };
}

void release_all_of(std::uint32_t module) {
    while (const auto holding = take([=](const Holding& one) { return one.module == module; })) {
        holding->kind->release(holding->handle);
    }
}

}  // namespace

// Rows ask this before their call, so the end of a module is heard even during its first request.
bool Owned::has_room() const {
    [[maybe_unused]] static const bool told = (dxi_on_module_end(release_all_of), true);
    const std::uint32_t module = dxi_calling_module();
    std::uint32_t held = 0, by_all = 0;
    for (const Holding* one = g_holdings; one != nullptr; one = one->next) {
        if (one->kind != this) continue;
        ++by_all;
        if (one->module == module) ++held;
    }
    return places.has_room(held, by_all);
}

bool Owned::adopt(std::uint32_t handle) const {
    heap::Ptr<Holding> holding(static_cast<Holding*>(heap::malloc(sizeof(Holding))));
    if (holding == nullptr || !has_room()) return false;
    *holding = {this, handle, dxi_calling_module(), nullptr};
    add(holding.release());
    return true;
}

bool Owned::is_own(std::uint32_t handle) const { return find(of_caller(this, handle)) != nullptr; }

std::optional<std::uint32_t> Owned::newest() const {
    const Holding* holding = find(of_caller(this));
    return holding != nullptr ? std::optional(holding->handle) : std::nullopt;
}

bool Owned::give_up(std::uint32_t handle) const { return take(of_caller(this, handle)) != nullptr; }

std::optional<std::uint32_t> Owned::owner(std::uint32_t handle) const {
    const Holding* holding = find(of_anybody(this, handle));
    return holding != nullptr ? std::optional(holding->module) : std::nullopt;
}

void Owned::forget(std::uint32_t handle) const {
    while (take(of_anybody(this, handle)) != nullptr) continue;
}

Closing::~Closing() {
    if (holding_ != nullptr) add(holding_);
}

bool Closing::begin(const Owned& kind, std::uint32_t handle) {
    holding_ = take(of_caller(&kind, handle)).release();
    return holding_ != nullptr;
}

void Closing::closed() { heap::free(std::exchange(holding_, nullptr)); }

}  // namespace dxi
