// The secure world has no storage of its own: two threads do its file operations.
//
//   listener 10      files.cpp, directories.cpp: descriptors and directories, much as in POSIX
//   listener 0x7000  gp_files.cpp: a read, write, removal or renaming in one request
//
// An operation that fails says so in its response; the listener goes on.
#pragma once

int vaultcom_init();  // start-up row: the Vault driver, then its listeners

int vaultcom_listeners_start();  // both or none
void vaultcom_listeners_stop();
