#pragma once

/// The kernel's release, as the boot header and crash logs name it.
extern "C" const char _kor_version_string[];
