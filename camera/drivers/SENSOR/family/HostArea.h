#pragma once
// The calibration that the host keeps for a module, outside the module's own memory.

#include "camera/common/HeapArray.h"
#include "camera/drivers/SENSOR/family/Nvm.h"
#include "pellum/objects/CObject.h"

namespace imx {

class HostArea {
  public:
    /// Takes a copy, once. The boot argument says where the area is. Where that can't be, there is
    /// an error line.
    void Read(const CObject& owner, unsigned bootArgument);

    Nvm Bytes() const { return Nvm({bytes_.get(), size_}); }
    /// The block whose offset is there, up to the area's end. Empty if there is none; also, with an
    /// error line, if it hasn't got `length` bytes.
    Nvm Block(const CObject& owner, std::size_t pointer, std::size_t length) const;

  private:
    HeapArray<std::uint8_t> bytes_;
    std::size_t size_ = 0;
};

} // namespace imx
