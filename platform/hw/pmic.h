// The power-management chip: byte registers behind a bus of their own, reached by slave and
// address.
#pragma once

#include <cstdint>

// 0 on success, which is every access: bytes that belong to no peripheral are plain memory.
int pm_comm_read_byte(std::uint32_t slave, std::uint16_t address, std::uint8_t* value);
int pm_comm_read_byte_array(std::uint32_t slave, std::uint16_t address, std::uint32_t count,
                            std::uint8_t* values);
int pm_comm_write_byte(std::uint32_t slave, std::uint16_t address, std::uint8_t value);
// Writes the bits of `mask` only.
int pm_comm_write_byte_mask(std::uint32_t slave, std::uint16_t address, std::uint8_t mask,
                            std::uint8_t value);

namespace hw {

// A peripheral has the 256 bytes from its base on. Of two with the same base the later one counts.
class PmicPeripheral {
  public:
    virtual std::uint8_t read(std::uint8_t offset) = 0;
    virtual void write(std::uint8_t offset, std::uint8_t value) = 0;

  protected:
    ~PmicPeripheral() = default;
};
void pmic_attach(std::uint32_t slave, std::uint16_t base, PmicPeripheral& peripheral);

// The board's first chip.
inline constexpr std::uint32_t kPmicSlave = 0;

// Its model code: one byte, which nobody but a test writes.
inline constexpr std::uint16_t kPmicModel = 0x0105;

// Why the chip switched the processor on: one byte, read only.
inline constexpr std::uint16_t kPmicPowerOn = 0x0800;
inline constexpr std::uint8_t kPowerOnReason = 0x08;  // offset
enum PowerOnReason : std::uint8_t {
    kPonReset = 1 << 0,
    kPonAlarm = 1 << 2,
    kPonCable = 1 << 4,
    kPonSupply = 1 << 6,
    kPonKey = 1 << 7,
};
// Which of the lower seven may switch it on: a byte, all of them at first.
inline constexpr std::uint8_t kPowerOnTriggers = 0x80;  // offset
inline constexpr std::uint8_t kAllTriggers = 0x7F;

// The real-time clock: seconds since 1980-01-06, little-endian.
inline constexpr std::uint16_t kPmicRtc = 0x6000;
enum RtcRegister : std::uint8_t {
    kRtcControl = 0x00,  // bit 7: the clock runs
    kRtcWrite = 0x04,    // 4 bytes, accepted while the clock stands
    kRtcRead = 0x08,     // 4 bytes
    kRtcAdjust = 0x0C,
    kRtcAlarmControl = 0x10,  // bit 7: armed; bit 0, read only: expired
    kRtcAlarm = 0x14,         // 4 bytes
    kRtcAlarmClear = 0x18,    // any write forgets the expiry
};
inline constexpr std::uint8_t kRtcEnable = 0x80;
inline constexpr std::uint8_t kRtcAlarmExpired = 0x01;

}  // namespace hw
