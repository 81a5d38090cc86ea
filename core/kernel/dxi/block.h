// A block of requests as a table. A row names the function that serves a request and says what each
// of its arguments is; sizes and casts follow from the function's parameters.
//
//     using namespace dxi::arguments;
//     constexpr dxi::Row kRows[] = {
//         dxi::row<dxi_Thing_Open>(kDxiThingOpen, text(32), callback, opaque, opens(kThings)),
//         dxi::row<dxi_Thing_Read>(kDxiThingRead, own(kThings), writes(2), value, out.or_null()),
//         dxi::row<dxi_Thing_Close>(kDxiThingClose, closes(kThings)),
//     };
//     constexpr dxi::Block kBlock{.rows = kRows, .refused = dxi::kBadParameter};
//     const kron_dxi_handler dxi_thing_request = dxi::handler<kBlock>;
//
// The function runs only when all arguments have passed, in their order but buffers last. What it
// gets holds until it returns. Pointers inside a record are the function's to check
// (module_access.h). A call has succeeded when its result is not negative.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <tuple>
#include <type_traits>
#include <utility>

#include "core/kernel/dxi/dxi.h"
#include "core/kernel/dxi/module_access.h"
#include "core/kernel/dxi/owned.h"

namespace dxi {

// One argument of a row. Begin with one of `dxi::arguments`.
struct Argument {
    enum class Kind : std::uint8_t {
        kValue,
        kOpaque,
        kOwn,
        kCloses,
        kCallback,
        kText,
        kIn,
        kOut,
        kOpens,
        kReads,
        kWrites,
    };
    using Check = std::int32_t (*)(std::uint32_t word);

    // A null pointer or function is passed on.
    constexpr Argument or_null() const { return with(&Argument::may_be_null, true); }
    // The answer when this argument is refused, in place of the block's.
    constexpr Argument or_else(std::int32_t result) const {
        return with(&Argument::refused, result);
    }
    // A further test of what the function would get: 0, or the answer that refuses the request.
    constexpr Argument checked(Check test) const { return with(&Argument::check, test); }

    // For `in` and `out`: the size, where the parameter's type does not tell it.
    constexpr Argument sized(std::uint32_t bytes) const { return with(&Argument::size, bytes); }
    // For buffers: the length counts elements of this size, not bytes.
    constexpr Argument each(std::uint32_t bytes) const { return with(&Argument::unit, bytes); }
    // For buffers: the function works on a copy. A call that waits needs this, since the module may
    // give its memory up meanwhile; so does one that checks the content before it uses it.
    constexpr Argument copied() const { return with(&Argument::is_copied, true); }
    // For `writes`: as `copied`, but the result is the number of bytes that were written.
    constexpr Argument received() const { return copied().with(&Argument::is_counted, true); }
    // For `closes`: the handle is gone even when the call fails.
    constexpr Argument in_any_case() const { return with(&Argument::always_closes, true); }

    template <typename Member, typename Value>
    constexpr Argument with(Member Argument::*member, Value given) const {
        Argument changed = *this;
        changed.*member = Member(given);
        return changed;
    }

    Kind kind = Kind::kValue;
    std::uint8_t length_in = 0;  // the argument that has a buffer's length
    std::uint8_t callback_id = 0;
    bool may_be_null = false;
    bool is_copied = false;
    bool is_counted = false;
    bool always_closes = false;
    std::uint8_t word = 0;   // where it begins in the request
    std::uint8_t width = 0;  // of the parameter, in bytes
    std::uint32_t size = 0;  // of the record that it points to; of a text at most
    std::uint32_t unit = 1;
    const Owned* owned = nullptr;
    Check check = nullptr;
    std::optional<std::int32_t> refused{};
};

namespace arguments {

// A number, cut to the parameter's width.
inline constexpr Argument value{};
// A pointer that the firmware never follows: the context of a callback.
inline constexpr Argument opaque{Argument::Kind::kOpaque};

// A record that the function reads, and one that it writes, or reads and writes. It works on a
// copy.
inline constexpr Argument in{Argument::Kind::kIn};
inline constexpr Argument out{Argument::Kind::kOut};
// A text of at most so many characters; the function gets a copy.
constexpr Argument text(std::uint32_t longest) {
    return {.kind = Argument::Kind::kText, .size = longest};
}
// A buffer whose length is the argument `length_in`, counted from 0, or the number that this
// argument points to.
constexpr Argument reads(std::uint8_t length_in) { return {Argument::Kind::kReads, length_in}; }
constexpr Argument writes(std::uint8_t length_in) { return {Argument::Kind::kWrites, length_in}; }

// A function of the module. What the service gets queues the call for the module's callback thread.
inline constexpr Argument callback{Argument::Kind::kCallback};
// The same, registered under an id; the module's dispatcher is the word behind the last argument.
constexpr Argument callback_as(std::uint8_t id) {
    return callback.with(&Argument::callback_id, id);
}

// Where a new handle is written; a handle of the module's; one that ends with the call's success.
constexpr Argument opens(const Owned& kind) {
    return {.kind = Argument::Kind::kOpens, .owned = &kind};
}
constexpr Argument own(const Owned& kind) { return {.kind = Argument::Kind::kOwn, .owned = &kind}; }
constexpr Argument closes(const Owned& kind) {
    return {.kind = Argument::Kind::kCloses, .owned = &kind};
}

}  // namespace arguments

struct Row {
    static constexpr std::size_t kMostArguments = 10;

