// Files for customer modules.
#pragma once

void m2mb_fs_register();  // once, at start
