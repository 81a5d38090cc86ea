// Everything that starts, in the order in which it starts.
//
// A row without a function is only a name: here it has nothing to do, and is skipped. Tasks marked
// "by its owner" are started by an init function, through `rcinit_start_task`, or by the
// component's own code.
#include "image/startup_table.h"

#include "core/buses/dsr/dsr.h"
#include "core/buses/rdm/rdm.h"
#include "core/buses/smd_sio/smd_sio.h"
#include "core/debugtools/dog/dog.h"
#include "core/debugtools/err_init/err_init.h"
#include "core/debugtools/sys_m/sys_m.h"
#include "core/debugtrace/agent/agent.h"
#include "core/debugtrace/control/control.h"
#include "core/debugtrace/dump/dump.h"
#include "core/debugtrace/tracer/tracer.h"
#include "core/kernel/module/module.h"
#include "core/kernel/rcinit/table.h"
#include "core/memory/dsm/dsm.h"
#include "core/mproc/bam/bam.h"
#include "core/mproc/bam_dmux/bam_dmux.h"
#include "core/mproc/ipc_router/router.h"
#include "core/mproc/pcx/csi.h"
#include "core/mproc/pcx/pcx.h"
#include "core/mproc/rspcom/rspcom.h"
#include "core/mproc/smem/smem.h"
#include "core/mproc/smem/smem_log.h"
#include "core/mproc/smem/smp2p.h"
#include "core/mproc/smem/smsm.h"
#include "core/power/dcvs/dcvs.h"
#include "core/power/icb/icbarb.h"
#include "core/power/npa/npa.h"
#include "core/power/rpm/rpm.h"
#include "core/power/sleep/sleep.h"
#include "core/power/thermal/thermal.h"
#include "core/securemsm/listeners/listeners.h"
#include "core/securemsm/log/log.h"
#include "core/securemsm/scm/scm.h"
#include "core/securemsm/trix/trix.h"
#include "core/services/diag/f3_trace/f3_trace.h"
#include "core/services/diag/task/diag.h"
#include "core/services/diag/version/version.h"
#include "core/services/time/ipc/ipc.h"
#include "core/services/time/time.h"
#include "core/services/timer/timer.h"
#include "core/services/timetick/busywait.h"
#include "core/storage/efs/fs_task.h"
#include "core/storage/fs_diag/fs_diag.h"
#include "core/systemdrivers/clock/clock.h"
#include "core/systemdrivers/dal/dal.h"
#include "core/systemdrivers/gpioint/gpioint.h"
#include "core/systemdrivers/gpioint/mpmint.h"
#include "core/systemdrivers/pm/rtc.h"
#include "core/systemdrivers/tlmm/tlmm.h"
#include "core/systemdrivers/vcs/vcs.h"
#include "core/wiredconnectivity/hsusb/os/task.h"
#include "core/wiredconnectivity/hsusb/start/start.h"
#include "dataservices/iot_app/coap/coap.h"
#include "dataservices/iot_app/debug/debug.h"
#include "dataservices/iot_app/device_info/device_info.h"
#include "dataservices/iot_app/dss/requests.h"
#include "dataservices/iot_app/iot_app.h"
#include "dataservices/iot_app/lwm2m/client/client.h"
#include "dataservices/iot_app/lwm2m/client/receive.h"
#include "dataservices/iot_app/psm/client/client.h"
#include "dataservices/iot_app/psm/daemon/daemon.h"
#include "dataservices/iot_app/psm/test_app/test_app.h"
#include "dataservices/location/dxi/dxi.h"
#include "dataservices/mobileap/manager/manager.h"
#include "dataservices/netmgr/atfwd/atfwd.h"
#include "dataservices/netmgr/calls/netmgr.h"
#include "dataservices/netservice/mqtt/mqtt.h"
#include "dataservices/netservice/start/start.h"
#include "dataservices/tethering/hbx_bridge/hbx_bridge.h"
#include "dataservices/tethering/hbx_rmnet/hbx_rmnet.h"
#include "image/serial_drivers.h"
#include "m2m/app/app.h"

