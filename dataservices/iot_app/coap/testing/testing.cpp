/*
 * Runs the LwM2M server as a child process for tests. Commands go in through a named pipe; output
 * goes to a file that take_first reads again and again until a fitting line is there, the program
 * has ended or the time is up. Lines that were read but did not fit stay in lines_ for later
 * calls.
 */
#include "dataservices/iot_app/coap/testing/testing.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <thread>
#include <utility>

namespace testing_coap {

using namespace testing_host;
using namespace std::string_literals;

Peer::Peer(const std::vector<std::string>& options)
    : pause([] { std::this_thread::sleep_for(std::chrono::milliseconds(2)); }) {
    const std::filesystem::path pipe = folder_.path / "input";
    if (::mkfifo(pipe.c_str(), 0600) != 0) give_up("no pipe " + pipe.string());
    // Opened for both directions, so that it does not block while there is no reader and the
    // server sees no end of input between lines. The child must not inherit it, or closing it here
    // would not end the input.
    input_ = ::open(pipe.c_str(), O_RDWR | O_CLOEXEC);

    // $0 is the folder and "$@" the program with its options. With exec the server replaces the
    // shell, so signals to id() reach it.
    std::vector<std::string> words{
        "sh",     "-c", R"(exec "$@" <"$0/input" >"$0/output")", folder_.path, LWM2M_PEER,
        "--port", "0"};
    words.insert(words.end(), options.begin(), options.end());
    program_.emplace(words, Program::Files{.log = folder_.path / "errors"});

    const std::string first = next_line("listening ");
    if (first.empty()) give_up("the LwM2M server does not listen\n" + errors());
    port_ = std::stoi(first.substr(first.find(' ')));
}

Peer::~Peer() {
    ::close(input_);
    if (program_) ::kill(program_->id(), SIGCONT);  // or it would not end
}

void Peer::say(const std::string& lines) const {
    const std::string text = lines + '\n';
    if (::write(input_, text.data(), text.size()) != std::ssize(text)) give_up("a line is lost");
}

std::string Peer::next_line(std::string_view start) {
    return take_first([&](const std::string& line) { return line.starts_with(start); });
}

std::string Peer::ask(const std::string& command) {
    say(command);
    return take_first([](const std::string& line) {
        return line.starts_with("answer") || line == "no answer" ||
               line.starts_with("not understood");
    });
}

std::vector<std::string> Peer::take_lines() {
    read_lines();
    return std::exchange(lines_, {});
}

std::string Peer::errors() const { return read_file(folder_.path / "errors"); }

void Peer::freeze() const { ::kill(program_->id(), SIGSTOP); }

void Peer::read_lines() {
    const std::string output = read_file(folder_.path / "output");
    // An unfinished last line stays unread until its line feed is there.
    for (std::size_t end; (end = output.find('\n', read_)) != output.npos; read_ = end + 1) {
        lines_.push_back(output.substr(read_, end - read_));
    }
}

std::string Peer::take_first(const std::function<bool(const std::string&)>& fits) {
    for (const auto end = Clock::now() + kLongest; Clock::now() < end; pause()) {
        // Asked before reading, so that lines written just before the end are still found.
        const bool has_ended = program_->has_ended();
        read_lines();
        if (const auto found = std::ranges::find_if(lines_, fits); found != lines_.end()) {
            const std::string line = *found;
            lines_.erase(found);
            return line;
        }
        if (has_ended) break;
    }
    return "";
}

std::string bootstrap_commands() { return read_file(BOOTSTRAP_FILE); }

Recipe server(const std::string& command) {
    // The suffix s keeps the two zero bytes of the message ID in the datagram, a confirmable GET.
    return {.command = command + " -A 127.0.0.1 -p {port}", .datagram = "\x40\x01\0\0"s};
}

}  // namespace testing_coap
