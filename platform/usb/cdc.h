// A function and its transfers. Everything completes in the core's task.
#pragma once

#include <array>
#include <optional>

#include "platform/usb/bus.h"

// It lies in the memory that the stack was given, and owns no other.
struct cdc_function {
    static constexpr std::size_t kMostWrites = 16;
    static constexpr std::size_t kMostReads = 8;

    cdc_client* client = nullptr;  // null: only listed
    cdc_attributes attributes{};
    std::size_t place = 0;
    std::size_t endpoint = 0;  // out; the next one is in
    bool is_network = false;
    bool is_enabled = false;

    std::span<std::uint8_t> read;  // empty: none
    std::array<std::span<std::uint8_t>, kMostReads> batch;
    std::span<std::span<std::uint8_t>> unfilled;  // of `batch`
    bool cancels_read = false;
    std::array<iovec, kMostWrites> writes{};
    std::size_t write_count = 0;
    std::size_t written = 0;  // of the first
    bool cancels_writes = false;
    std::optional<std::uint16_t> notification;
    std::optional<std::span<const std::uint8_t>> response;

    std::optional<std::uint8_t> endless_pipe;
    std::array<std::uint8_t, 2048> from_pipe;
    std::span<std::uint8_t> unsent;  // of `from_pipe`
};

namespace usb {

void serve(cdc_function& function);
void enable(cdc_function& function);
void disable(cdc_function& function);  // cancels what is outstanding first
pc::Answer answer(cdc_function& function, const bus::Request& request);

// Of core.cpp.
void wake_task();
bool is_suspended();
extern usb_transfer_counters counters;

}  // namespace usb
