// The PC's network cable: a Unix socket in which one message is one Ethernet frame.
#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <span>

namespace usb {

// One program is attached at a time; the next one waits until that has left.
class Cable {
  public:
    // `news` is called when a transfer may get on, or a program has come or left; also in
    // interrupts. Null, after a log line, when the socket cannot be made.
    static std::unique_ptr<Cable> make(const std::filesystem::path& path, void (*news)());
    ~Cable();

    // Differs for each program; 0 while there is none.
    std::uint32_t program() const { return program_ >= 0 ? arrivals_ : 0; }

    // The frame's size, which is cut to the buffer's. Nothing: none is there.
    std::optional<std::size_t> read(std::span<std::uint8_t> to);
    bool write(std::span<const std::uint8_t> frame);  // false: there is no room

  private:
    Cable(std::filesystem::path path, int listener, void (*news)());

    void admit();
    void see_off();
    void watch();
    void unwatch();
    template <void (Cable::*kStep)()>
    static void on(void* self);
    void allow_reads();
    void allow_writes();

    const std::filesystem::path path_;
    const int listener_;
    void (*const news_)();
    int program_ = -1;
    std::uint32_t arrivals_ = 0;
    bool may_read_ = false;
    bool may_write_ = false;
};

}  // namespace usb
