#include "camera/bases/CAFilterBase.h"

#include "pellum/check.h"

CAFilterBase::CAFilterBase(const char* name, CObject* parent, int priority, int inputs, int outputs,
                           int pools)
    : CFilter(name, parent, priority, static_cast<std::size_t>(inputs),
              static_cast<std::size_t>(outputs), static_cast<std::size_t>(pools)) {}

int CAFilterBase::PropertyWrite(std::uint32_t property, std::uint32_t value, int timeout) {
    sCIOObjectCmd cmd = Commands::PropertyWrite.build(*this, {true}, property, value);
    return Cmd(&cmd, timeout);
}

int CAFilterBase::PropertyRead(std::uint32_t property, std::uint32_t* value) {
    PELLUM_CHECK(PRE, value != 0, return -1);
    return Commands::PropertyRead.send(*this, {true}, property, value);
}

void CAFilterBase::DataProcessor(std::size_t, std::size_t size, void* data) {
    commands_.Data(size, data);
}

int CAFilterBase::Info() const {
    CFilter::Info();
    return Outputter()("  bUpdateSuspended: %s\n", bUpdateSuspended_ ? "YES" : "NO");
}
