#include "core/kernel/pipes.h"

#include <new>

#include "core/kernel/results.h"
#include "core/kernel/time_counts.h"
#include "core/memory/heap.h"

struct kron_pipe {
    kernel::Queue queue;
    void* buffer;
};
static_assert(sizeof(kron_pipe) == 60);

namespace {

constexpr std::uint32_t kSmallestElement = 4;
constexpr std::uint32_t kLargestElement = 259;

int result(kernel::Status status) {
    return status == kernel::kSuccess ? kKronOk : kKronKernelFailure;
}

int send(kron_pipe_t pipe, const void* element, kernel::Ticks wait) {
    if (pipe == nullptr) return kKronBadArgument;
    const kernel::Status status = kernel::queue_send(&pipe->queue, element, wait);
    return status == kernel::kQueueFull ? kKronTimeout : result(status);
}

int receive(kron_pipe_t pipe, void* element, kernel::Ticks wait) {
    if (pipe == nullptr) return kKronBadArgument;
    const kernel::Status status = kernel::queue_receive(&pipe->queue, element, wait);
    return status == kernel::kQueueEmpty ? kKronTimeout : result(status);
}

}  // namespace

int kron_pipe_attr_init(kron_pipe_attr_t* attr) {
    if (attr == nullptr) return kKronBadArgument;
    *attr = {};
    return kKronOk;
}

int kron_pipe_attr_set_elements(kron_pipe_attr_t* attr, std::uint32_t elements) {
    if (attr == nullptr) return kKronBadArgument;
    attr->elements = elements;
    return kKronOk;
}

int kron_pipe_attr_set_element_size(kron_pipe_attr_t* attr, std::uint32_t bytes) {
    if (attr == nullptr) return kKronBadArgument;
    attr->element_size = bytes;
    return kKronOk;
}

int kron_pipe_create(kron_pipe_t* out, const kron_pipe_attr_t* attr) {
    if (out == nullptr || attr == nullptr || attr->element_size < kSmallestElement ||
        attr->element_size > kLargestElement) {
        return kKronBadArgument;
    }
    heap::Ptr<kron_pipe> pipe(static_cast<kron_pipe*>(heap::malloc(sizeof(kron_pipe))));
    if (pipe == nullptr) return kKronNoMemory;
    heap::Ptr<void> buffer(heap::calloc(attr->elements, attr->element_size));
    if (buffer == nullptr) return kKronNoMemory;

    // Only whole words are moved, and the pipe holds as many elements as were asked for.
    const std::uint32_t words = attr->element_size / 4;
    new (pipe.get()) kron_pipe{{}, buffer.get()};
    if (kernel::queue_create(&pipe->queue, "kron_pipe", words, buffer.get(),
                             attr->elements * words * 4, sizeof pipe->queue) != kernel::kSuccess) {
        return kKronKernelFailure;
    }
    buffer.release();
    *out = pipe.release();
    return kKronOk;
}

int kron_pipe_delete(kron_pipe_t pipe) {
    if (pipe == nullptr) return kKronOk;
    const kernel::Status status = kernel::queue_delete(&pipe->queue);
    heap::free(pipe->buffer);
    heap::free(pipe);
    return result(status);
}

int kron_pipe_send(kron_pipe_t pipe, const void* element) {
    return send(pipe, element, kernel::kForever);
}

int kron_pipe_send_timed(kron_pipe_t pipe, const void* element, std::uint64_t timeout) {
    return send(pipe, element, kron_timeout_to_ticks(timeout, false));
}

int kron_pipe_send_timed_exact(kron_pipe_t pipe, const void* element, std::uint64_t timeout) {
    return send(pipe, element, kron_timeout_to_ticks(timeout, true));
}

int kron_pipe_try_send(kron_pipe_t pipe, const void* element) {
    if (pipe == nullptr) return kKronBadArgument;
    return result(kernel::queue_send(&pipe->queue, element, kernel::kNoWait));
}

int kron_pipe_receive(kron_pipe_t pipe, void* element) {
    return receive(pipe, element, kernel::kForever);
}

int kron_pipe_receive_timed(kron_pipe_t pipe, void* element, std::uint64_t timeout) {
    return receive(pipe, element, kron_timeout_to_ticks(timeout, false));
}

int kron_pipe_receive_timed_exact(kron_pipe_t pipe, void* element, std::uint64_t timeout) {
    return receive(pipe, element, kron_timeout_to_ticks(timeout, true));
}

int kron_pipe_try_receive(kron_pipe_t pipe, void* element) {
    return receive(pipe, element, kernel::kNoWait);
}

int kron_pipe_flush(kron_pipe_t pipe) {
    return pipe == nullptr ? kKronBadArgument : result(kernel::queue_flush(&pipe->queue));
}
