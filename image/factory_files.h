// What a factory would put into a new flash folder.
#pragma once

// Before the kernel starts. Writes what the folder lacks, and nothing that is there. What cannot be
// written is a line in the log.
void factory_files_provision();
