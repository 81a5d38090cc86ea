// What a life of the client needs, and its release.
#include <array>

#include "core/storage/efs/efs.h"
#include "dataservices/iot_app/device_info/device_info.h"
#include "dataservices/iot_app/lwm2m/client/applications.h"
#include "dataservices/iot_app/lwm2m/client/positions.h"
#include "dataservices/iot_app/lwm2m/client/power.h"
#include "dataservices/iot_app/lwm2m/client/run.h"
#include "dataservices/iot_app/lwm2m/client/sms.h"
#include "dataservices/iot_app/lwm2m/connections/connections.h"
#include "dataservices/iot_app/lwm2m/engine/ext_objects.h"
#include "dataservices/iot_app/lwm2m/engine/psm.h"
#include "dataservices/iot_app/lwm2m/engine/servers.h"
#include "dataservices/iot_app/lwm2m/engine/step.h"
#include "dataservices/iot_app/lwm2m/objects/connectivity.h"
#include "dataservices/iot_app/lwm2m/objects/objects.h"
#include "dataservices/iot_app/pcx/clients.h"

// Builds what the client needs from its start to its end, and takes it down again. `lwm2m_log_cfg`
// reads the configuration, opens the modem's clients, makes the objects, and hands them to a new
// context, which `fill` completes. The accounts come from the files of an earlier start or else
// from the factory's, and a marker file tells whether they were finished. A failure yields null
// and leaves what has been made to `release`, which therefore copes with a half-built state. The
// objects lie in one array shared by these steps.
IOTAPP_LOG_SOURCE("lwm2mclient");

using namespace lwm2m_client;

