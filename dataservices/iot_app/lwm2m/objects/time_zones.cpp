#include "dataservices/iot_app/lwm2m/objects/time_zones.h"

#include <span>

namespace lwm2m_client {
namespace {

struct Zone {
    std::string_view offset;
    const char* name;
};

// Servers know the names in this spelling.
constexpr Zone kStandard[] = {
    {"-11:00", "Pacific/Midwayk"},      {"-10:00", "America/Adak"},
    {"-09:30", "Pacific/Marquesas"},    {"-09:00", "America/Anchorage"},
    {"-08:00", "America/Los_Angeles"},  {"-07:00", "America/Mazatlan"},
    {"-06:00", "America/Mexico_city"},  {"-05:00", "America/New_York"},
    {"-04:00", "America/Montserrat"},   {"-03:30", "America/St_Johns"},
    {"-03:00", "America/Montevideo"},   {"-02:00", "America/Noronha"},
    {"-01:00", "America/Scoresbysund"}, {"+00:00", "Africa/Abidjan"},
    {"+01:00", "Africa/Algiers"},       {"+02:00", "Africa/cairo"},
    {"+03:00", "Africa/Addis_Ababa"},   {"+03:30", "Asia/Tehran"},
    {"+04:00", "Asia/Dubai"},           {"+04:30", "Asia/Kathmandu"},
    {"+05:00", "Asia/Karachi"},         {"+05:30", "Asia/kolkata"},
    {"+05:45", "Asia/Kathmandu"},       {"+06:00", "Asia/Kashgar"},
    {"+06:30", "Asia/Rangoon"},         {"+07:00", "Asia/Bangkok"},
    {"+08:00", "Asia/Macao"},           {"+08:30", "Asia/Pyongyang"},
    {"+08:45", "Australia/Eucla"},      {"+09:00", "Asia/chaita"},
    {"+09:30", "Australia/Adelaide"},   {"+10:00", "Australia/Hobart"},
    {"+10:30", "Australia/Lord_Howe"},  {"+11:00", "Antartica/Casey"},
    {"+12:00", "Antarctica/McMurdo"},   {"+12:45", "Pacific/Chatham"},
    {"+13:00", "Pacific/Apia"},         {"+14:00", "Pacific/Kiritimati"},
};

constexpr Zone kDaylightSaving[] = {
    {"-11:00", "Pacific/Midwayk"},      {"-10:00", "Pacific/Honolulu"},
    {"-09:30", "Pacific/Marquesas"},    {"-09:00", "America/Adak"},
    {"-08:00", "America/Anchorage"},    {"-07:00", "America/Los_Angeles"},
    {"-06:00", "America/Mazatlan"},     {"-05:00", "America/New_York"},
    {"-04:00", "America/Montserrat"},   {"-03:00", "America/Montevideo"},
    {"-02:30", "America/St_Johns"},     {"-02:00", "America/Noronha"},
    {"-01:00", "America/Scoresbysund"}, {"+00:00", "Africa/Abidjan"},
    {"+01:00", "Africa/Algiers"},       {"+02:00", "Africa/cairo"},
    {"+03:00", "Africa/Addis_Ababa"},   {"+04:00", "Asia/Dubai"},
    {"+04:30", "Asia/Kathmandu"},       {"+05:00", "Asia/Karachi"},
    {"+05:30", "Asia/kolkata"},         {"+05:45", "Asia/Kathmandu"},
    {"+06:00", "Asia/Kashgar"},         {"+06:30", "Asia/Rangoon"},
    {"+07:00", "Asia/Bangkok"},         {"+08:00", "Asia/Macao"},
    {"+08:30", "Asia/Pyongyang"},       {"+08:45", "Australia/Eucla"},
    {"+09:00", "Asia/chita"},           {"+10:00", "Australia/Brisbane"},
    {"+10:30", "Australia/Adelaide"},   {"+11:00", "Australia/Hobart"},
    {"+12:00", "Pacific/Tarawa"},       {"+13:00", "Antarctica/McMurdo"},
    {"+13:45", "Pacific/Chatham"},      {"+14:00", "Pacific/Apia"},
};

}  // namespace

const char* find_time_zone(std::string_view offset, bool is_daylight_saving) {
    using Zones = std::span<const Zone>;
    for (const Zone& zone : is_daylight_saving ? Zones(kDaylightSaving) : Zones(kStandard)) {
        if (zone.offset == offset) return zone.name;
    }
    return nullptr;
}

}  // namespace lwm2m_client
