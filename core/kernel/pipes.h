// Pipes: bounded queues of fixed-size elements between tasks. Whole 32-bit words are moved.
#pragma once

#include <cstdint>

struct kron_pipe_attr_t {
    std::uint32_t elements;
    std::uint32_t element_size;  // 4 to 259 bytes
};
using kron_pipe_t = struct kron_pipe*;

int kron_pipe_attr_init(kron_pipe_attr_t* attr);
int kron_pipe_attr_set_elements(kron_pipe_attr_t* attr, std::uint32_t elements);
int kron_pipe_attr_set_element_size(kron_pipe_attr_t* attr, std::uint32_t bytes);

int kron_pipe_create(kron_pipe_t* out, const kron_pipe_attr_t* attr);
int kron_pipe_delete(kron_pipe_t pipe);  // null is ignored

// Time-outs in counts of 19.2 MHz. -5 when the pipe stays full or empty that long.
int kron_pipe_send(kron_pipe_t pipe, const void* element);
int kron_pipe_send_timed(kron_pipe_t pipe, const void* element, std::uint64_t timeout);
int kron_pipe_send_timed_exact(kron_pipe_t pipe, const void* element, std::uint64_t timeout);
int kron_pipe_try_send(kron_pipe_t pipe, const void* element);  // full: -7
int kron_pipe_receive(kron_pipe_t pipe, void* element);
int kron_pipe_receive_timed(kron_pipe_t pipe, void* element, std::uint64_t timeout);
int kron_pipe_receive_timed_exact(kron_pipe_t pipe, void* element, std::uint64_t timeout);
int kron_pipe_try_receive(kron_pipe_t pipe, void* element);  // empty: -5
int kron_pipe_flush(kron_pipe_t pipe);
