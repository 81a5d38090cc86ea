#include "core/services/msg/msg.h"

#include <algorithm>
#include <array>

using msg::Call;
using msg::Kind;

namespace {

// The words behind `count` in a call.
struct Words {
    std::array<std::uint32_t, kMsgArguments> words;
    std::uint32_t count;

    Words(std::uint32_t given, std::va_list arguments)
        : count(std::min<std::uint32_t>(given, kMsgArguments)) {
        for (std::uint32_t i = 0; i < count; ++i) words[i] = va_arg(arguments, std::uint32_t);
    }
    operator std::span<const std::uint32_t>() const { return std::span(words).first(count); }
};

std::span<const std::uint32_t> first_nine(std::uint32_t count, const std::uint32_t* words) {
    if (words == nullptr) return {};
    return {words, std::min<std::uint32_t>(count, kMsgArguments)};
}

Kind kind_of(const msg_hash_rec* site) {
    return (site->text.hash & 3) != 0 ? Kind::kHashed : Kind::kText;
}

template <typename... Word>
void send_words(Kind kind, const void* site, Word... word) {
    const std::uint32_t words[] = {word..., 0};
    msg::send({kind, site, {words, sizeof...(word)}});
}

template <typename... Word>
void send_ext(const msg_const_rec* site, std::uint32_t version, const std::uint32_t* parameter,
              Word... word) {
    const std::uint32_t words[] = {word..., 0};
    msg::send({.kind = Kind::kConst,
               .site = site,
               .words = {words, sizeof...(word)},
               .version = version,
               .parameter = parameter});
}

template <typename... Word>
void send_error(const msg_const_rec* site, Word... word) {
    send_words(Kind::kConst, site, word...);
    err_log_put(site->line, site->file);
}
template <typename... Word>
void send_error(Kind kind, const msg_err_hash_rec* site, Word... word) {
    send_words(kind, &site->site, word...);
    err_log_put(site->site.line, site->file);
}

void print(const Call& call, std::va_list arguments) {
    const std::uint64_t time = msg::outlets.print ? msg::outlets.print(call, arguments) : 0;
    if (msg::outlets.trace == nullptr) return;
    msg::outlets.trace(call.site, nullptr, 0, time != 0 ? &time : nullptr,
                       static_cast<std::uint32_t>(call.kind));
}

// Goes on as a call with variable arguments, which the words then are.
void print_words(const Call* call, ...) {
    std::va_list arguments;
    va_start(arguments, call);
    print(*call, arguments);
    va_end(arguments);
}

}  // namespace

constinit msg::Outlets msg::outlets{};

void msg::send(const Call& call) {
    const std::uint64_t time = outlets.send != nullptr ? outlets.send(call) : 0;
    if (outlets.trace == nullptr) return;
    outlets.trace(call.site, call.words.data(), static_cast<std::uint32_t>(call.words.size()),
                  time != 0 ? &time : nullptr, static_cast<std::uint32_t>(call.kind));
}

void msg_send(const msg_const_rec* site) { send_words(Kind::kConst, site); }
void msg_send_1(const msg_const_rec* site, std::uint32_t a) { send_words(Kind::kConst, site, a); }
void msg_send_2(const msg_const_rec* site, std::uint32_t a, std::uint32_t b) {
    send_words(Kind::kConst, site, a, b);
}
void msg_send_3(const msg_const_rec* site, std::uint32_t a, std::uint32_t b, std::uint32_t c) {
    send_words(Kind::kConst, site, a, b, c);
}
void msg_send_var(const msg_const_rec* site, std::uint32_t count, ...) {
    std::va_list arguments;
    va_start(arguments, count);
    const Words words(count, arguments);
    va_end(arguments);
    msg::send({Kind::kConst, site, words});
}
void msg_send_nargs(const msg_const_rec* site, std::uint32_t count, const std::uint32_t* words) {
    msg::send({Kind::kConst, site, first_nine(count, words)});
}
void msg_send_ts(const msg_const_rec* site, std::uint64_t time) {
    msg::send({.kind = Kind::kConst, .site = site, .words = {}, .time = &time});
}

void msg_send_ext(const msg_const_rec* site, std::uint32_t version,
                  const std::uint32_t* parameter) {
    send_ext(site, version, parameter);
}
void msg_send_1_ext(const msg_const_rec* site, std::uint32_t a, std::uint32_t version,
                    const std::uint32_t* parameter) {
    send_ext(site, version, parameter, a);
}
void msg_send_2_ext(const msg_const_rec* site, std::uint32_t a, std::uint32_t b,
                    std::uint32_t version, const std::uint32_t* parameter) {
    send_ext(site, version, parameter, a, b);
}
void msg_send_3_ext(const msg_const_rec* site, std::uint32_t a, std::uint32_t b, std::uint32_t c,
                    std::uint32_t version, const std::uint32_t* parameter) {
    send_ext(site, version, parameter, a, b, c);
}
void msg_send_var_ext(const msg_const_rec* site, std::uint32_t version,
                      const std::uint32_t* parameter, std::uint32_t count, ...) {
    std::va_list arguments;
    va_start(arguments, count);
    const Words words(count, arguments);
    va_end(arguments);
    msg::send({.kind = Kind::kConst,
               .site = site,
               .words = words,
               .version = version,
               .parameter = parameter});
}
void msg_send_ts_ext(const msg_const_rec* site, std::uint64_t time, std::uint32_t version,
                     const std::uint32_t* parameter) {
    msg::send({.kind = Kind::kConst,
               .site = site,
               .words = {},
               .time = &time,
               .version = version,
               .parameter = parameter});
}

