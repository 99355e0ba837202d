/*
 * Declares the abstract controls of a resizer: source size, setup, modes and a switch.
 */
#pragma once
// The resizer of the vision blocks.

#include "camera/IspEngine/driver/CISPDriver.h"

class CISPVisionResDrv : public CISPDriver {
  public:
    enum _eVisionResMode : std::uint32_t {};

    // Does nothing unless a driver overrides it.
    virtual void SetSrcSize(std::uint32_t /*width*/, std::uint16_t /*height*/) {}
    // The overloads are told apart by their count of arguments: six choose this one, eight the
    // other.
    virtual void SetupRes(float, float, float, float, std::uint32_t, std::uint32_t) = 0;
    virtual void SetupRes(std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t, std::uint32_t,
                          std::uint32_t, std::uint32_t, std::uint32_t) = 0;
    virtual void Enable(bool on) = 0;
    virtual void SetResMode(_eVisionResMode, _eVisionResMode) = 0;

  protected:
    using CISPDriver::CISPDriver;
};
