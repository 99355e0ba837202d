#pragma once
// The texts of the image's version record.

#include "pellum/version_record.h"

/// The image's own; it defines this at its fixed place.
extern "C" const sVersionRecord version_record;

inline const char* GetDisclaimer() { return version_record.disclaimer; }
inline const char* GetApplication() { return version_record.application; }
inline const char* GetCompileMode() { return version_record.compile_mode; }
inline const char* GetLinkDate() { return version_record.link_date; }
inline const char* GetLinkTime() { return version_record.link_time; }
inline const char* GetDeviceName() { return version_record.device; }
inline const char* GetRelease() { return version_record.release; }
inline const char* GetToolchainName() { return version_record.toolchain_name; }
inline const char* GetToolchainVersion() { return version_record.toolchain_version; }
inline const char* GetToolchainType() { return version_record.toolchain_type; }
/// -1 when the repository has no name or no version, and behind the last.
int GetRepositoryInfo(std::size_t index, const char** name, const char** version);
