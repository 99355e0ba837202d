#pragma once
// What a sensor's driver can ask of its module's calibration, whatever the layout of its memory.
// A status is 0 when the data were delivered; the getters that answer otherwise say so.
//
// The parser keeps a view of the image, which must outlive it. Getters lock nothing.

#include "camera/drivers/NVMParser/blocks/build_info.h"
#include "camera/records/devices/sensor.h"
#include "camera/records/lens/focus_calibration.h"
#include "camera/records/lens/optics_calibration.h"
#include "camera/records/lens/stabiliser_calibration.h"
#include "pellum/objects/CObject.h"

class CNVMParserBase : public CObject {
  public:
    using Status = std::uint32_t;
    using Word = std::uint16_t;
    using Item = nvm::BuildItem;

    /// The image is writable because some factories' mistakes are corrected in place.
    CNVMParserBase(const char* name, CObject* parent, std::span<std::uint8_t> image);

    using CObject::Info;
    int Info() const override;

    /// 0 for a module without build information.
    virtual std::uint32_t GetBuildInfo(Item) const { return 0; }
    std::uint32_t GetBuildInfoCameraProject() const { return GetBuildInfo(Item::CameraProject); }
    std::uint32_t GetBuildInfoProjectVersion() const { return GetBuildInfo(Item::ProjectVersion); }
    std::uint32_t GetBuildInfoIntegratorPlantCode() const {
        return GetBuildInfo(Item::IntegratorPlantCode);
    }
    std::uint32_t GetBuildInfoCameraBuild() const { return GetBuildInfo(Item::CameraBuild); }
    std::uint32_t GetBuildInfoConfigNumber() const { return GetBuildInfo(Item::ConfigNumber); }
    std::uint32_t GetBuildInfoIRCF() const { return GetBuildInfo(Item::IRCF); }
    std::uint32_t GetBuildInfoSubstrate() const { return GetBuildInfo(Item::Substrate); }
    std::uint32_t GetBuildInfoSensor() const { return GetBuildInfo(Item::Sensor); }
    std::uint32_t GetBuildInfoActuator() const { return GetBuildInfo(Item::Actuator); }
    std::uint32_t GetBuildInfoLens() const { return GetBuildInfo(Item::Lens); }
    std::uint32_t GetBuildInfoDriver() const { return GetBuildInfo(Item::Driver); }
    std::uint32_t GetBuildInfoGaldrinSensor() const { return GetBuildInfo(Item::GaldrinSensor); }
    std::uint32_t GetBuildInfoAPS() const { return GetBuildInfo(Item::APS); }
    std::uint32_t GetBuildInfoFlex() const { return GetBuildInfo(Item::Flex); }
    std::uint32_t GetBuildInfoStiffener() const { return GetBuildInfo(Item::Stiffener); }
    std::uint32_t GetBuildInfoPPPYWW() const { return GetBuildInfo(Item::PPPYWW); }
    std::uint32_t GetBuildInfoDSSSS() const { return GetBuildInfo(Item::DSSSS); }
    std::uint32_t GetBuildInfoEEEERX() const { return GetBuildInfo(Item::EEEERX); }
    nvm::Module Module() const;
    Status UpdateModuleBuildInfo(sCImageSensorModuleInfo* moduleInfo) const;

    /// Ratios to green in units of 1/16384: blue under A and D50, then red under A and D50.
    virtual Status GetABSColorCal(Word*, Word*, Word*, Word*) { return 1; }
    /// The same from the override section. 1: it has written them.
    virtual std::uint32_t GetColorCalOverride(Word*, Word*, Word*, Word*) { return 0; }
    virtual Status GetDualColorReCalData(sDualColorReCalData*) { return 1; }
    /// Codes of the focus actuator: at infinity, then at the nearest distance.
    virtual Status GetAFLimits(Word*, Word*) { return 1; }
    /// The third limit may be null.
    virtual Status GetAFPeakLimits(Word*, Word*, Word* = nullptr) { return 1; }
    /// 1: the shading grid is valid. A grid with a wrong checksum is copied all the same; one of
    /// another size than the sensor's is not.
    virtual std::uint32_t GetLSC(std::span<std::uint8_t>) { return 0; }
    virtual Status GetLSCRevision(std::uint8_t*) { return 1; }

    // The tables of the focus pixels, up to the image's end; empty without them.
    virtual std::span<const std::uint8_t> GetFocusPixelGainMap() const { return {}; }
    virtual std::span<const std::uint8_t> GetFocusPixelXtalk() const { return {}; }
    virtual std::uint32_t GetFocusPixelXtalkAddress() const { return 0; }
    /// Writes the outputs that are given. 1: one of them is null.
    virtual Status GetFPDCCoeffs(std::uint32_t* revision, uCIspFPDCCoeff* coefficients,
                                 std::uint32_t* crcOk);

    // These two write only the fields that the module's layout has.
    virtual Status GetOISCalData(sOisCalData*) { return 1; }
    virtual Status GetAPSCalData(sApsCalData*) { return 1; }
    /// A module without one gives a cleared record.
    virtual Status GetDistortionCalData(sDistortionCalData*) { return 1; }
    /// 1: the record was delivered.
    virtual std::uint32_t GetExtBaseCalData(sExtBaseCalData*) { return 0; }

    // Single defective pixels, packed into bits.
    static constexpr std::size_t hermitListSize = 19;
    using HermitList = std::span<std::uint8_t, hermitListSize>;
    virtual std::uint32_t GetD50HermitDefectCount() const { return 0; }
    virtual std::uint32_t GetDarkHermitDefectCount() const { return 0; }
    virtual Status GetD50HermitDefecList(HermitList) const { return 1; }
    virtual Status GetDarkHermitDefecList(HermitList) const { return 1; }

    nvm::Bytes Image() const { return pNVM; }

  protected:
    /// The block at an offset of an image, up to the image's end. Empty, with an error line, when
    /// fewer than `length` bytes are there.
    nvm::Bytes Locate(nvm::Bytes image, std::size_t offset, std::size_t length,
                      const char* what) const;

    std::span<std::uint8_t> pNVM;
};
