// What a product sets for itself. The hosts cannot exist, so a module that nobody has configured
// reaches no server.
#pragma once

namespace loc::product {

inline constexpr char kTimeServer[] = "time.location.invalid";
inline constexpr char kTerraUrl[] = "https://cells.location.invalid";
inline constexpr char kProfileSchemaHost[] = "schemas.location.invalid";

// Of the user agent.
inline constexpr char kPrefix[] = "Geon-1/";
inline constexpr char kPlatformCode[] = "/IOT";
inline constexpr char kSoftwareVersion[] = "GEON.1.0";

}  // namespace loc::product
