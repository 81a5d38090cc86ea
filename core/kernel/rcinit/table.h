// For writing a start-up table: one line a row, sorted and checked by the compiler.
//
//   constexpr rcinit_info kGroup0[] = {
//       rcinit_function<"dsr", dsr_init>(),
//       rcinit_task<"dog", dog_task>(10, 4096),
//       rcinit_function<"smem">(),  // nothing to run
//   };
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <type_traits>

#include "core/kernel/rcinit/names.h"
#include "core/kernel/rcinit/rcinit.h"

template <std::size_t size>
struct rcinit_text {
    char text[size];
    constexpr rcinit_text(const char (&from)[size]) { std::copy_n(from, size, text); }
};

// Calls `function`, which may take the argument or none; what it returns is dropped.
template <auto function>
void rcinit_call(std::uint32_t argument) {
    if constexpr (requires { function(argument); }) {
        function(argument);
    } else {
        function();
    }
}

template <auto function>
constexpr rcinit_entry rcinit_entry_of() {
    if constexpr (std::is_null_pointer_v<decltype(function)>) {
        return nullptr;
    } else {
        return rcinit_call<function>;
    }
}

template <auto function>
std::uintptr_t rcinit_address_of() {
    return reinterpret_cast<std::uintptr_t>(function);
}

template <rcinit_text name, auto function = nullptr>
constexpr rcinit_info rcinit_function() {
    return {name.text,
            rcinit_hash(name.text),
            kRcinitFunction,
            rcinit_entry_of<function>(),
            kRcinitFunctionPriority,
            0,
            kRcinitAnyCpu,
            nullptr,
            rcinit_address_of<function>};
}

// `function` returns the name of the policy that start-up goes on with.
template <rcinit_text name, const char* (*function)()>
constexpr rcinit_info rcinit_policy_function() {
    return {name.text,
            rcinit_hash(name.text),
            kRcinitPolicy,
            [](std::uint32_t) { rcinit_use_policy(function()); },
            0,
            0,
            kRcinitAnyCpu,
            nullptr,
            rcinit_address_of<function>};
}

template <rcinit_text name>
inline rcinit_task_context rcinit_context_of{};

template <rcinit_text name, auto function = nullptr>
constexpr rcinit_info rcinit_task(std::uint32_t priority, std::uint32_t stack_size) {
    return {name.text,
            rcinit_hash(name.text),
            kRcinitTask,
            rcinit_entry_of<function>(),
            priority,
            stack_size,
            kRcinitAnyCpu,
            &rcinit_context_of<name>,
            rcinit_address_of<function>};
}

template <std::size_t count>
constexpr std::array<const rcinit_info*, count + 1> rcinit_list(const rcinit_info (&rows)[count]) {
    std::array<const rcinit_info*, count + 1> list{};
    for (std::size_t i = 0; i < count; ++i) list[i] = &rows[i];
    return list;
}

// Does not compile when two rows have the same name.
template <std::size_t... counts>
consteval auto rcinit_names(const rcinit_info (&... groups)[counts]) {
    std::array<rcinit_name, (counts + ...)> names{};
    std::size_t count = 0;
    const auto add = [&](const auto& rows) {
        for (const rcinit_info& row : rows) names[count++] = {row.name, &row};
    };
    (add(groups), ...);
    std::sort(names.begin(), names.end(), [](const rcinit_name& a, const rcinit_name& b) {
        return rcinit_compare(a.name, b.name) < 0;
    });
    for (std::size_t i = 1; i < count; ++i) {
        if (rcinit_compare(names[i - 1].name, names[i].name) == 0) throw "two rows of one name";
    }
    return names;
}
