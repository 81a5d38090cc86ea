// The way to the secure world's crypto application, whose records are described in
// platform/secure/icrypto. For any task of the firmware.
#pragma once

#include <cstdint>

// Starts the application and opens its service, unless that is done. 0, or the error of the step
// that has failed: -14 when the image is missing or refused. A failure leaves nothing behind.
int init_crypto_lib();

// Opens the channel if need be. 0 when the application has filled the response.
[[nodiscard]] int send_cmd_to_tz(const void* command, std::uint32_t command_length, void* response,
                                 std::uint32_t response_length);
