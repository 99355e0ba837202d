#include "camera/controller/CommandGate.h"

#include "pellum/objects/CLogger.h"

#include <cstring>

namespace camera {

namespace {

constexpr std::uint32_t header_size = sizeof(sCIspControllerCmdHdr);
constexpr wire::CommandRow unnamed_command = {
    {}, wire::plain, sizeof(wire::Bare), sizeof(wire::Bare), "UNKNOWN ID"};

} // namespace

bool CommandGate::Load(const void* message, std::uint32_t insize, std::uint32_t outsize) {
    insize_ = insize;
    outsize_ = outsize;
    row_ = &unnamed_command;
    if (insize < header_size) return false;

    std::byte* const copy = copy_.get();
    std::memcpy(copy, message, header_size);
    if (const wire::CommandRow* const named = wire::find(command().hdr.id)) row_ = named;
    const std::uint32_t sent = std::min(insize, row_->size);
    std::memcpy(copy + header_size, static_cast<const std::byte*>(message) + header_size,
                sent - header_size);
    std::memset(copy + sent, 0, row_->size - sent);
    command().hdr.status = CISP_STATUS_DONE;
    return true;
}

bool CommandGate::Admit(const CObject& owner) const {
    const wire::CommandRow& it = *row_;
    if (insize_ < it.least || (it.is(wire::exact) && insize_ != it.size) ||
        (it.is(wire::query) && outsize_ < it.size)) {
        PELLUM_ERROR(owner.DbgLevelGet(),
                     "[%s] CMD = %#04x [%s]: %u bytes with room for %u, but its record has %u\n",
                     owner.NameGet(), command().hdr.id, it.name, insize_, outsize_, it.size);
        return false;
    }
    return true;
}

std::uint32_t CommandGate::answer_size() const {
    return row_->is(wire::system) && row_->is(wire::query) ? std::min(outsize_, row_->size)
                                                           : outsize_;
}

void CommandGate::Store(void* message, eCIspCmdStatus status) const {
    if (std::max(insize_, outsize_) < header_size) return;
    if (status == CISP_STATUS_DONE || row_->is(wire::flagged))
        std::memcpy(message, copy_.get(), std::min(outsize_, row_->size));
    std::memcpy(static_cast<std::byte*>(message) + offsetof(sCIspControllerCmdHdr, status), &status,
                sizeof(status));
}

} // namespace camera
