// Commands that the modem's AT parser hands to the firmware.
#include "platform/modem/services/forwarding.h"

#include <algorithm>
#include <deque>
#include <utility>
#include <vector>

#include "platform/modem/services/service.h"

namespace modem {
namespace {

// The lambda takes an unsigned char because std::toupper is undefined for negative values other
// than EOF, which a plain char may have.
std::string upper(std::string_view name) {
    std::string all(name);
    std::ranges::transform(all, all.begin(), [](unsigned char c) { return std::toupper(c); });
    return all;
}

// Padded with NUL.
template <std::size_t Size>
std::string name_of(const char (&text)[Size]) {
    // A name that fills the whole array has no NUL, so the search for one stops at Size.
    return upper({text, ::strnlen(text, Size)});
}

// Carries commands from the AT parser to the client that registered their name, and the answers
// back. A command goes from forward() into waiting_, and hand_over() moves it through ask() into
// asked_ once its port and name are free. answered() passes text on, and finish() reports the
// result and lets the next ones go.
class At : public NamedService {
  public:
    At() : NamedService("at", kAtService) {
        on(kAtAnswer, [this](const at_answer_req& in) { return answered(in.answer); });
        on(kAtSendLine, [this](const at_line_req& in) { take_line(in.line); });
        on(kAtRegister, [this](Client& client, const at_register_req& in, at_register_resp& out) {
            // The flag counts only when it is both present and not zero; it decides in which field
            // ask() puts the parameters.
            const bool extended = in.extended_present && in.extended != 0;
            for (std::uint32_t i = 0; i < in.names_count; ++i) {
                // A name that is registered again goes to the newer client from then on.
                names_[name_of(in.names[i].name)] = {&client, extended};
            }
            out.extended_present = 1;
            out.extended = extended;
        });
        on(kAtDeregister, [this](const at_deregister_req& in) {
            for (std::uint32_t i = 0; i < in.names_count; ++i) {
                names_.erase(name_of(in.names[i].text));
            }
        });
    }

    // The keys are in upper case and the lookup does not convert, so the name must come in upper
    // case.
    bool knows(std::string_view name) const { return names_.contains(name); }

    void forward(const ForwardedCommand& command) {
        // Name and parameters are copied, as the command may wait here long after this call has
        // returned.
        waiting_.push_back({command.port,
                            command.operation,
                            std::string(command.name),
                            {command.parameters.begin(), command.parameters.end()}});
        hand_over();
    }

    // A waiting command is simply forgotten. One that was already handed over keeps its entry,
    // because its port and name stay taken until the client answers; only the parser hears no more
    // of it.
    void withdraw(std::uint32_t port) {
        std::erase_if(waiting_, [=](const Waiting& command) { return command.port == port; });
        if (Asked* asked = find_asked(port)) asked->is_wanted = false;
    }

    void listen(ForwardingAnswers answers) { parser_ = std::move(answers); }

  private:
    struct Owner {
        Client* client;
        bool extended;
    };
    struct Waiting {
        std::uint32_t port;
        at_operation operation;
        std::string name;
        std::vector<std::string> parameters;
    };
    struct Asked {
        std::uint32_t port;
        std::string name;
        Client* client;
        bool is_wanted = true;  // false: its channel was closed
    };

    // Each with a NUL behind it, then one more.
    template <std::size_t Size>
    static bool put(const Waiting& command, std::uint8_t& present, std::uint32_t& count,
                    std::uint8_t (&to)[Size]) {
        // Other operations have no parameters: the field stays absent, and that counts as fitting.
        if (command.operation != kAtSet) return true;
        ByteWriter out(to);
        for (const std::string_view parameter : command.parameters) {
            out.text(parameter);
            out.u8(0);
        }
        // The parameters "1" and "ab" become '1', 0, 'a', 'b', 0, 0: six bytes. Without parameters
        // this NUL is the only byte.
        out.u8(0);
        present = 1;
        count = out.size();
        return out.ok();
    }

    // False: its name has gone meanwhile, or its parameters are too long.
    bool ask(const Waiting& command) {
        // The owner is looked up now and not in forward(), as the name may have been removed while
        // the command waited.
        const auto owner = names_.find(command.name);
        if (owner == names_.end()) return false;
        const auto [client, extended] = owner->second;
        at_command_ind out{};
        out.command.handle = command.port;
        out.command.operation = command.operation;
        put_text(out.command.name, command.name);
        const bool fits =
            extended ? put(command, out.extended_present, out.extended_count, out.extended)
                     : put(command, out.parameters_present, out.parameters_count, out.parameters);
        if (!fits) return false;
        // The entry is made before the indication goes out, so an answer finds its handle.
        asked_.push_back({command.port, command.name, client});
        indicate(*client, kAtCommand, out);
        return true;
    }

