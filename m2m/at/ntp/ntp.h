// #NTP asks a time server and may set the clock; #NTPCFG chooses the context for it.
#pragma once

int ntp_at_app_init();  // once, at start; 1 or 0