namespace {

// The first four are what a bootstrap fills, in this order.
constexpr struct Making {
    // Also leads to the object's file, through `file_of`.
    ObjectId id;
    const char* name;
    lwm2m_object* (*create)();
    int (*load)(lwm2m_object* object) = nullptr;  // when its file exists
} kObjects[] = {
    {kSecurityObject, "security", create_security_object, load_security_persistent_info},
    {kServerObject, "server", create_server_object, load_server_persistent_info},
    {kAccessControlObject, "access control", create_acl_object, load_acl_persistent_info},
    {kApnProfileObject, "APN profile", create_apn_conn_object, load_apn_conn_persistent_info},
    {kDeviceObject, "device", create_device_object},
    {kConnectivityMonitoringObject, "connectivity monitoring", get_object_conn_m},
    {kLocationObject, "location", get_object_location},
    {kConnectivityStatisticsObject, "connectivity statistics", get_object_conn_s},
    {kCellularObject, "cellular connectivity", get_object_cell_nw_conn,
     load_cell_nw_conn_persistent_info},
    {kFirmwareObject, "firmware", create_firmware_object},
    {kSoftwareObject, "software management", get_object_softwaremgnt,
     load_software_mgnt_persistent_info},
    {kCapabilityObject, "device capability", get_object_devicecap, load_devicecap_persistent_info},
};
// Compares the numbers only: an object added to one table has to be added to the other, too.
static_assert(std::size(kObjects) == std::size(kObjectKinds));
// The functions below rely on the places: 0 security, 1 server, 2 access control, 3 APN profile.
constexpr std::size_t kBootstrapObjects = 4;

// Owns the objects. The context is given this array but doesn't free them; `release` does, and
// sets the entries to null.
std::array<lwm2m_object*, std::size(kObjects)> objects;

// On failure the objects made before stay in the array until `release`.
bool create(std::size_t index) {
    objects[index] = kObjects[index].create();
    if (objects[index] == nullptr)
        LWM2M_LOG(ERROR, "Failed to create %s object\r\n", kObjects[index].name);
    return objects[index] != nullptr;
}

// The result of the loader is dropped. For the security object, `forget_unfinished_accounts`
// notices a file that has yielded no instance.
void load(std::size_t index) {
    const Making& making = kObjects[index];
    if (making.load != nullptr && file_exists(file_of(making.id))) making.load(objects[index]);
}

bool take_from_factory() {
    if (cfg_info.startup_mode == kStartByApplication) {
        LWM2M_LOG(HIGH, "startup-mode=byApp, don't load bootstrap info from ini\n");
        // The application brings its own accounts. A marker left behind would make the next start
        // throw them away.
        efs_unlink(kUnfinishedFile);
    } else if (!begin_accounts() ||
               bootstrap_info_read(objects[0], objects[1], objects[2], objects[3]) == 0) {
        // The marker is written before anything is read. If that fails, the factory's accounts are
        // not touched, since a power cut could then leave half of them unnoticed.
        return false;
    }
    LWM2M_LOG(HIGH, "after get bootstrap info calling api to make flag is true \n ");
    update_security_isbootstrap_flag(objects[0]);
    return true;
}

// What a power cut has left of a first start, of a reset, or of an application's accounts; and
// those whose keys are lost, which no server would ever hear of.
void forget_unfinished_accounts() {
    lwm2m_object* const security = objects[0];
    // The file is there but nothing came out of it, as with a format this firmware cannot read.
    const bool has_none = file_exists(file_of(kSecurityObject)) && security->instances == nullptr;
    // One of the three reasons is enough: no instance from an existing file, the marker, or lost
    // keys.
    if (!has_none && !file_exists(kUnfinishedFile) && !lwm2m_has_lost_credentials(security)) return;
    LWM2M_LOG(ERROR, "The accounts are not whole, starting with those of the factory\n");
    // The next owner's bootstrap server need not wait because the former's has refused the module.
    if (has_none) efs_unlink(kBootstrapWaitFile);
    // Goes before the cleaning, since it is given the security object to work from.
    lwm2m_delete_server_credentials(security);
    clean_security_object(security);
    lwm2m_remove_persistence_files();
    lwm2m_delete_object_secrets();
}

// The first four are created before any is loaded, because the factory's accounts fill them
// together. The security object is loaded alone at first: it decides whether the files of the
// other three count. The rest don't depend on accounts and are created and loaded one by one.
bool lwm2m_load_persisted_objects() {
    for (std::size_t index = 0; index < kBootstrapObjects; ++index) {
        if (!create(index)) return false;
    }
    load(0);
    forget_unfinished_accounts();
    // Asked afterwards: a file of another format has just been removed, with all the others.
    if (file_exists(file_of(kSecurityObject))) {
        for (std::size_t index = 1; index < kBootstrapObjects; ++index) load(index);
        LWM2M_LOG(HIGH, "successfully loaded Server/Security/ACL/APN persistent values\n");
    } else if (!take_from_factory()) {
        return false;
    }
    for (std::size_t index = kBootstrapObjects; index < objects.size(); ++index) {
        if (!create(index)) return false;
        load(index);
    }
    LWM2M_LOG(HIGH, "Objects Initialisation Successful\n");
    return true;
}

void open_modem_clients() {
    // Lets go of the engine's lock until the function ends, so nothing here may touch what that
    // lock guards.
    const EngineUnlock unlocked;
    for (const auto open : {iotapp_pcx_dms_init, iotapp_pcx_nas_init, iotapp_pcx_dsd_init,
                            iotapp_pcx_wms_init, iotapp_pcx_wds_init, iotapp_pcx_uim_init}) {
        open();
    }
    // At once: a host may read, and delete, what comes while the client starts.
    if (wms_set_mt_report() != 0) LWM2M_LOG(ERROR, " PCX_WMS SET Event Report req failed ...!!");
    device_info_clients_init();  // it passes their indications on
    listen_to_device(kInfoThirdDataService);
}

// A false result doesn't stop `lwm2m_log_cfg` at once: it still opens the modem's clients before
// it gives up.
bool read_configuration() {
    if (lwm2m_read_cfg() != 0)
        return LWM2M_LOG(ERROR, "Failed to fetch configuration from lwm2m_cfg config\n"), false;
    LWM2M_LOG(HIGH, "reg_update_limit %d, factory_reset_limit %d\n",
              cfg_info.max_no_of_reg_update_per_hour_by_sms,
              cfg_info.max_no_of_factory_reset_per_hour_by_sms);
    log_config();
    return true;
}

// Older firmware has kept the registrations, but not all who observe applications' objects in them.
// Servers tell that again only behind a new registration.
void forget_registrations_without_watchers() {
    efs_stat_buf watchers;
    // A file of any size but the cut one is complete, and the registrations may stay.
    if (efs_stat(kApplicationWatchersFile, &watchers) == 0 && watchers.size != kCutWatchersSize)
        return;
    if (file_exists(kRegisteredObjectsFile)) efs_unlink(kStatusFile);
    // The empty file notes that this has been done. Its size differs from the cut one, so the next
    // start keeps its registrations.
    if (!replace_file(kApplicationWatchersFile, {}))
        LWM2M_LOG(ERROR, "The next start may register anew, too\n");
}

void restore_status(lwm2m_context* context) {
    forget_registrations_without_watchers();
    // Applications' objects are loaded only along with a registration that has been restored.
    // Otherwise their file goes, too, as the servers will be told anew.
    if (lwm2m_carrier_read_regstatus(context) == 0) return void(loadRegisterdExtObj(context));
    LWM2M_LOG(ERROR, "Failed to initialize registration status from cfg\n");
    efs_unlink(kRegisteredObjectsFile);
}

void restore_apn_names(lwm2m_context* context) {
    // In carrier mode the stored names win, and the configured list is only the fallback. Failing
    // at both is logged and doesn't stop the start.
    if (is_carrier_mode() && load_conn_mon_persistent_info(context) == 0)
        return LWM2M_LOG(HIGH, "APN values are restored from persistence file\n");
    if (conn_m_load_apn_list(context) != 0)
        LWM2M_LOG(ERROR, "FAILED TO UPDATE THE APN CFG TO CONNECTION MONITORING OBJ \n");
}

void restore_observations(lwm2m_context* context) {
    // Not fatal: the client goes on without the old observations.
    if (observe_restore_persistent(context) != 0)
        return LWM2M_LOG(ERROR, "Failed to restore observations");
    LWM2M_LOG(HIGH, "Restored observations from persistence");
    raise(LOCATION_PMIN_UPDATED);
}

// The order matters. The objects must be in the context before the server lists are built from
// them, and the lists must exist before they are counted or a status is restored to them. SMS are
// listened to last, when nothing can fail any more. After a false result the caller closes the
// context.
bool fill(lwm2m_context* context) {
    if (cfg_info.enable_psm) lwm2m_psm_init(context);
    if (const int result = lwm2m_configure(context, nullptr, objects.size(), objects.data()))
        return LWM2M_LOG(ERROR, "lwm2m_configure() failed: 0x%X\n", result), false;
    lwm2m_location_thread_start();
    if (prv_refreshServerList(context) != 0)
        return LWM2M_LOG(ERROR, "prv_refreshServerList() failed\n"), false;
    if (lwm2m_idlist_count(context->bootstrap_servers) > 1)
        return LWM2M_LOG(ERROR, "Multi-bootstrap server configuration not supported\n"), false;
    if (cfg_info.per_regstatus_feat) {
        restore_status(context);
    } else if (lwm2m_client_data.has_slept || lwm2m_client_data.away_since != 0) {
        lwm2m_carrier_read_regstatus(context);  // the pauses grow over every sleep
    }
    if (lwm2m_read_carrier_apn_cfg(context) != 0)
        return LWM2M_LOG(ERROR, "Failed to initialize carrier apn from cfg\n"), false;
    restore_apn_names(context);
    if (cfg_info.per_regstatus_feat) restore_observations(context);
    conn_m_update_bearer(context);
    listen_to_sms(true);
    return true;
}

// `lwm2m_close` frees the context, so it comes last. The objects stay, for `release` to free.
void close(lwm2m_context* context) {
    StopExtObjCreateWindow();
    lwm2m_psm_deinit(context);
    free_apns(context);
    lwm2m_close(context);
}

}  // namespace

