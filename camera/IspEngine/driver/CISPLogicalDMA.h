#pragma once
// The settings of one DMA channel. Callers write the fields, then call Enable(); they become
// register writes when the request starts, and last from one request to the next.

#include "camera/records/pixel_formats.h"
#include "pellum/objects/CObject.h"

class CBundle;
struct sCIspMetaDataShared;

class CISPLogicalDMA : public CObject {
  public:
    virtual void Enable(bool bEnabled);
    /// No generation has anything to tell the host of its channels.
    virtual void HostMetaDataDMAConfigInfoSet(unsigned long /*channel*/, sCIspMetaDataShared*) {}
    /// An enabled channel's buffer, as a file of the bundle.
    virtual void Dump(CBundle* pBundle, unsigned int dirId) = 0;
    /// Where the channel's address word is, and whether it reads memory.
    virtual void GetDmaInfo(unsigned int& regOffset, unsigned int& isSource) const = 0;

    using CObject::Info;
    int Info() const override { return 0; }

    bool enabled = false;
    std::uint64_t addr = 0x80000000; ///< a multiple of 64
    std::uint16_t width = 640, height = 480;
    std::uint16_t stride = 640;             ///< a multiple of 64, unless the picture is compressed
    std::uint32_t size = 0;                 ///< bytes of a linear or a compressed buffer
    std::uint32_t offsetX = 0, offsetY = 0; ///< of the picture in its buffer
    eDMAPixelFormat pixelFormat = DMA_PIXEL_FORMAT_RAW8;
    std::uint32_t packType = FE_PIXEL_PACKED;
    bool formatBit17 = false; ///< an algorithm's table or statistics, not a picture
    bool compandEn = false, comp16_10 = false;
    bool replicateEn = true;
    std::uint16_t scale = 0, offset = 0;
    /// The window that a channel writes; all 0 for the whole picture, and for other channels.
    std::uint16_t startX = 0, startY = 0, endX = 0, endY = 0;

  protected:
    using CObject::CObject;
    void DumpBuffer(CBundle& bundle, unsigned int dirId, unsigned int id) const;
};
