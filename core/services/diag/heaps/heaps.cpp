#include <array>
#include <cstdint>

#include "core/debugtools/err.h"
#include "core/memory/heap.h"
#include "core/services/diag/heaps/diag_heaps.h"

namespace {

// After a failure the heap itself is only asked again when the request may fit into one of the two
// largest blocks that were free then: a flood of requests does not search the full heap each time.
class Heap {
  public:
    template <std::size_t kSize>
    explicit Heap(std::array<std::uint8_t, kSize>& area) : area_(area.data()), size_(kSize) {}

    void init() {
        memheap_init(&heap_, area_, size_, nullptr);
        if (memheap_set_alt_lock(&heap_) == 0) ERR_FATAL("diag", __LINE__, &heap_, 0, 0);
        void* one = memheap_malloc(&heap_, 1);
        memheap_stats_type stats;
        memheap_get_stats(&heap_, &stats);
        overhead_ = stats.header_overhead / stats.used_blocks;
        memheap_free(&heap_, one);
        ready_ = true;
    }

    void* malloc(std::size_t size) {
        if (!ready_ || (failed_ && !may_fit(size))) return nullptr;
        void* block = memheap_malloc(&heap_, size);
        if (block != nullptr) {
            failed_ = false;
        } else if (!failed_) {
            // In this order, since another thread may free the last block at any moment.
            failed_ = true;
            memheap_get_largest_free(&heap_, largest_.size(), largest_.data());
        }
        return block;
    }

    void free(void* block) {
        if (block == nullptr) return;
        memheap_free(&heap_, block);
        failed_ = false;
    }

  private:
    bool may_fit(std::size_t size) {
        const std::uint32_t needed = (size + overhead_ + 11) / overhead_ * overhead_;
        std::uint32_t* best = nullptr;
        for (std::uint32_t& block : largest_) {
            if (block >= needed && (best == nullptr || block < *best)) best = &block;
        }
        if (best == nullptr) return false;
        *best -= needed;
        return true;
    }

    memheap_type heap_{};
    std::uint8_t* area_;
    std::size_t size_;
    std::uint32_t overhead_ = 0;
    bool ready_ = false;
    bool failed_ = false;
    std::array<std::uint32_t, 2> largest_{};
};

alignas(8) std::array<std::uint8_t, 1024> command_area;
alignas(8) std::array<std::uint8_t, 16384> response_area, auxiliary_area, control_area;
Heap command(command_area), response(response_area), auxiliary(auxiliary_area),
    control(control_area);

}  // namespace

void diag_heaps_init() {
    for (Heap* heap : {&command, &response, &auxiliary, &control}) heap->init();
}

void* diag_cmd_malloc(std::size_t size) { return command.malloc(size); }
void diag_cmd_free(void* block) { command.free(block); }
void* diag_rsp_malloc(std::size_t size) { return response.malloc(size); }
void diag_rsp_free(void* block) { response.free(block); }
void* diag_aux_malloc(std::size_t size) { return auxiliary.malloc(size); }
void diag_aux_free(void* block) { auxiliary.free(block); }
void* diag_ctrl_heap_malloc(std::size_t size) { return control.malloc(size); }
void diag_ctrl_heap_free(void* block) { control.free(block); }
