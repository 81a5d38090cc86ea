# The network's users try again after half a minute and more, and each of these starts all of them.
set_tests_properties(
    "image:Together.TheNetworkGoesAndReturns"
    "image:Together.TheModemsServicesGoAndReturn"
    "image:Together.TheCableIsPulledAndTheCustomersModulesRestart"
    "image:Together.AnUpdateIsInstalledThoughTheModuleIsKilled"
    PROPERTIES TIMEOUT 900)
