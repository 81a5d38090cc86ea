// A client of power saving for trying it out. It does nothing unless "/ril/psm/enable_auto_test" or
// "/ril/psm/enable_legacy_test" exists. Then it starts the customer module
// "/ril/psm/dam_psmtest.bin" or, without one, votes again and again by the settings in that file.
#pragma once

// Start-up rows.
void psm_test_main();
void psm_data_test_task_entry();  // only reports its start