    // The answer when an argument is refused, in place of the block's.
    constexpr Row or_else(std::int32_t result) const {
        Row changed = *this;
        changed.refused = result;
        return changed;
    }
    // The result is a new handle, unless it is `none`; that is also the answer to a refusal.
    constexpr Row returns(const Owned& kind, std::int32_t none) const {
        Row changed = or_else(none);
        changed.result_kind = &kind;
        changed.no_handle = none;
        return changed;
    }

    std::uint32_t id = 0;
    std::int32_t (*call)(const Words& words) = nullptr;
    std::uint8_t count = 0;
    std::uint8_t words = 0;  // that the arguments take
    Argument arguments[kMostArguments]{};
    std::optional<std::int32_t> refused{};
    const Owned* result_kind = nullptr;
    std::int32_t no_handle = 0;
};

enum class Refusal { kPointer, kTooLong, kHandle, kTooMany, kCallback, kHeapFull };

// An `answer`: -1 for what lies outside the module, -2 for a handle or a text, -3 for want of room.
std::int32_t fails_on_foreign_memory(Refusal why);

struct Block {
    std::span<const Row> rows;
    std::int32_t refused = kFailed;
    std::int32_t (*answer)(Refusal why) = nullptr;  // in place of `refused`, to tell them apart
    std::int32_t unknown = kFailed;                 // to an id without a row

    std::int32_t operator()(const Request& request) const;
};

namespace detail {

// Never defined: a row that calls one of them does not compile.
void a_pointer_is_no_value();
void this_argument_must_be_a_pointer();
void this_record_needs_a_size();
void the_length_must_be_a_number_or_point_to_one();

template <typename Parameter>
consteval Argument fit(Argument argument, std::uint8_t word) {
    using enum Argument::Kind;
    using Target = std::remove_pointer_t<Parameter>;
    constexpr bool is_pointer = std::is_pointer_v<Parameter>;
    argument.word = word;
    argument.width = sizeof(Parameter);
    if constexpr (is_pointer && requires { sizeof(Target); } && !std::is_function_v<Target>) {
        if (argument.size == 0) argument.size = sizeof(Target);
    }
    const Argument::Kind kind = argument.kind;
    if (is_pointer && kind == kValue) a_pointer_is_no_value();
    if (!is_pointer && kind >= kText) this_argument_must_be_a_pointer();
    if (argument.size == 0 && (kind == kIn || kind == kOut)) this_record_needs_a_size();
    return argument;
}

consteval void check_lengths(const Row& row) {
    using enum Argument::Kind;
    for (const Argument& argument : row.arguments) {
        if (argument.kind != kReads && argument.kind != kWrites) continue;
        const Argument& length = row.arguments[argument.length_in];
        const bool is_number = length.kind == kValue && length.width != 0 && length.width <= 4;
        const bool points = (length.kind == kIn || length.kind == kOut) && length.size <= 4;
        if (!is_number && !points) the_length_must_be_a_number_or_point_to_one();
    }
}

template <auto Function, typename Result, typename... Parameters>
std::int32_t call(const Words& words) {
    const std::uint32_t* next = words.data();
    [[maybe_unused]] const auto take = [&]<typename T>(std::type_identity<T>) {
        return from_words<T>(std::exchange(next, next + kWordsOf<T>));
    };
    // The braces keep the order.
    const std::tuple<Parameters...> all{take(std::type_identity<Parameters>{})...};
    if constexpr (std::is_void_v<Result>) {
        std::apply(Function, all);
        return 0;
    } else {
        static_assert(sizeof(Result) <= 4);
        return static_cast<std::int32_t>(to_word(std::apply(Function, all)));
    }
}

template <auto Function, typename Result, typename... Parameters, typename... Arguments>
consteval Row make_row(Result (*)(Parameters...), std::uint32_t id, Arguments... given) {
    static_assert(sizeof...(Arguments) == sizeof...(Parameters), "one for each parameter");
    static_assert((kWordsOf<Parameters> + ... + 0) < Words{}.size());
    Row row{id, call<Function, Result, Parameters...>};
    ((row.arguments[row.count++] = fit<Parameters>(given, row.words),
      row.words += kWordsOf<Parameters>),
     ...);
    check_lengths(row);
    return row;
}

template <std::int32_t Result>
std::int32_t constant() {
    return Result;
}

}  // namespace detail

// A function without a result answers 0.
template <auto Function, typename... Arguments>
consteval Row row(std::uint32_t id, Arguments... given) {
    return detail::make_row<Function>(Function, id, given...);
}

// A request that only ever gives this answer.
template <std::int32_t Result>
consteval Row answers(std::uint32_t id) {
    return row<detail::constant<Result>>(id);
}

}  // namespace dxi
