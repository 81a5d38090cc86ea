// What this image calls itself in crash records and dumps.
#pragma once

inline constexpr char kImageVersion[] = "appimage 1.0";
#ifdef __SANITIZE_ADDRESS__
inline constexpr char kImageVariant[] = "sanitised";
#else
inline constexpr char kImageVariant[] = "release";
#endif
inline constexpr char kImageBuild[] = "local build";  // of the module's maker
