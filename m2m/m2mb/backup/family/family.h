// The switch for customer modules.
#pragma once

void m2mb_backup_register();  // once, at start
