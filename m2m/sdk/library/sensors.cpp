// The ADC and the temperature sensors.
#include "core/systemdrivers/adc/dxi_adc.h"
#include "core/systemdrivers/adc/requests.h"
#include "core/systemdrivers/tsens/dxi_tsens.h"
#include "core/systemdrivers/tsens/requests.h"
#include "m2m/sdk/library/module.h"

using module::request;

int dxi_ADC_Open(std::uint32_t* handle) { return request(kDxiAdcOpen, handle); }
int dxi_ADC_Close(std::uint32_t handle) { return request(kDxiAdcClose, handle); }
int dxi_ADC_Get_Input_Properties(std::uint32_t handle, const char* name, std::uint32_t length,
                                 AdcInputProperties* properties) {
    return request(kDxiAdcInputProperties, handle, name, length, properties);
}
int dxi_ADC_Read_Channel(std::uint32_t handle, const AdcInputProperties* properties,
                         AdcResult* result) {
    return request(kDxiAdcRead, handle, properties, result);
}

int dxi_TSENS_Open(std::uint32_t* handle) { return request(kDxiTsensOpen, handle); }
int dxi_TSENS_Close(std::uint32_t handle) { return request(kDxiTsensClose, handle); }
int dxi_TSENS_Is_Enabled(std::uint32_t handle, std::uint32_t sensor) {
    return request(kDxiTsensIsEnabled, handle, sensor);
}
int dxi_TSENS_Has_Reading(std::uint32_t handle, std::uint32_t sensor) {
    return request(kDxiTsensHasReading, handle, sensor);
}
int dxi_TSENS_Get_Temp(std::uint32_t handle, std::uint32_t sensor, std::int32_t* degrees) {
    return request(kDxiTsensRead, handle, sensor, degrees);
}
int dxi_TSENS_Set_Threshold(std::uint32_t handle, std::uint32_t sensor, std::uint8_t kind,
                            std::int32_t degrees, dxi_TSENS_Callback callback, void* data) {
    return request(kDxiTsensSetThreshold, handle, sensor, kind, degrees, callback, data);
}
int dxi_TSENS_Enable_Thresholds(std::uint32_t handle, std::uint32_t sensor) {
    return request(kDxiTsensEnableThresholds, handle, sensor);
}