    // The pointer holds only until asked_ changes.
    Asked* find_asked(std::uint32_t port) {
        const auto asked = std::ranges::find(asked_, port, &Asked::port);
        return asked != asked_.end() ? &*asked : nullptr;
    }

    // The firmware holds one command of each port, and one of each name, by which it is answered.
    bool must_wait(const Waiting& command) const {
        return std::ranges::any_of(asked_, [&](const Asked& asked) {
            return asked.port == command.port || asked.name == command.name;
        });
    }

    // Takes the first command that need not wait, so one that is held back by its port or name
    // does not block others behind it. Each turn searches anew, because erasing invalidates the
    // iterator and ask() may have taken another port and name.
    void hand_over() {
        for (;;) {
            const auto next = std::ranges::find_if_not(
                waiting_, [this](const Waiting& command) { return must_wait(command); });
            if (next == waiting_.end()) return;
            const Waiting command = std::move(*next);
            waiting_.erase(next);
            // A command that cannot be asked fails at once, so the parser is not left waiting for
            // it.
            if (!ask(command)) parser_.done(command.port, false);
        }
    }

    // The port must be in asked_, which both callers have just checked. It is passed by value,
    // since client_gone() takes it from the very entry that is erased here.
    void finish(std::uint32_t port, bool success) {
        const auto place = std::ranges::find(asked_, port, &Asked::port);
        const bool is_wanted = place->is_wanted;
        asked_.erase(place);
        if (is_wanted) parser_.done(port, success);
        // The port and the name are free now, so a command that waited for either can go.
        hand_over();
    }

    // The parser gets it whole, or the answer to a command that a host types meanwhile would come
    // into its middle.
    void take_line(const at_line& in) {
        if (in.part == kAtFirst || in.part == kAtWhole) line_.clear();  // half of one
        line_.append(reinterpret_cast<const char*>(in.text), in.text_count);
        if (in.part == kAtFirst || in.part == kAtMiddle) return;
        // line_ is emptied before the parser is called, so the next line starts afresh.
        const std::string line = std::exchange(line_, {});
        if (parser_.unsolicited) parser_.unsolicited(line);
    }

    pcx_service_error answered(const at_answer& in) {
        const Asked* asked = find_asked(in.handle);
        if (asked == nullptr) return kPcxErrorBadArgument;
        if (in.text_count != 0 && asked->is_wanted) {
            // Text is passed on part by part and not collected, unlike unsolicited lines.
            parser_.text(in.handle, {reinterpret_cast<const char*>(in.text), in.text_count});
        }
        // A first part without text is a complete answer: there is only the result to tell, and no
        // last part is awaited.
        const bool is_all = in.part == kAtWhole || (in.part == kAtFirst && in.text_count == 0);
        if (is_all || in.part == kAtLast) finish(in.handle, in.success != 0);
        return kPcxErrorNone;
    }

    // Nobody will answer what this client was asked.
    void client_gone(Client& client) override {
        // The names go first. finish() hands over waiting commands, and with the names still there
        // they would be sent to the client that is leaving; now ask() fails them.
        std::erase_if(names_, [&](const auto& each) { return each.second.client == &client; });
        for (;;) {
            // finish() changes asked_, so the search starts again after each entry.
            const auto lost = std::ranges::find(asked_, &client, &Asked::client);
            if (lost == asked_.end()) return;
            finish(lost->port, false);
        }
    }

    std::map<std::string, Owner, std::less<>> names_;
    std::deque<Waiting> waiting_;
    std::vector<Asked> asked_;
    std::string line_;  // the parts of an unsolicited one
    ForwardingAnswers parser_;
};

// Created at the first use and never destroyed, so it outlives all static objects at exit.
At& at() {
    static At& service = *new At;
    return service;
}

}  // namespace

NamedService& at_service() { return at(); }

bool is_forwarded(std::string_view name) { return at().knows(name); }
void forward(const ForwardedCommand& command) { at().forward(command); }
void withdraw_forwarded(std::uint32_t port) { at().withdraw(port); }
void listen_to_forwarding(ForwardingAnswers answers) { at().listen(std::move(answers)); }

}  // namespace modem
