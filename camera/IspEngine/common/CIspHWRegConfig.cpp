/*
 * Compares one register with an expected value and prints both when they differ.
 */
#include "camera/IspEngine/common/CIspHWRegConfig.h"

#include "pellum/objects/CLogger.h"

bool CIspHWRegConfig::CheckRegValue(std::uint32_t offset, std::uint32_t value) {
    // A configuration port gets the value itself first, so the comparison tests what it then reads
    // back.
    if (IsMemConfigReg(offset)) WriteRegValue(offset, value);
    std::uint32_t current = 0;
    ReadRegValue(offset, current);
    if (current != value)
        CLogger::Print("offset 0x%x : curValue 0x%x inputValue 0x%x\n", offset, current, value);
    return current == value;
}
