#pragma once
// This generation's CSI-2 receiver: a block with the D-PHY's test interface, and a wrapper with
// interrupts, data format and frame size.

#include "camera/drivers/MIPI/CMipiCsi2.h"

#include <atomic>

class CMipiCsi2_Fiske final : public CMipiCsi2 {
  public:
    struct Place {
        std::uintptr_t receiver, wrapper;
        int line;
    };
    static constexpr Place places[] = {{0x22BAB4000, 0x22BAB8000, 18},
                                       {0x22BAB4400, 0x22BABA000, 19}};

    /// The receiver's block says which of the places it is.
    CMipiCsi2_Fiske(const char* name, CObject* parent, void* receiverBase, void* wrapperBase,
                    int intSrcLine);
    ~CMipiCsi2_Fiske() override { Disconnect(); }

    int Reset() override; ///< holds the PHY in reset until OnOff(true) or DphyControl()

    void InterruptEnable(eCSI2IntSrc) override;      ///< always the same ones
    void InterruptDisable(eCSI2IntSrc src) override; ///< only ALL
    void ClearAllInt() override;

    void AnalogControl(unsigned short, unsigned short) override {}
    void DataFormatSet(eFEPixelFormat format) override;
    void DataLaneCountSet(eCSO2LaneCnt lanes) override;
    void ResolSet(unsigned int width, unsigned int height) override;
    void ShadowRegistersUpdate() override {}
    void DphyControl(bool, eCSO2LaneCnt lanes, unsigned char, unsigned int rate) override;
    void DphyPolarityControlData(unsigned int swappedLanes) override;
    void DphyPolarityControlClock(bool swapped) override;
    void OnOff(bool on) override;
    std::uint32_t VersionGet() override;

    void AllRegRecover() override {}
    int ErrorRecover() override { return 0; }
    void ErrorReport() override;
    int ErrorCheck() override;

  private:
    static int ISR(void* driver);
    void InterruptsSet(bool on);
    void TestWrite(std::uint32_t address, std::uint32_t data);

    const RegisterBlock wrapper_;
    /// Cameras that share a receiver have a driver each, on the same interrupt line.
    std::atomic<bool> listens_ = false;
};