namespace {

void mqtt_row_task() { mqtt_task(rcinit_task_ready); }

void data_calls_task() { netmgr_dss(dxi_DSS_Handler, rcinit_task_ready); }

// One line a row.
// clang-format off
constexpr rcinit_info kGroup0[] = {
    rcinit_function<"dalsys", dalsys>(),
    rcinit_function<"smem", smem_init>(),
    rcinit_function<"dsr", dsr_init>(),
    rcinit_function<"glink">(),
    rcinit_function<"xport_smem">(),
    rcinit_function<"kron_timer_task">(),
    rcinit_function<"scm", scm_init>(),
    rcinit_function<"dloadwritemagic">(),
    rcinit_function<"xport_rpm", rpm_transport_init>(),
    rcinit_function<"dxi_pwm">(),
    rcinit_function<"time", time_init>(),
    rcinit_function<"timer_init", timer_init>(),
    rcinit_task<"rcinit_worker">(70, 6144),  // by its owner
    rcinit_function<"timer_slave1", timer_slave1>(),
    rcinit_function<"timer_task", timer_task>(),
    rcinit_task<"rcinit">(71, 6144),  // by its owner
    rcinit_function<"busywait", busywait_init>(),
    rcinit_function<"npa", npa_init>(),
    rcinit_task<"location_hal_test">(121, 2048),  // by its owner
    rcinit_function<"rpm", rpm_init>(),
    rcinit_function<"smem_log", smem_log_init>(),
    rcinit_task<"glink_sio_task">(47, 8192),  // by its owner
    rcinit_function<"pm", pm_init>(),
    rcinit_function<"vcs", vcs_init>(),
    rcinit_function<"vcs_cpr", vcs_cpr_init>(),
    rcinit_task<"smdtask">(47, 8192),  // by its owner
    rcinit_function<"rcinit_startup">(),
    rcinit_task<"dsr_isr_0">(4, 2048),  // by its owner
    rcinit_function<"icbarb", icbarb_init>(),
    rcinit_task<"dsr_isr_1">(4, 2048),  // by its owner
    rcinit_function<"core_cpu", core_cpu_init>(),
    rcinit_task<"sys_m_pcx">(20, 4096),
    rcinit_function<"gpioint", gpioint_init>(),
    rcinit_function<"sio", serial_drivers_init>(),
    rcinit_function<"ipc_router", ipc_router_init>(),
    rcinit_function<"smsm", smsm_init>(),
    rcinit_function<"smd", smd_init>(),
    rcinit_task<"fs", fs_task>(145, 8192),
    rcinit_function<"pcx_fw", pcx_fw_init>(),
    rcinit_function<"dsm", dsm_init>(),
    rcinit_function<"dxi_gpioint", dxi_gpioint>(),
    rcinit_function<"clk_regime", clk_regime_init>(),
    rcinit_function<"mpmint", mpmint_init>(),
    rcinit_function<"sleep_init", sleep_init>(),
    rcinit_function<"dxi_tlmm", dxi_tlmm>(),
    rcinit_function<"bam_drv", bam_drv_init>(),
    rcinit_function<"bam_dmux", bam_dmux_init>(),
    rcinit_function<"image_vers">(),
    rcinit_function<"tms_utils_msg_init">(),
    rcinit_function<"rspcom", rspcom_init>(),
    rcinit_function<"rspcom_xport_sio", rspcom_xport_sio_init>(),
    rcinit_task<"sys_m", sys_m_task>(20, 4096),
    rcinit_task<"dsr_workloop_0">(147, 2048),  // by its owner
    rcinit_function<"dbgss", tracer_init>(),
    rcinit_task<"dsr_workloop_1">(147, 2048),  // by its owner
    rcinit_function<"tracer_simple", tracer_start>(),
    rcinit_function<"smp2p", smp2p_init>(),
    rcinit_task<"dsr_isr_2">(4, 2048),  // by its owner
    rcinit_task<"dsr_isr_3">(4, 2048),  // by its owner
    rcinit_task<"sys_m_smp2p">(20, 4096),
    rcinit_task<"tmr_slave1">(15, 4096),  // by its owner
    rcinit_task<"dog", dog_task>(10, 4096),
    rcinit_function<"dog_init", dog_init>(),
    rcinit_task<"timer">(11, 4096),  // by its owner
    rcinit_function<"init_location_hal_test", init_location_hal_test>(),
    rcinit_task<"time_ipc", time_ipc>(140, 4096),
    rcinit_function<"lldb_driver", lldb_driver>(),
    rcinit_function<"glink_sio">(),
    rcinit_function<"sys_m_gpio_init">(),
    rcinit_function<"version_diagpkt", version_diagpkt_init>(),
    rcinit_function<"spmiclkstatus">(),
};

constexpr rcinit_info kGroup1[] = {
    rcinit_function<"vcs_thermal", vcs_thermal_init>(),
    rcinit_function<"kron_txm_module_manager", kron_txm_module_manager>(),
    rcinit_function<"core_module_start", boot_module_load>(),
    rcinit_function<"err_init", err_init>(),
    rcinit_function<"dbgss_err", dbgss_dump_init>(),
    rcinit_function<"vaultcom_init", vaultcom_init>(),
    rcinit_task<"psmd", psmd_task_entry>(148, 8192),
    rcinit_task<"thermal", thermal_task>(110, 8192),
    rcinit_function<"diag_f3_trace_devcfg", f3_trace_devcfg_init>(),
    rcinit_function<"diag_f3_trace_nvcfg", f3_trace_nv_init>(),
    rcinit_function<"diag_f3_trace", f3_trace_init>(),
    rcinit_function<"product_buffer_init", product_dump_init>(),
    rcinit_function<"dbgss_control", dbgss_control_init>(),
    rcinit_function<"dbgss_pcx_ctrl_client", dbgss_pcx_ctrl_client>(),
    rcinit_function<"pcx_fw_service", pcx_fw_service>(),
    rcinit_task<"diag", diag_task>(226, 16384),
    rcinit_task<"psm_client_cb", psm_client_callback_entry>(148, 8192),
    rcinit_task<"hsu_al_task", hsu_al_task>(44, 4096),
    rcinit_task<"psm_event_task", psm_event_task_entry>(148, 8192),
    rcinit_function<"sys_m_init", sys_m_init>(),
};

constexpr rcinit_info kGroup2[] = {
    rcinit_function<"trix_log_driver", trix_log_driver_init>(),
    rcinit_function<"coap_init", coap_init>(),
    rcinit_function<"debugagentconfiginit", debugagentconfiginit>(),
    rcinit_function<"lwm2m_cmdq", lwm2m_pkt_task_init>(),
    rcinit_function<"pcx_time_client_init", pcx_time_client_init>(),
    rcinit_function<"hsusb", hsusb>(),
    rcinit_function<"trix_invoke", trix_invoke_init>(),
    rcinit_function<"eic_rpm_init">(),
    rcinit_function<"tms_edl_init">(),
    rcinit_function<"data_nichestackinit", data_nichestackinit>(),
    rcinit_function<"ulog_backend">(),
    rcinit_task<"coap", coap_task>(50, 8096),
    rcinit_function<"mobap", mobap_task_init>(),
    rcinit_task<"hbx_task", hbx_task_entry>(48, 8192),
    rcinit_function<"timer_post_init", npa_timer_init>(),
    rcinit_function<"time_init_conf", time_init_conf>(),
    rcinit_task<"atfwd_daemon", atfwd_daemon>(148, 8192),
    rcinit_function<"err_inject_crash_init">(),
    rcinit_task<"hs_usb_0">(40, 8192),  // by its owner
    rcinit_task<"mobap_task", mobap_task_entry>(60, 16384),
    rcinit_function<"hbx", hbx_task_init>(),
};

constexpr rcinit_info kGroup3[] = {
    rcinit_function<"mqtt_init", mqtt_init>(),
    rcinit_function<"efs_rcinit_group_3_func", efs_rcinit_group_3_func>(),
    rcinit_function<"hbx_bridge", hbx_bridge>(),
    rcinit_task<"hbx_bridge_task", hbx_bridge_task>(49, 8192),
    rcinit_task<"mqtt", mqtt_row_task>(50, 16384),
    rcinit_task<"netmgr_dss", data_calls_task>(149, 8192),
    rcinit_function<"dflog_app_start">(),
};

constexpr rcinit_info kGroup4[] = {
    rcinit_function<"lwm2m_client_start", lwm2m_client_start>(),
    rcinit_function<"register_dxi_version_handler_txm", register_dxi_version_handler_txm>(),
    rcinit_task<"lwm2m_cmdq_task", lwm2m_rx_task_entry>(51, 16384),
    rcinit_function<"register_dxi_device_info_txm2", register_dxi_device_info_txm2>(),
};

constexpr rcinit_info kGroup6[] = {
    rcinit_function<"dcvs", dcvs_init>(),
};

constexpr rcinit_info kGroup7[] = {
    rcinit_function<"rdm_persistence", rdm_persistence>(),
    rcinit_function<"rdm_opens", rdm_opens>(),
    rcinit_function<"oem_app_load", oem_app_load>(),
    rcinit_task<"m2m_app", m2m_app>(230, 32768),
    rcinit_task<"psm_data_test_task", psm_data_test_task_entry>(148, 8192),
    rcinit_task<"psm_test_app", psm_test_main>(148, 8192),
};

// clang-format on

constexpr auto kList0 = rcinit_list(kGroup0);
constexpr auto kList1 = rcinit_list(kGroup1);
constexpr auto kList2 = rcinit_list(kGroup2);
constexpr auto kList3 = rcinit_list(kGroup3);
constexpr auto kList4 = rcinit_list(kGroup4);
constexpr auto kList6 = rcinit_list(kGroup6);
constexpr auto kList7 = rcinit_list(kGroup7);

constexpr rcinit_policy kPolicies[] = {
    {"default",
     {kList0.data(), kList1.data(), kList2.data(), kList3.data(), kList4.data(), nullptr,
      kList6.data(), kList7.data()}},
};

constexpr auto kNames = rcinit_names(kGroup0, kGroup1, kGroup2, kGroup3, kGroup4, kGroup6, kGroup7);
static_assert(kNames.size() == 130);

}  // namespace

constinit const rcinit_table kStartupTable{kNames, kPolicies};
