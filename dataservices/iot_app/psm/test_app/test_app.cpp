#include "dataservices/iot_app/psm/test_app/test_app.h"

#include <algorithm>
#include <initializer_list>

#include "core/debugtools/ulog/ulog.h"
#include "core/kernel/memory/memory.h"
#include "core/kernel/module/module.h"
#include "core/kernel/rcinit/rcinit.h"
#include "core/mproc/pcx/lasting.h"
#include "core/storage/efs/efs.h"
#include "dataservices/iot_app/psm/client/client.h"
#include "dataservices/iot_app/psm/support/log.h"
#include "dataservices/iot_app/psm/support/os.h"
#include "dataservices/iot_app/psm/support/support.h"
#include "platform/modem/idl/nas.h"

namespace {

constexpr std::uint64_t kMsPerSecond = 1000;

constexpr const char* kStatusTexts[] = {
    "NONE",
    "REJECT",
    "READY TO ENTER PSM MODE",
    "NOT READY TO ENTER PSM MODE",
    "ENTERED INTO PSM MODE",
    "COMMUNICATION WITH SERVER LOST",
    "MODEM LOADED",
    "MODEM NOT LOADED",
    "NW OOS",
    "NW LIMITED SERVICE",
    "HEALT CHECK",
    "PSM FEATURE ENABLED",
    "PSM FEATURE DISABLED",
};
constexpr const char* kReasonTexts[] = {
    "NONE",
    "PSM FEATURE NOT ENABLED",
    "MODEM NOT READY FOR PSM",
    "ENTERED PSM DURATION IS TOO SHORT",
    "INCORRECT PSM USAGE",
};
constexpr const char* kResultTexts[] = {
    "NONE",
    "FAIL",
    "GENERIC FAILURE",
    "APP NOT REGISTERED",
    "WRONG VALUES PASSED",
    "FAILED TO COMMUNICATE WITH SERVER",
    "INVALID ACTIVE TIME PASSED",
    "",
};

struct Settings {
    std::int32_t active_s = -1;
    std::int32_t sleep_s = 150;
    std::int32_t needs_modem = 1;
    std::int32_t delay_s = 0;  // before the first cycle goes on
};

struct {
    ULogHandle ulog = nullptr;
    Settings settings;
    std::int32_t client = -1;
    int cycles = 0;
    pcx::LastingClient& nas = *new pcx::LastingClient;
    kron_mutex_t service_mutex{};
    kron_signal_t service_signal{};
    bool has_service = false;  // has had, at some time
    modules::Instance module{};
} g;

template <typename... Arguments>
void psm_test_log(const char* format, Arguments... arguments) {
    ulog_print(g.ulog, format, arguments...);
}

// Null: none of them is there.
const char* first_of(std::initializer_list<const char*> paths) {
    const auto found = std::ranges::find_if(paths, [](const char* path) {
        const int file = efs_open(path, kEfsRead);
        return file >= 0 && efs_close(file) == 0;
    });
    return found != paths.end() ? *found : nullptr;
}

// ---- A module as the client

void start_module(const char* path) {
    constexpr std::uint32_t kPage = 4096;
    psm_test_log("Starting DAM PSMTEST");
    psm_test_log("Dam bin path %s", path);
    if (const int error = modules::load(g.module, "PSM DAM TEST", path)) {
        return psm_test_log("Exiting since module load return: %d", error);
    }
    psm_test_log("return value for DAM load: %d", 0);
    if (const int error = kron_module_space_setup(g.module)) {
        return psm_test_log("Exiting. Unable to setup MMU: %d", error);
    }
    const std::uint32_t memory = g.module.memory;
    const std::uint32_t size = (g.module.memory_size + kPage - 1) / kPage * kPage;
    const auto map_into = [=](std::uint32_t space) {
        return kron_mapping_create_in_space(memory, memory, size, kCacheNormal, kPermitAll, space);
    };
    if (const int error = map_into(g.module.space)) {
        return psm_test_log("Exiting. Unable to map vrtl memory: %d", error);
    }
    if (const int error = map_into(kFirmwareSpace)) {
        return psm_test_log("Exiting. Unable to create memory map for DAM: %d", error);
    }
    psm_test_log("Executing start module");
    const int error = modules::start(g.module);
    psm_test_log(
        error != 0 ? "Exiting since module start return: %d" : "Return value for start: %d", error);
}

// ---- The network

template <typename SystemInfo>
void look_for_service(const SystemInfo& in) {
    const auto serves = [](bool is_present, std::uint32_t status) {
        return is_present && status == kNasFullService;
    };
    const char* found = serves(in.lte_status_present, in.lte_status)       ? "LTE IN-SERVICE"
                        : serves(in.utran_status_present, in.utran_status) ? "WCDMA IN-SERVICE"
                        : serves(in.gsm_status_present, in.gsm_status)     ? "GSM IN-SERVICE"
                                                                           : nullptr;
    const Lock lock(g.service_mutex);
    PSM_LOG("%s", found != nullptr ? found : "NO-SERVICE");
    g.has_service |= found != nullptr;
    if (!g.has_service) return;
    psm_os_cond_signal(&g.service_signal);
    psm_test_log("Network Full Service: %d", 1);
}

void psm_test_nas_unsol_ind_cb(pcx_client_handle client, std::uint32_t message, void* buffer,
                               std::uint32_t length, void*) {
    nas_system_info_ind in{};
    if (message == kNasSystemInfo && pcx::decode(client, message, buffer, length, &in) == kPcxOk) {
        look_for_service(in);
    }
}

void ask_state(void*) {
    g.nas.insist<nas_system_info_resp>(kNasGetSystemInfo, [](void*, const auto& answer) {
        if (answer.result == 0) look_for_service(answer);
        return true;
    });
}

void renew(void*) {
    nas_indication_register_req request{};
    request.serving_system_present = request.system_info_present = request.system_info = 1;
    g.nas.watch(kNasRegisterIndications, request, ask_state);
}

void psm_test_init() {
    const std::int32_t error =
        g.nas.open(kNasService, {.opened = renew, .indication = psm_test_nas_unsol_ind_cb});
    if (error != kPcxOk) PSM_LOG("No client of PCX NAS - %d", error);
}

void psm_test_check_wait_for_service() {
    PSM_LOG("Wait for service: Entry");
    for (const Lock lock(g.service_mutex); !g.has_service;) {
        psm_os_cond_wait(&g.service_signal, &g.service_mutex);
    }
    PSM_LOG("Wait for service: Exit");
}

// ---- The cycle

void psm_test_load_settings(const char* path) {
    const psm::Settings file(path);
    Settings& own = g.settings;
    own = {file.number("ACTIVE_TIMER", own.active_s), file.number("TIME_IN_PSM", own.sleep_s),
           file.number("MODEM_REQUIRED", own.needs_modem), file.number("GPS_DEBUG", own.delay_s)};
    PSM_LOG("Active Timer from Config file is %d", own.active_s);
    PSM_LOG("GPS Debug Sleep from Config file is %d", own.delay_s);
}

void psm_test_app_call_back_func(psm_daemon_status* message) {
    if (message->status == kPsmHealthCheck) return void(psm_client_health_check_ack(g.client));
    if (message->status == kPsmNone) return;
    PSM_LOG("PSM STATUS:    %s", kStatusTexts[message->status]);
    PSM_LOG("REJECT REASON: %s\n", kReasonTexts[message->reason]);
    if (message->status == kPsmEntered) PSM_LOG("Received PSM complete");
}

void psm_test_register_application() {
    while (psm_client_register(&g.client, psm_test_app_call_back_func) != kPsmOk)
        psm_os_sleep_ms(10);
    PSM_LOG("Result: %s", "SUCCESS");
    PSM_LOG("Application Id: %d", g.client);
    if (g.settings.delay_s > 0) {
        PSM_LOG("GPS Debug Sleep bootup delay before start of PSM Application");
        PSM_LOG("===GPS Debug Sleep start===");
        psm_os_sleep_ms(g.settings.delay_s * kMsPerSecond);
        PSM_LOG("===GPS Debug Sleep end===");
    }
    PSM_LOG("Register application: %d", kPsmOk);
    psm_test_log("Auto test app registered");
}

void psm_test_enter_psm_auto() {
    psm_test_log("Enter PSM process executing. Test app work is done.");
    const psm_vote_times vote{std::max(g.settings.active_s, 0), g.settings.needs_modem != 0,
                              psm_in(g.settings.sleep_s)};
    PSM_LOG("PSM Voting for this cycle: %d", 1);
    psm_test_log("PSM Voting for this cycle: %d", 1);
    PSM_LOG("Enter into Power save Mode");
    const psm_result result = psm_client_enter_power_save(g.client, &vote);
    PSM_LOG("Result: %s", result == kPsmOk ? "SUCCESS" : "FAIL");
    if (result != kPsmOk) PSM_LOG("Reason: %s", kResultTexts[result]);
}

void psm_test_auto(const char* settings) {
    PSM_LOG("\n\n========= Automated Test Application =========");
    psm_test_log("Auto test app entered");
    psm_test_log("Cycle Number: %d ", g.cycles + 1);
    if (g.cycles == 0) {
        psm_test_load_settings(settings);
        psm_test_register_application();
    }
    PSM_LOG("Check and Perform PSM_Test Initialization");
    if (!g.nas.is_open()) psm_test_init();
    PSM_LOG("Wait for Device to acquire LTE service");
    psm_test_check_wait_for_service();
    PSM_LOG("Not a Data event cycle. No Data call");
    psm_test_enter_psm_auto();
    PSM_LOG("Exiting as PSM is complete");
}

}  // namespace

void psm_test_main() {
    constexpr std::uint32_t kLogBytes = 16384;
    rcinit_task_ready();
    ULogFront_CreateLog(&g.ulog, "PSM_TEST", kLogBytes, 0, 0);
    const char* settings = first_of({"/ril/psm/enable_legacy_test", "/ril/psm/enable_auto_test"});
    if (settings == nullptr)
        return psm_test_log("PSM Test application is not enabled in EFS. Exiting");
    if (const char* module =
            first_of({"/ril/psm/dam_psmtest.bin", "/ril/psm/dam_psmtest_llvm.bin"})) {
        psm_test_log("Auto damtest app enabled");
        return start_module(module);
    }

    psm_test_log("Auto test app enabled");
    psm_os_mutex_init(&g.service_mutex);
    psm_os_cond_init(&g.service_signal);
    for (;; ++g.cycles) {
        psm_test_auto(settings);
        const std::int32_t pause_s =
            g.settings.sleep_s > 0 ? g.settings.sleep_s : Settings{}.sleep_s;
        psm_os_sleep_ms(pause_s * kMsPerSecond);
        psm_cancel_power_save(g.client);
    }
}

void psm_data_test_task_entry() { rcinit_task_ready(); }
