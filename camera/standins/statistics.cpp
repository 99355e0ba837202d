// No statistics are gathered, and no defective pixel is looked for.

#include "camera/filters/DPCPROC/CDPCVemraDorn.h"
#include "camera/filters/FESTAT/CFEStatFiske.h"
#include "camera/standins/acknowledge_frame.h"

CFEStatFiske::CFEStatFiske(const char* name, CObject* parent, int priority, std::size_t,
                           std::size_t)
    : StandIn(name, parent, priority) {}

bool CFEStatFiske::Answer(std::size_t opcode, std::size_t size, void* arguments) {
    static constexpr camera::Handlers<22> handlers{
        festat_command::ConfigGet.on<&CFEStatFiske::CmdConfigGet>()};
    return Dispatch(handlers, opcode, size, arguments);
}

void CFEStatFiske::CmdConfigGet(const camera::NowHead&, sCFEStatConfig& config) {
    config = {.size = 4096, .alignment = 64}; // the size is a placeholder
}

CDPCVemraDorn::CDPCVemraDorn(const char* name, CObject* parent, int priority, std::size_t)
    : StandIn(name, parent, priority, 1, 1, 1) {}

void CFEStatFiske::Acknowledge(std::size_t, std::span<CBuffer* const>,
                               std::span<const std::byte> extra) {
    camera::acknowledge_frame(extra);
}
