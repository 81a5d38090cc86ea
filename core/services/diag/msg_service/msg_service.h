// The message service: sends to the host what its masks let through, and serves the commands that
// read and set them. For the diagnostic task.
#pragma once

#include <cstdint>

struct mask_set;

void msg_init();  // messages reach the output ring from now on
const mask_set& msg_mask_set();

// Command 125, and of subsystem 18 command 97 and the codes of other processors (mask_commands.h).
void* msg_config_command(const void* request, std::uint16_t length);
void* msg_stream_config_command(const void* request, std::uint16_t length);
void* msg_ranges_command(const void* request, std::uint16_t length);
void* msg_built_masks_command(const void* request, std::uint16_t length);