lwm2m_context* lwm2m_log_cfg() {
    // Nothing of an earlier life may remain, and this has to precede the reading of the next turn,
    // which it would wipe out.
    lwm2m_client_data = {};
    const bool is_configured = read_configuration();
    lwm2m_client_data.next_turn = read_next_turn();  // before any wait: it bounds the others' sleep
    // Others may be done in a second, and the module would be off before the client has begun, or
    // before the modem is there.
    const bool has_turn = is_configured && lwm2m_client_data.next_turn == 0 &&
                          cfg_info.startup_mode != kStartByApplication;
    if (has_turn) join_power_saving();
    open_modem_clients();
    // Only now, so that the clients are open in either case when `release` closes them.
    if (!is_configured) return nullptr;
    // Seconds become milliseconds in 64 bits: 30 gives 30000, and a large setting can't overflow.
    pause_ms(cfg_info.boot_up_sleep_time * 1000ull);
    LWM2M_LOG(HIGH, "LWM2M Thread was in sleep for %d seconds\n", cfg_info.boot_up_sleep_time);
    log_build_time();
    LWM2M_LOG(HIGH, "carrier config value = [%d]\n", is_carrier_mode());

    open_positions();
    // When the service has to wait for LTE, it isn't started here.
    if (cfg_info.enable_location && !cfg_info.enable_location_after_lte) start_location_service();
    make_folder();
    if (!lwm2m_load_persisted_objects())
        return LWM2M_LOG(ERROR, "Failed to initialize objects\r\n"), nullptr;
    lwm2m_context* const context = lwm2m_init(&lwm2m_client_data);
    if (context == nullptr) return LWM2M_LOG(ERROR, "lwm2m_init() failed\r\n"), nullptr;
    if (fill(context)) return context;
    // Closed here because null is returned: `release` then gets no context and cannot close this
    // one a second time.
    close(context);
    return nullptr;
}

