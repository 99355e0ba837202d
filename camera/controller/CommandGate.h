#pragma once
// What every command passes on its way to a handler, whether the host sends it or a set file holds
// it. The command is copied once, so that the host can't change it behind a check; handlers work on
// the copy, which always has the whole length of its record.

#include "camera/common/HeapArray.h"
#include "camera/wire/commands.h"
#include "pellum/objects/CObject.h"

namespace camera {

class CommandGate {
  public:
    /// `message` has `insize` bytes, and room for an answer of `outsize`. False when it is too
    /// short to have an identifier.
    bool Load(const void* message, std::uint32_t insize, std::uint32_t outsize);
    /// Whether the sizes fit the record. The owner logs why not.
    bool Admit(const CObject& owner) const;
    /// Gives the host its answer. Only a command that is done, or whose row is `flagged`, changes
    /// more than the status.
    void Store(void* message, eCIspCmdStatus status) const;

    uCIspCmd& command() const { return *reinterpret_cast<uCIspCmd*>(copy_.get()); }
    /// An identifier without a name counts as a channel command without a payload.
    const wire::CommandRow& row() const { return *row_; }
    std::uint32_t insize() const { return insize_; }
    std::uint32_t outsize() const { return outsize_; }
    /// What the camera as a whole says of itself has a length of its own, however much room there
    /// is.
    std::uint32_t answer_size() const;

  private:
    HeapArray<std::byte> copy_{wire::largest_record, "commandCopy != 0"};
    const wire::CommandRow* row_ = nullptr;
    std::uint32_t insize_ = 0, outsize_ = 0;
};

} // namespace camera
