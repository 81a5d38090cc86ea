// The diagnostic service's own memory. Null when there is no room.
#pragma once

#include <cstddef>

void diag_heaps_init();  // once, before the first use by the task

void* diag_cmd_malloc(std::size_t size);  // 1 KB: queued requests, file replay
void diag_cmd_free(void* block);
void* diag_rsp_malloc(std::size_t size);  // 16 KB: responses
void diag_rsp_free(void* block);
void* diag_aux_malloc(std::size_t size);  // 16 KB: other transports
void diag_aux_free(void* block);
void* diag_ctrl_heap_malloc(std::size_t size);  // 16 KB: control messages that wait
void diag_ctrl_heap_free(void* block);
