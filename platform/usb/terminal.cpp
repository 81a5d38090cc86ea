#include "platform/usb/terminal.h"

#include <termios.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <utility>

#include "platform/hw/clock.h"

namespace usb {
namespace {

constexpr std::pair<speed_t, std::uint32_t> kRates[] = {
    {B300, 300},         {B600, 600},         {B1200, 1200},       {B2400, 2400},
    {B4800, 4800},       {B9600, 9600},       {B19200, 19200},     {B38400, 38400},
    {B57600, 57600},     {B115200, 115200},   {B230400, 230400},   {B460800, 460800},
    {B921600, 921600},   {B1000000, 1000000}, {B2000000, 2000000}, {B3000000, 3000000},
    {B4000000, 4000000},
};

std::uint32_t bit_rate_of(int terminal) {
    termios mode{};
    ::tcgetattr(terminal, &mode);
    for (const auto& [code, rate] : kRates) {
        if (code == ::cfgetospeed(&mode)) return rate;
    }
    return 0;
}

bool has_ended(ssize_t count) {
    return count == 0 || (count < 0 && errno != EAGAIN && errno != EINTR);
}

}  // namespace

Terminal::Terminal(std::unique_ptr<hw::UartHost> host, void (*news)())
    : host_(std::move(host)), news_(news), bit_rate_(bit_rate_of(host_->input)) {
    is_open_ = host_->connected;
    may_read_ = true;
    settle();
}

Terminal::~Terminal() { unwatch(); }

std::size_t Terminal::read(std::span<std::uint8_t> to) {
    if (unread_.empty() && may_read_) fill();
    const std::size_t count = std::min(to.size(), unread_.size());
    std::copy_n(unread_.begin(), count, to.begin());
    unread_ = unread_.subspan(count);
    return count;
}

std::size_t Terminal::write(std::span<const iovec> data) {
    if (!is_open_) look();  // a program that has just come must not lose its first answer
    if (!may_write_ || host_->output < 0) return 0;
    const ssize_t count = ::writev(host_->output, data.data(), static_cast<int>(data.size()));
    if (has_ended(count)) host_->output_ended();
    std::size_t all = 0;
    for (const iovec& part : data) all += part.iov_len;
    if (count == static_cast<ssize_t>(all)) return all;
    may_write_ = false;
    settle();
    return std::max<ssize_t>(count, 0);
}

void Terminal::fill() {
    const ssize_t count = ::read(host_->input, buffer_.data(), buffer_.size());
    if (has_ended(count)) host_->input_ended();
    if (count > 0) {
        unread_ = std::span(buffer_).first(static_cast<std::size_t>(count));
        look_at_speed();
    }
    // What a program has left behind cannot be waited for: its file is always ready.
    may_read_ = count > 0 && !is_open_;
    settle();
}

void Terminal::look() {
    host_->look();
    look_at_speed();
    may_read_ = true;
    settle();
}

// Nothing tells when a program sets the speed, so it is noticed with the next bytes.
void Terminal::look_at_speed() {
    const std::uint32_t now = bit_rate_of(host_->input);
    if (std::exchange(bit_rate_, now) != now) news_();
}

void Terminal::settle() {
    if (is_open_ != host_->connected) {
        is_open_ = host_->connected;
        may_read_ = may_write_ = true;
        news_();
    }
    constexpr auto kLook = [](void* self) {
        static_cast<Terminal*>(self)->look();
        static_cast<Terminal*>(self)->news_();
    };
    constexpr auto kReadable = [](void* self) {
        auto& terminal = *static_cast<Terminal*>(self);
        terminal.may_read_ = true;
        terminal.settle();
        terminal.news_();
    };
    constexpr auto kWritable = [](void* self) {
        auto& terminal = *static_cast<Terminal*>(self);
        terminal.may_write_ = true;
        terminal.settle();
        terminal.news_();
    };
    unwatch();
    if (!is_open_) return hw::watch_input(host_->arrival, kLook, this);
    if (may_read_) {
        hw::watch_hang_up(host_->input, kLook, this);
    } else {
        hw::watch_input(host_->input, kReadable, this);
    }
    if (!may_write_) hw::watch_output(host_->input, kWritable, this);
}

void Terminal::unwatch() {
    hw::unwatch_input(host_->arrival);
    hw::unwatch_input(host_->input);
    hw::unwatch_output(host_->input);
    hw::unwatch_hang_up(host_->input);
}

}  // namespace usb
