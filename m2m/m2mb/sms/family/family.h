// Short messages for customer modules.
#pragma once

void m2mb_sms_register();  // once, at start
