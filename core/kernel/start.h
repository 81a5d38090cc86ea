// The kernel's application hook: what exists before the start-up groups run.
#pragma once

// Runs the kernel until it is stopped and returns its status. Creates the thread "Idle" (priority
// 255), which reaps ended threads, and "kernel_root" (priority 1), which calls `root` and ends.
int kron_start(void (*root)());

// What the idle thread does whenever no other can run, in place of a plain wait for an interrupt.
// It returns after one.
void kron_idle_hook(void (*idle)());
