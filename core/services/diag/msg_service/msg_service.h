// The message service: sends to the host what its masks let through, and serves the commands that
// read and set them. For the diagnostic task.
#pragma once

#include <cstdint>

void msg_init();  // messages reach the output ring from now on

// Command 125, and of subsystem 18 command 97 and the codes of other processors (mask_commands.h).
void* msg_config_command(const void* request, std::uint16_t length);
void* msg_stream_config_command(const void* request, std::uint16_t length);
void* msg_ranges_command(const void* request, std::uint16_t length);
void* msg_built_masks_command(const void* request, std::uint16_t length);
