/*
 * Declares a sensor driver whose real work is the bring-up of its link, with nearly everything
 * else the family interface asks for answered by constants. FullLinkTraining is the entry point,
 * and the public imx257v methods are its stages. The setters accept their values and return
 * without using the bus, so a caller that adjusts exposure, gain or size sees no error and no
 * change.
 */
#pragma once
// A driver for bringing up a sensor with a DisplayPort link. The sensor has one mode and takes no
// settings; FullLinkTraining does all the work, and tells the log of every step.

#include "camera/drivers/SENSOR/family/CImageSensorFamily.h"

class CImageSensorIMX257 : public CImageSensorFamily {
  public:
    // The register map is empty, which goes with the overrides below: they answer the exposure,
    // gain and size calls without looking up an address. An override that is removed would hand
    // its call back to the family code, which has no addresses here to work with.
    static constexpr imx::Chip chip = {.id = 0x257,
                                       .address = 0x10,
                                       .busClock = 400'000,
                                       .interface = imx::Interface::lpdp,
                                       .registers = {},
                                       .lineLength = 3760,
                                       .frameLength = 2905,
                                       .hdrRatio = 512,
                                       .testPatterns = 1,
                                       .nvmSize = 2048,
                                       .shading = {0, 0},
                                       .infoWords = {0, 384},
                                       .basicModuleInfo = {}};

    // The values index the table of dimensions in imx257v_setup_video_dimension, running from 0
    // for VIDEO_VGA to 4 for VIDEO_1080P. Reordering them without the table would program the
    // wrong size.
    enum videoMode_e : unsigned int { VIDEO_VGA, VIDEO_12MP, VIDEO_8MP, VIDEO_5MP, VIDEO_1080P };

    // Returns nullptr when the module data or the identity read from the bus does not fit. The
    // last two parameters are not used.
    static CImageSensor* IsAttached(CSMBusController* bus, const char* name, CObject* parent,
                                    const sSensorModuleDeviceData* module, std::uint8_t,
                                    unsigned long);

    CImageSensorIMX257(const char* name, CObject* parent, CSMBusController* bus,
                       const sSensorModuleDeviceData* module);

    using CImageSensorFamily::AnalogGainUpdate, CImageSensorFamily::DigitalGainUpdate;
    using CImageSensorFamily::ExposureUpdate, CImageSensorFamily::ExposureWithTotalVUpdate;
    using CImageSensorFamily::TotalVSizeSet;

    int Reset() override;
    // A context switch stops and starts the stream in the ordinary way; no separate suspended
    // state is kept.
    int ContextSwitchStreamingSuspend() override { return StreamingStop(); }
    int ContextSwitchStreamingResume() override { return StreamingStart(); }
    /// The one mode, whatever the number.
    const sSensorModeConfig* ConfigGet(unsigned long number) const override;
    int TestPatternSet(unsigned int index, bool) override;

    int FullLinkTraining() override;
    // Sends the whole firmware table on each call, whatever version the sensor reports. The
    // version is read for the log only.
    void FWUpgrade();
    // The receiver's configuration, 1 to 16 bytes at a time. 0, or -1.
    int imx257v_aux_read(unsigned int dpcdAddress, unsigned char count, unsigned char* out);
    int imx257v_aux_write(unsigned int dpcdAddress, unsigned char count, const unsigned char* data);
    // Returns 0 whether or not the read worked; the bytes and any failure go to the log, and only
    // when print is not 0.
    int imx257v_aux_read_link_training_status(int print);
    int imx257v_setup_video_dimension(videoMode_e mode);
    int imx257v_set_frame_timing_0();
    void imx257v_main_link_setup_sensor_streaming();
    /// 0x21 recovers the clock, 0x23 equalises, 0 ends the training.
    int imx257v_setup_test_pattern(unsigned char pattern);

    // Fixed answers.
    unsigned int SensorAnalogGainQuery(unsigned short& gain) override {
        // The caller always receives a gain of one, so calculations based on it leave the exposure
        // as it is.
        gain = unity;
        return 1;
    }
    unsigned short FrameRateSet(unsigned short) override { return 1; }
    float SensorTemperatureReadGet() override { return 0.0f; }
    unsigned int GetEmbDataHdrSize(unsigned int) override { return 184; }
    unsigned int LatchPointLineCountGet(eImageSensorUpdateType) override { return 0; }
    int ConfigSet(unsigned long) override { return 0; }
    void ConfigUpdate(unsigned long) override {}
    int InitSettingsSet(unsigned int) override { return 0; }
    int OutputSizeSet(unsigned short, unsigned short) override { return 0; }
    int StartPositionSet(unsigned short, unsigned short) override { return 0; }
    // This and the next few overrides would hide the base class's other overloads of the same
    // names; the using declarations above keep those callable.
    int ExposureUpdate(unsigned int) override { return 0; }
    int ExposureWithTotalVUpdate(unsigned int, unsigned int) override { return 0; }
    int TotalVSizeSet(unsigned int) override { return 0; }
    int AnalogGainUpdate(uBTColorEntry16) override { return 0; }
    int DigitalGainUpdate(uBTColorEntry16) override { return 0; }
    void InputClockSet(unsigned int) override {}
    int MipiFreqConfigSet(unsigned long) override { return 0; }
    int SetBinningMode(eImageSensorBinningType) override { return 0; }
    // Writes through the pointer without a test, as the crop query below does with both of its
    // own, so callers must pass valid ones.
    void BinningModeSupportGet(unsigned int, unsigned int* types) override { *types = 0; }
    void SensorDigitalCropGet(unsigned short* x, unsigned short* y) override { *x = *y = 0; }
    void UpdateHdrWB(unsigned short, unsigned short) override {}
    void ContextSwitch(unsigned int) override {}
    // The switch never needs a step in between: next is set to the requested target at once, and 0
    // is returned. For a request to go from A to B, next becomes B.
    unsigned short IsContextSwitchRequired(eContextSwitchConfiguration,
                                           eContextSwitchConfiguration to,
                                           eContextSwitchConfiguration* next) const override {
        *next = to;
        return 0;
    }
    unsigned int CreateNewConfig(unsigned char, unsigned short, unsigned short, unsigned short,
                                 unsigned short) override {
        return 0;
    }
    void ModuleInfoGet() override {}
    int getSensorSerialNumString() override { return 0; }
    int OisCalDataGet(sOisCalData*) override { return 0; }

  protected:
    const imx::ModeTable& Modes() const override;
    // No exposure is queued, and the line count handed back is 0 whatever was asked.
    unsigned int QueueExposure(unsigned int, unsigned int) override { return 0; }
    // False tells the caller that the grid was not filled, so its contents must not be used.
    bool ShadingRead(std::span<std::uint8_t>) override { return false; }

  private:
    // Static because it needs only the result of the transfer, not the state of the sensor.
    static int AuxReport(const imx::AuxResult& result);
    void TrainingPatternSend(unsigned char code);
    void ReceiverCapabilitiesPrint();
};
