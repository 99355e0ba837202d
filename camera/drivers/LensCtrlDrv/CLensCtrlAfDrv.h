#pragma once
// Turns the requests of focus into moves of the lens that keep pace with the frames. The lens
// controller has one for each channel whose capture filter doesn't steer the focus itself.
//
// It is still to come: on this chip the capture filters steer, so none is ever built there.

#include "camera/records/host_metadata.h"
#include "pellum/objects/CObject.h"
#include "pellum/port/port.h"

#include <cstddef>
#include <cstdint>

class CLensCtrlDrv;
struct sMetaData;
struct sMotionDataMeta;

class CLensCtrlAfDrv : public CObject {
  public:
    CLensCtrlAfDrv(const char* name, CObject* parent, std::uint32_t /*channel*/, CLensCtrlDrv*,
                   SEMA /*timer*/)
        : CObject(name, parent) {}

    // 0 for success.
    int Start() { return 0; }
    int Stop() { return 0; }
    int FocusStart(sMetaData*) { return 0; }
    int UpdateInternalMetaData(sMetaData* /*previous*/, sMetaData*) { return 0; }
    int UpdateHostMetaData(const HostBlock&) { return 0; }
    int CopyHostMetaData(const HostBlock& /*to*/, const HostBlock& /*from*/) { return 0; }
    int AfControl(std::uint64_t /*size*/, const void*) { return 0; }
    int FocusPositionSet(std::uint32_t /*motion*/, std::uint16_t /*position*/) { return 0; }
    int FocusGravityZOverride(bool, std::int16_t) { return 0; }

    void MotionDataProcess(const sMotionDataMeta*) {}
    void VBlankProcessingSet(bool /*endOfFrame*/, std::uint64_t /*time*/) {}
    void DelayDone() {} ///< its timer has signalled

    // What hosts set by property.
    void SettingSet(std::uint32_t /*property*/, bool) {}
    bool SettingGet(std::uint32_t /*property*/) const { return false; }
};