void msg_sprintf(const msg_const_rec* site, ...) {
    std::va_list arguments;
    va_start(arguments, site);
    msg_sprintf_va(site, arguments);
    va_end(arguments);
}
void msg_sprintf_va(const msg_const_rec* site, std::va_list arguments) {
    print({Kind::kConst, site, {}}, arguments);
}
void msg_sprintf_ext(const msg_const_rec* site, std::uint32_t version,
                     const std::uint32_t* parameter, ...) {
    std::va_list arguments;
    va_start(arguments, parameter);
    print({.kind = Kind::kConst,
           .site = site,
           .words = {},
           .version = version,
           .parameter = parameter},
          arguments);
    va_end(arguments);
}
void msg_sprintf_nargs(const msg_const_rec* site, std::uint32_t count, const std::uint32_t* words) {
    const auto given = first_nine(count, words);
    std::uint32_t w[kMsgArguments] = {};
    std::copy(given.begin(), given.end(), w);
    const Call call{Kind::kConst, site, {}};
    print_words(&call, w[0], w[1], w[2], w[3], w[4], w[5], w[6], w[7], w[8]);
}

void msg_hash_send(const msg_hash_rec* site) { send_words(kind_of(site), site); }
void msg_hash_send_1(const msg_hash_rec* site, std::uint32_t a) {
    send_words(kind_of(site), site, a);
}
void msg_hash_send_2(const msg_hash_rec* site, std::uint32_t a, std::uint32_t b) {
    send_words(kind_of(site), site, a, b);
}
void msg_hash_send_3(const msg_hash_rec* site, std::uint32_t a, std::uint32_t b, std::uint32_t c) {
    send_words(kind_of(site), site, a, b, c);
}
void msg_hash_send_var(const msg_hash_rec* site, std::uint32_t count, ...) {
    std::va_list arguments;
    va_start(arguments, count);
    const Words words(count, arguments);
    va_end(arguments);
    msg::send({kind_of(site), site, words});
}

void msg_hash_send_f(const msg_hash_rec* site, bool hashed) {
    send_words(hashed ? Kind::kHashed : Kind::kText, site);
}
void msg_hash_send_1_f(const msg_hash_rec* site, bool hashed, std::uint32_t a) {
    send_words(hashed ? Kind::kHashed : Kind::kText, site, a);
}
void msg_hash_send_2_f(const msg_hash_rec* site, bool hashed, std::uint32_t a, std::uint32_t b) {
    send_words(hashed ? Kind::kHashed : Kind::kText, site, a, b);
}
void msg_hash_send_3_f(const msg_hash_rec* site, bool hashed, std::uint32_t a, std::uint32_t b,
                       std::uint32_t c) {
    send_words(hashed ? Kind::kHashed : Kind::kText, site, a, b, c);
}

void msg_hashed_send(const msg_hash_rec* site) { send_words(Kind::kHashed, site); }
void msg_hashed_send_1(const msg_hash_rec* site, std::uint32_t a) {
    send_words(Kind::kHashed, site, a);
}
void msg_hashed_send_2(const msg_hash_rec* site, std::uint32_t a, std::uint32_t b) {
    send_words(Kind::kHashed, site, a, b);
}
void msg_hashed_send_3(const msg_hash_rec* site, std::uint32_t a, std::uint32_t b,
                       std::uint32_t c) {
    send_words(Kind::kHashed, site, a, b, c);
}
void msg_hashed_send_var(const msg_hash_rec* site, std::uint32_t count, ...) {
    std::va_list arguments;
    va_start(arguments, count);
    const Words words(count, arguments);
    va_end(arguments);
    msg::send({Kind::kHashed, site, words});
}

void msg_err_send(const msg_const_rec* site) { send_error(site); }
void msg_err_send_1(const msg_const_rec* site, std::uint32_t a) { send_error(site, a); }
void msg_err_send_2(const msg_const_rec* site, std::uint32_t a, std::uint32_t b) {
    send_error(site, a, b);
}
void msg_err_send_3(const msg_const_rec* site, std::uint32_t a, std::uint32_t b, std::uint32_t c) {
    send_error(site, a, b, c);
}
void msg_err_hash_send(const msg_err_hash_rec* site) { send_error(kind_of(&site->site), site); }
void msg_err_hash_send_1(const msg_err_hash_rec* site, std::uint32_t a) {
    send_error(kind_of(&site->site), site, a);
}
void msg_err_hash_send_2(const msg_err_hash_rec* site, std::uint32_t a, std::uint32_t b) {
    send_error(kind_of(&site->site), site, a, b);
}
void msg_err_hash_send_3(const msg_err_hash_rec* site, std::uint32_t a, std::uint32_t b,
                         std::uint32_t c) {
    send_error(kind_of(&site->site), site, a, b, c);
}
void msg_err_hashed_send(const msg_err_hash_rec* site) { send_error(Kind::kHashed, site); }
void msg_err_hashed_send_1(const msg_err_hash_rec* site, std::uint32_t a) {
    send_error(Kind::kHashed, site, a);
}
void msg_err_hashed_send_2(const msg_err_hash_rec* site, std::uint32_t a, std::uint32_t b) {
    send_error(Kind::kHashed, site, a, b);
}
void msg_err_hashed_send_3(const msg_err_hash_rec* site, std::uint32_t a, std::uint32_t b,
                           std::uint32_t c) {
    send_error(Kind::kHashed, site, a, b, c);
}

void msg_trace_only_3(const msg_const_rec* site, std::uint32_t a, std::uint32_t b,
                      std::uint32_t c) {
    if (msg::outlets.trace == nullptr) return;
    const std::uint32_t words[] = {a, b, c};
    msg::outlets.trace(site, words, 3, nullptr, static_cast<std::uint32_t>(Kind::kConst));
}
