// No motion is followed, and no frame warped.

#include "camera/drivers/VIS/CVisCtrlDrv.h"

CVisCtrlDrv::CVisCtrlDrv(const char* name, CObject* parent, std::uint32_t ch)
    : CObject(name, parent), channel(ch) {}

void CVisCtrlDrv::StreamReset() {}

void CVisCtrlDrv::Process(sCIspMetaDataShared*, sMetaData*, CISPBESProcDrv*, _sVisProcessFrameInfo*,
                          std::int32_t*, std::uint32_t, std::uint32_t* outWords, GDCHeader*,
                          GDCTable*, sGdcMetaInfo*) {
    *outWords = 0;
}
