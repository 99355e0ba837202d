#pragma once

/// The kernel's release, as the boot header and crash logs name it.
extern "C" const char _kor_version_string[];
inline constexpr unsigned KOR_VERSION_MAJOR = 1, KOR_VERSION_MINOR = 0, KOR_VERSION_PATCH = 0;
