#pragma once
// Which chip this is, from its identity register. An unknown one stops the firmware.

#include <cstdint>

enum eChipId : std::uint32_t {};
enum eChipRevision : std::uint32_t {};
enum eNexoVersionID : std::uint32_t {};

eChipId ChipIDGet();
eChipRevision ChipRevGet();
eNexoVersionID NexoVersionGet(); ///< of the engine
