#pragma once
// The receiver of the sensors' low-power serial links, as capture and the sensors see it in every
// generation. A link is named by its camera's virtual channel; the board's connectivity record says
// which lanes and blocks it takes. Not thread-safe: callers take turns.

#include "camera/devices/CDeviceDriver.h"

/// 0: all. Other values are bits of the enable register.
enum eCLPDPIntSrc : std::uint32_t { LPDP_INT_ALL = 0 };

/// A link carries two kinds of data beside the image.
enum eImageSensorSideBandDataType : std::int32_t {
    SIDEBAND_NONE = -1,
    SIDEBAND_TYPE_0 = 0,
    SIDEBAND_TYPE_1 = 1,
};

struct sStreamIDSel {
    std::uint8_t index, id, enable;
};
static_assert(sizeof(sStreamIDSel) == 3);

enum : int { LPDP_OK = 0, LPDP_LINK_FAILED = 2 };

class CLPDP : public CDeviceDriver {
  public:
    using Callback = void (*)(void* context, unsigned int address, unsigned int status);

    CLPDP(const char* name, CObject* parent, void* base) : CDeviceDriver(name, parent, base) {}

    int Standby(bool) override { return 0; }

    virtual int Init() = 0;
    virtual void InstallCallback(Callback callback, void* context) = 0;
    virtual void InterruptEnable(eCLPDPIntSrc source) = 0;
    virtual void InterruptDisable(eCLPDPIntSrc source) = 0;

    // --- links ---
    /// Both are for the next LinkTraining(). The rate, in bits a second, stands in for the board's
    /// until a link goes down; 0 is none.
    virtual void ResolSet(unsigned int width, unsigned int height) = 0;
    virtual void LinkRateSet(std::uint64_t rate) = 0;
    /// Powers the channel's lanes, calibrates them and routes them to a decoder. After
    /// LPDP_LINK_FAILED the link is down.
    virtual int LinkTraining(int channel, unsigned short configuration, int assignment) = 0;
    virtual int PowerOnOff(bool on, int channel, unsigned short configuration) = 0;
    virtual void FullLinkTrainingStatus() = 0;
    /// The errors that the channel's lanes have counted.
    virtual std::uint32_t ErrorCheck(int channel, unsigned short configuration, int assignment) = 0;

    // --- the equaliser ---
    /// Takes the place of the board's tunables until Reset().
    virtual void PHYAdaptiveEqualization(unsigned short mode, unsigned int first,
                                         unsigned int second, unsigned int further1,
                                         unsigned int further2, unsigned int further3,
                                         unsigned short vmMode, unsigned short) = 0;
    /// What the adaptation had found when links last went down: six sets, each with a value for
    /// each of the eight PHY lanes.
    virtual void GetAdaptiveEqualizationCoefficients(unsigned int* set1, unsigned int* set2,
                                                     unsigned int* set3, unsigned int* set4,
                                                     unsigned int* set5, unsigned int* set6) = 0;
    virtual void PHYCheckEqualizationBypass(int channel) = 0;
    virtual void PHYExternalFilterEnable(bool on) = 0;
    virtual void EqualizationWorkaround() = 0;
    virtual int ReceiverTuningSet(const unsigned int* values,
                                  unsigned int count) = 0; ///< 1: refused

    // --- the side band ---
    /// For one stream, whose index is the type's number.
    virtual void SidebandDataConfigure(unsigned long channel, int configuration,
                                       eImageSensorSideBandDataType type, unsigned short id,
                                       bool enable) = 0;
    virtual void SidebandDataConfigure(unsigned long channel, bool enable,
                                       eImageSensorSideBandDataType type, const sStreamIDSel* pList,
                                       int num) = 0;
    /// Answers the side-band output that writes the data.
    virtual int SidebandDMAConfig(unsigned long channel, int configuration,
                                  eImageSensorSideBandDataType type, unsigned long dataSize,
                                  void* addr, unsigned int chain, unsigned int readBandwidth,
                                  unsigned int writeBandwidth) = 0;
    virtual void SidebandDMAEnable(unsigned long channel, eImageSensorSideBandDataType type,
                                   bool enable) = 0;
    virtual void SidebandDataGo(unsigned long channel, int mode) = 0;
};
