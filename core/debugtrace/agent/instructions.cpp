// The tree of keywords. An instruction acts only once all its words are read and good.
#include <cstdio>

#include "core/debugtrace/agent/agent.h"
#include "core/debugtrace/agent/parser.h"
#include "core/debugtrace/blocks/blocks.h"
#include "core/debugtrace/control/control.h"
#include "core/debugtrace/tracer/tracer.h"
#include "core/systemdrivers/chip/chip_info.h"
#include "platform/modem/idl/trace.h"

namespace debug_agent {
namespace {

constexpr std::string_view kEventTag = "appimage";  // names the numbering of the software events

// Logs one text or the other, with the same arguments.
template <typename... Arguments>
Code report(bool is_done, const char* done, const char* failed, Arguments... arguments) {
    // Both texts get the same arguments, so each must fit their types and order; a text may leave
    // the last ones out.
    note(is_done ? kResult : kError, is_done ? done : failed, arguments...);
    return is_done ? kDone : kFailed;
}

Code say(const char* text) {
    note(kResult, "%s", text);
    return kDone;
}

const char* state_text(bool on) { return on ? "enabled" : "disabled"; }
// Gives a value for a refused word too, so callers must ask ok() before they use it.
bool read_state(Instruction& in) { return in.choice({"disable", "enable"}) == 1; }

// Takes the next word as the subsystem and keeps it in the instruction for the handlers further
// down the tree. An unknown name leaves 0 there and a refusal in the instruction, and etm(), hwe()
// and swt() go on to match() all the same. Handlers such as etm_ss_switch() act without asking
// ok(), so they count on match() not calling them after a refusal.
bool read_subsystem(Instruction& in) {
    const auto subsystem = subsystem_named(in.word());
    if (!subsystem) in.refuse();
    in.subsystem = subsystem.value_or(0);
    if (in.ok()) note(kTrace, "Subsystem %s", subsystem_text(in.subsystem));
    return in.ok();
}

// ---- info

struct ChipName {
    // The text is zeroed before this body runs, so without the chip driver the name is empty but
    // terminated.
    ChipName() {
        DalDeviceHandle* chip;
        if (DalSys_DeviceAttach(kChipInfoId, &chip) != kDalOk) return;
        dal_call(chip, &ChipInfoInterface::name, text, sizeof text);
        DalSys_DeviceDetach(chip);
    }
    char text[17] = {};
};

bool read_event_type(Instruction& in) {
    in.expect("event");
    in.expect("type");
    return in.ok();
}

Code info_get(Instruction& in) {
    // The index into this list selects the answer below; only tag needs the further words event
    // type.
    const std::size_t what = in.choice({"version", "chipid", "sinks", "tag"});
    if (!in.ok() || (what == 3 && !read_event_type(in))) return in.code();
    if (what == 0) note(kResult, "DA: ver=%d.%d.%d", 1, 0, 0);
    // The temporary lasts until the end of the statement, so its text is valid while note() runs.
    if (what == 1) note(kResult, "DA: chipID=%s", ChipName().text);
    if (what == 2) note(kResult, "DA: sinks are TO DO, yet");
    if (what == 3) note(kResult, "DA: Get SS=%d swevent tag **To Do**", int{kApps});
    return kDone;
}

Code info_check_chipid(Instruction& in) {
    const char* wanted = in.word();
    if (!in.ok()) return in.code();
    return report(std::string_view(wanted) == ChipName().text, "DA: Chip ID is valid, %s",
                  "DA: Check chip ID failed, %s", wanted);
}

// Only this processor's tag is known here.
Code info_check_tag(Instruction& in) {
    // The tag is read only when the words before it were good. Otherwise the empty text is not
    // compared, as ok() fails first.
    const char* tag = read_subsystem(in) && read_event_type(in) ? in.word() : "";
    if (!in.ok()) return in.code();
    return report(in.subsystem == kApps && tag == kEventTag, "DA: SS%d swevt tag is valid %s",
                  "DA: Check SS%d swevt tag failed %s.", in.subsystem, tag);
}

Code info_check(Instruction& in) {
    return match(in, {{"chipid", info_check_chipid}, {"tag", info_check_tag}});
}
Code info(Instruction& in) { return match(in, {{"get", info_get}, {"check", info_check}}); }

// ---- The run itself

bool swt_reset(std::uint32_t subsystem) {
    // The switch goes first, then the entities, then the events. The first step that fails leaves
    // the later ones undone.
    return swt_set(subsystem, false) && entity_set(subsystem, kTracerAllEntities, false) &&
           swe_set(subsystem, kTracerAllEvents, 0);
}

Code reset(Instruction&) {
    note(kResult, "DA resetting");
    // Covers this processor only and, like swt_reset(), ends at the first failure: if etm_set()
    // fails, the hardware events, the source and the sink stay as they were. The sink goes back to
    // the internal buffer last, once the source is off.
    const bool is_done = swt_reset(kApps) && etm_set(kApps, false) &&
                         hwe_set(kApps, kTraceDisable) &&
                         dbgss_control_set_source(false) == kDbgssDone &&
                         dbgss_control_set_sink(kDbgssSinkInternal) == kDbgssDone;
    return is_done ? kDone : kFailed;
}

// A source that cannot be opened is the reader's error.
Code startup(Instruction& in) {
    // The words are in the order of debug_agent_source, which starts at 1: agent_cfg_def.txt has
    // index 1 and so becomes source 2, kDebugAgentDefaultFile.
    const std::size_t index =
        in.choice({"agent_cfg_buffer", "agent_cfg_def.txt", "agent_cfg1.txt"});
    if (in.ok()) include(static_cast<std::uint8_t>(kDebugAgentBuiltIn + index));
    return in.code();
}

Code wait(Instruction& in) {
    const std::uint32_t ms = in.number();
    if (!in.ok()) return in.code();
    note(kResult, "DA delaying");
    delay(ms);
    return kDone;
}

Code end(Instruction&) {
    end_source();
    return say("DA end instruction.");
}

// ---- sink

Code set_sink(std::uint8_t mode, const char* name) {
    return report(dbgss_control_set_sink(mode) == kDbgssDone, "DA: sink set to %s",
                  "DA: sink set to %s failed", name);
}

Code sink_set_usb(Instruction& in) {
    // The bare word is a whole instruction; anything behind it must be type buffered, which picks
    // the streaming mode.
    if (!in.has_more()) return set_sink(kDbgssSinkUsb, "USB");
    in.expect("type");
    in.expect("buffered");
    return in.ok() ? set_sink(kDbgssSinkUsbStreaming, "USB buffered") : in.code();
}

// Part of the language, but refused. report() would return kFailed; with kNotSupported the run
// ends in parser code 4 instead of 5.
Code sink_set_second_port(Instruction&) {
    note(kError, "DA: sink set to %s failed", "TPIU B");
    return kNotSupported;
}

Code sink_set(Instruction& in) {
    return match(in, {{"etb", [](Instruction&) { return set_sink(kDbgssSinkInternal, "ETB"); }},
                      {"ddr", [](Instruction&) { return set_sink(kDbgssSinkRam, "DDR"); }},
                      {"tpiuA", [](Instruction&) { return set_sink(kDbgssSinkFifo, "TPIU A"); }},
                      {"tpiuB", sink_set_second_port},
                      {"sd", [](Instruction&) { return set_sink(kDbgssSinkCardPins, "SD"); }},
                      {"usb", sink_set_usb}});
}

Code sink_get(Instruction&) {
    std::uint8_t mode;
    const bool is_done = dbgss_control_get_sink(&mode) == kDbgssDone;
    // Modes above kDbgssSinkUsb are logged as kDbgssNoSink, with the card pins as the one
    // exception; the test sees those as 6.
    if (mode > kDbgssSinkUsb && mode != kDbgssSinkCardPins) mode = kDbgssNoSink;
    return report(is_done, "DA: sink=%d *To do*", "DA: sink=%d failed *To do*", mode);
}

Code sink(Instruction& in) { return match(in, {{"set", sink_set}, {"get", sink_get}}); }

// ---- etm, stm

struct Hex {
    // The longest text, 0xFFFFFFFF, has 10 characters, which with the final zero fill the 11
    // bytes.
    explicit Hex(std::uint32_t value) { std::snprintf(text, sizeof text, "0x%X", value); }
    char text[11];
};

// With the state as a template parameter, enable and disable are each a plain handler that fits
// the table in etm().
template <bool kOn>
Code etm_ss_switch(Instruction& in) {
    return report(etm_set(in.subsystem, kOn), "DA: SS%X ETM %s", "DA: SS%X ETM %s failed",
                  in.subsystem, state_text(kOn));
}

Code etm_ss_config(Instruction& in) {
    const std::uint32_t config = in.number();
    if (!in.ok()) return in.code();
    return report(etm_set_config(in.subsystem, config), "DA: SS%X ETM set config %s",
                  "DA: SS%X ETM set config failed: %s", in.subsystem, Hex(config).text);
}

Code etm_ss_get_state(Instruction& in) {
    const auto state = etm_get(in.subsystem);
    // The 0 only fills the place of a missing value; the failure text does not print it.
    return report(state.has_value(), "DA: SS%X ETM=%d", "DA: SS%X ETM get state failed.",
                  in.subsystem, state.value_or(0));
}

Code etm_ss_get_config(Instruction& in) {
    const auto config = etm_get_config(in.subsystem);
    // Here the failure text prints the value as well, so a failed read shows 0x0.
    return report(config.has_value(), "DA: SS%X ETM config is %s",
                  "DA: SS%X ETM get config failed; %s", in.subsystem, Hex(config.value_or(0)).text);
}

Code etm_ss_get(Instruction& in) {
    return match(in, {{"state", etm_ss_get_state}, {"config", etm_ss_get_config}});
}

Code etm(Instruction& in) {
    read_subsystem(in);
    return match(in, {{"enable", etm_ss_switch<true>},
                      {"disable", etm_ss_switch<false>},
                      {"config", etm_ss_config},
                      {"get", etm_ss_get}});
}

template <bool kOn>
Code stm_switch(Instruction&) {
    return report(dbgss_control_set_source(kOn) == kDbgssDone, "DA: stm set to %s",
                  "DA: stm set to %s failed", state_text(kOn));
}

Code stm_get(Instruction& in) {
    in.expect("state");
    if (!in.ok()) return in.code();
    std::uint8_t on;
    const bool is_done = dbgss_control_get_source_state(&on) == kDbgssDone;
    return report(is_done, "DA: STM=%d", "DA: STM get failed", on);
}

Code stm(Instruction& in) {
    return match(in,
                 {{"enable", stm_switch<true>}, {"disable", stm_switch<false>}, {"get", stm_get}});
}

// ---- hwe

Code hwe_do(Instruction& in, const char* what, std::uint32_t operation, std::uint32_t address = 0,
            std::uint32_t value = 0) {
    // Callers read their operands without checking them; a bad one is caught here, before
    // hwe_set() can act on it.
    if (!in.ok()) {
        note(kError, "DA: hwe %s param invalid", what);
        return in.code();
    }
    return report(hwe_set(in.subsystem, operation, address, value), "DA: hwe %s succeeded",
                  "DA: hwe %s failed", what);
}

Code hwe_ss_get(Instruction& in) {
    in.expect("state");
    if (!in.ok()) return in.code();
    const auto state = hwe_get(in.subsystem);
    if (state) note(kResult, "DA: hwe is %s", state_text(*state));
    return report(state.has_value(), "DA: hwe %s succeeded", "DA: hwe %s failed", "get state");
}

Code hwe_ss_set(Instruction& in) {
    // The mask is read alike for both words and handed over as the value, with address 0: trigger
    // 3 sets the trigger mask to 3.
    const bool is_trigger = in.choice({"detect", "trigger"}) == 1;
    const std::uint32_t mask = in.number();
    return is_trigger ? hwe_do(in, "set trigger mask", kTraceTriggerMask, 0, mask)
                      : hwe_do(in, "set detect mask", kTraceDetectMask, 0, mask);
}

Code hwe_ss_setreg(Instruction& in) {
    in.expect("addr");
    const std::uint32_t address = in.number();
    in.expect("value");
    const std::uint32_t value = in.number();
    return hwe_do(in, "set register", kTraceRegister, address, value);
}

Code hwe(Instruction& in) {
    read_subsystem(in);
    return match(in,
                 {{"enable", [](Instruction& i) { return hwe_do(i, "enable", kTraceEnable); }},
                  {"disable", [](Instruction& i) { return hwe_do(i, "disable", kTraceDisable); }},
                  {"get", hwe_ss_get},
                  {"set", hwe_ss_set},
                  {"setreg", hwe_ss_setreg}});
}

// ---- cti: "block NAME", then for all but a reset "type input|output trigger N", and to map or
// unmap "channel N"

Code cti(Instruction& in) {
    // The order is that of kTexts and of the words given to choice() below.
    enum { kReset, kMap, kUnmap, kGet };
    constexpr const char* kTexts[] = {"DA: CTI reset", "DA: CTI map is TBD", "DA: CTI unmap",
                                      "DA: CTI get"};
    // Reads a keyword and the number behind it. The limit of UINT8_MAX keeps the cast from losing
    // bits.
    const auto numbered = [&](const char* keyword) {
        in.expect(keyword);
        return static_cast<std::uint8_t>(in.number(UINT8_MAX));
    };
    const std::size_t what = in.choice({"reset", "map", "unmap", "get"});
    in.expect("block");
    const char* block = in.word();
    // A reset names only the block, so nothing more is read for it; the values below stay false
    // and 0 and are not used.
    if (what != kReset) in.expect("type");
    const bool output = what != kReset && in.choice({"input", "output"}) == 1;
    const std::uint8_t trigger = what != kReset ? numbered("trigger") : 0;
    // A query names a trigger but no channel, since the channels are its answer.
    const std::uint8_t channel = what == kMap || what == kUnmap ? numbered("channel") : 0;
    if (!in.ok()) return in.code();

    note(kResult, "%s", kTexts[what]);
    if (what == kReset) return dbgss_control_cti_reset(block) == kDbgssDone ? kDone : kFailed;
    if (what != kGet) {
        const auto result = dbgss_control_cti_map(block, what == kMap, output, trigger, channel);
        return result == kDbgssDone ? kDone : kFailed;
    }
    // The count starts at 0, so a query that fills in nothing ends in the failure below instead of
    // logging an unset entry.
    std::uint32_t channels[32], count = 0;
    dbgss_control_cti_query(block, output ? kCtiOutputs : kCtiInputs, channels, &count);
    if (trigger >= count) return kFailed;
    // One bit for each channel: with channel 3 mapped the mask is 1 << 3, or 0x8.
    note(kResult, "DA: CTI channels=0x%X", channels[trigger]);
    return kDone;
}

// ---- swt

std::uint8_t swt_parse_entity(Instruction& in) {
    // Same order as the words below. The id is looked up before ok() is asked, so this relies on
    // choice() giving an index within the list for a refused word too.
    constexpr std::uint8_t kIds[] = {kTracerEntityNone, kTracerEntityEvent, kTracerEntityUlog,
                                     kTracerEntityProfile, kTracerEntityDiag};
    const std::uint8_t id = kIds[in.choice({"none", "event", "ulog", "prof", "diag"})];
    if (in.ok()) note(kInformation, "EntityID=%X", id);
    return id;
}

Code report_swt(bool is_done, const Instruction& in, const char* what) {
    return report(is_done, "DA: SS%X SWT %s", "DA: SS%X SWT %s failed", in.subsystem, what);
}

template <bool kOn>
Code swt_ss_set_state(Instruction& in) {
    return report_swt(swt_set(in.subsystem, kOn), in, state_text(kOn));
}
Code swt_ss_reset(Instruction& in) { return report_swt(swt_reset(in.subsystem), in, "reset"); }

Code swt_ss_get_state(Instruction& in) {
    const auto state = swt_get(in.subsystem);
    if (!state) return report_swt(false, in, "get");
    note(kResult, "DA: SS%X SWT=%d TO DO", in.subsystem, int(*state));
    return kDone;
}

Code swt_ss_get_entity(Instruction& in) {
    const std::uint8_t entity = swt_parse_entity(in);
    if (!in.ok()) return in.code();
    const auto state = entity_get(in.subsystem, entity);
    return report(state.has_value(), "DA: SS%X SW entity0x%X=%d",
                  "DA: SS%X get SW entity state failed", in.subsystem, entity, state.value_or(0));
}

Code swt_ss_set_entity(Instruction& in) {
    const std::uint8_t entity = swt_parse_entity(in);
    // Both words are read before the one check, so a bad state word leaves the entity unchanged.
    const bool on = read_state(in);
    if (!in.ok()) return in.code();
    return report(entity_set(in.subsystem, entity, on), "DA: SS%X SW entity %d %s",
                  "DA: SS%X SW entity%d %s failed", in.subsystem, entity, state_text(on));
}

Code swt_ss_set_event_id(Instruction& in) {
    const std::uint32_t event = in.number();
    // For an event number, the value given to swe_set() is the state, 1 or 0.
    const bool on = read_state(in);
    if (!in.ok()) return in.code();
    return report(swe_set(in.subsystem, event, on), "DA: SS%X SW event 0x%X %s",
                  "DA: SS%X SW event 0x%X %s failed", in.subsystem, event, state_text(on));
}

// The routing of the power processor's events is three settings beyond its event numbers.
template <std::uint32_t kSetting>
Code swt_rpm_set_event(Instruction& in) {
    // The settings have the numbers 0x10000 for destination, 0x10001 for group and 0x10002 for
    // mask, and swe_set() gets the script's number as their value.
    constexpr std::uint32_t kFirstRouting = 0x10000;
    // Refused before the number is read, so the message names the keyword: swt modem set mask 1
    // gives "Param is invalid: mask".
    if (in.subsystem != kRpm) return in.refuse();
    const std::uint32_t value = in.number();
    if (!in.ok()) return in.code();
    return report(swe_set(kRpm, kFirstRouting + kSetting, value), "DA: RPM event configured",
                  "DA: RPM event configuration failed", 0);
}

Code swt_ss_get(Instruction& in) {
    return match(in, {{"state", swt_ss_get_state}, {"id", swt_ss_get_entity}});
}

Code swt_ss_set(Instruction& in) {
    // The last three words are in the table for every subsystem; their handler refuses all but
    // kRpm.
    return match(in, {{"id", swt_ss_set_entity},
                      {"event", swt_ss_set_event_id},
                      {"destination", swt_rpm_set_event<0>},
                      {"group", swt_rpm_set_event<1>},
                      {"mask", swt_rpm_set_event<2>}});
}

Code swt(Instruction& in) {
    read_subsystem(in);
    return match(in, {{"enable", swt_ss_set_state<true>},
                      {"disable", swt_ss_set_state<false>},
                      {"reset", swt_ss_reset},
                      {"get", swt_ss_get},
                      {"set", swt_ss_set}});
}

// ---- odl: logging on the device is only noted

Code odl(Instruction& in) {
    constexpr const char* kTexts[] = {"DA: odl fname", "DA: odl start", "DA: odl stopr",
                                      "DA: odl bcount"};
    // Words behind the keyword are not read here, and nothing but the log changes.
    const std::size_t what = in.choice({"fname", "start", "stop", "bcount"});
    return in.ok() ? say(kTexts[what]) : in.code();
}

}  // namespace

// The way in for a line. Each level takes more words from the same Instruction and hands it on:
// swt apps get id diag goes to swt(), which takes apps, then through swt_ss_get() to
// swt_ss_get_entity(), where swt_parse_entity() takes diag. A new keyword needs a handler of this
// signature and a row in the table of its level.
Code execute(Instruction& in) {
    return match(in, {{"info", info},
                      {"reset", reset},
                      {"startup", startup},
                      {"delay", wait},
                      {"end", end},
                      {"sink", sink},
                      {"etm", etm},
                      {"stm", stm},
                      {"hwe", hwe},
                      {"cti", cti},
                      {"swt", swt},
                      {"odl", odl}});
}

}  // namespace debug_agent
