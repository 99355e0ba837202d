/*
 * Sets the source size, mode and switch of the back-end scaler's interface by writing register
 * fields through regs_, its one piece of state.
 */
#include "camera/IspEngine/driver/Fiske/CISPBEIFDrvFiske.h"

#include "camera/IspEngine/driver/Fiske/helpers.h"
#include "camera/IspEngine/registers/blocks/back_end_scaler.h"

namespace bes = isp::back_end_scaler;

CISPBEIFDrvFiske::CISPBEIFDrvFiske(const char* name, CObject* parent, CIspHWRegConfigFiske* pCfgIn)
    : CISPBEIFDrv(name, parent), regs_(blocks::whole_image(pCfgIn, bes::interface_mode.offset)) {}

void CISPBEIFDrvFiske::SrcFrameSizeSet(std::uint16_t width, std::uint16_t height) { set(regs_, bes::interface_source_size(width, height)); }

// The register's bit means off, so enable goes in inverted; the mode is written even when
// disabling.
void CISPBEIFDrvFiske::BEIFConfig(std::uint64_t /*channel*/, std::uint32_t mode, bool enable) { set(regs_, bes::interface_mode(mode), bes::interface_off(!enable)); }