namespace lwm2m_client {

// The context goes before the objects, since it still refers to them. The modem's clients go after
// both, and those of the device information before the DMS and NAS clients whose indications they
// pass on.
void release(lwm2m_context* context) {
    if (context != nullptr) close(context);
    free_retry_list();
    lwm2m_client_data.state = 0;
    // Takes each pointer out of the array before freeing it, so a second call finds only nulls.
    // Objects that were never created are null here, too.
    for (lwm2m_object*& object : objects) free_object(std::exchange(object, nullptr));
    listen_to_sms(false);

    device_info_clients_release();
    iotapp_pcx_dms_release();
    iotapp_pcx_nas_release();
    lwm2m_location_thread_stop();
    close_positions();
    iotapp_pcx_wds_release();
    iotapp_pcx_dsd_release();
    iotapp_pcx_wms_release();
    iotapp_pcx_uim_release();
}

// Only the file's existence counts, so it is empty. It stays until `end_accounts` succeeds, and a
// start that finds it discards the accounts.
bool begin_accounts() { return replace_file(kUnfinishedFile, {}); }

bool end_accounts(const lwm2m_context* context) {
    // The keys are stored before the marker goes. After a power cut between the two, the next
    // start still finds the marker and begins with the factory's accounts, rather than with
    // accounts that lack keys.
    if (!update_security_credential(context)) return false;
    efs_unlink(kUnfinishedFile);
    return true;
}

// The macros give the time at which this file was compiled, which a partial build doesn't renew.
void log_build_time() { LWM2M_LOG(HIGH, "LWM2M client built %s %s\n", __DATE__, __TIME__); }

}  // namespace lwm2m_client
