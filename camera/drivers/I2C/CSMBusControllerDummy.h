#pragma once
// Where the board has no bus: everything succeeds, and devices read as zeros.

#include "camera/drivers/I2C/CSMBusController.h"

#include <algorithm>

class CSMBusControllerDummy : public CSMBusController {
  public:
    using CSMBusController::CSMBusController;

    using CObject::Info;
    int Info() const override { return 0; }
    int Reset() override { return SMB_OK; }
    int Standby(bool) override { return SMB_OK; }

    int Read(unsigned short, const unsigned char*, unsigned long, unsigned char* data,
             unsigned long dataLen, unsigned int) override {
        std::fill_n(data, dataLen, 0);
        return SMB_OK;
    }
    using CSMBusController::Write; // those of a value come here
    int Write(unsigned short, const unsigned char*, unsigned long, const unsigned char*,
              unsigned long, unsigned int) override {
        return SMB_OK;
    }
    int ReadAsync(unsigned short, const unsigned char*, unsigned long, unsigned char*,
                  unsigned long, SEMA, unsigned int) override {
        return SMB_OK;
    }
    int EnqueueWrite(unsigned short, const unsigned char*, unsigned long, const unsigned char*,
                     unsigned long, unsigned int) override {
        return SMB_OK;
    }
    int EnqueueQuickWrite(unsigned short, unsigned short, unsigned long, unsigned int,
                          unsigned long, unsigned int) override {
        return SMB_OK;
    }
    int Trigger(bool, eDeviceI2CUpdateType, SEMA) override { return SMB_OK; }
    int Wait(int, unsigned int) override { return SMB_OK; }

    void RegisterVBlankMargin(Margin, void*) override {}
    void SetSMBRegisters(unsigned long, bool) override {}
    void SetOutputClockFrequency(unsigned int) override {}
    bool IsDummy() override { return true; }
};
