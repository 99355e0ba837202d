#include "kernel/boot/version.h"

extern "C" const char _kor_version_string[] = "Korvo-1";
