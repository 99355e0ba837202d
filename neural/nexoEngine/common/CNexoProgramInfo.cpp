/*
 * Keeps counters of program, process, call and abort events, and a few switches for extra checks.
 * print() sets the switches, and the other printing methods consult them when they are handed a
 * command or a load. A section that fails its repeated check is only logged; no result goes back
 * to the caller.
 */
#include "neural/nexoEngine/common/CNexoProgramInfo.h"

#include "arch/processor.h"
#include "neural/common/Debug/CTraceBuffer.h"
#include "neural/nexoEngine/program/CNexoProgramFiske.h"
#include "pellum/objects/CLogger.h"

#include <algorithm>

CNexoProgramInfo* CNexoProgramInfo::instance = nullptr;

namespace {

void recheck_sections(const sCQelCmdProgramLoad& load) {
    using Program = CNexoProgramFiske;
    const auto check = [](const char* failure, const sCQelBufferDescriptor& section, auto verify) {
        // A section that isn't present is passed over and doesn't count as a failure.
        if (section.present() && !verify(neural::Section(section))) CLogger::Print("%s", failure);
    };
    check("[Fail] Generic section sanity check\n", load.genericSection,
          Program::verifyGenericSection);
    check("[Fail] Operation section sanity check\n", load.operationSection,
          Program::verifyOperationSection);
    check("[Fail] Procedure section sanity check\n", load.procedureSection,
          Program::verifyProcedureSection);
    check("[Fail] KernelProp section sanity check\n", load.kernelPropSection,
          Program::verifyKernelPropSection);
    // This check also needs the size of the TD section, which the lambda takes from the load.
    check("[Fail] TdProp section sanity check\n", load.tdPropSection, [&](neural::Section tdProp) {
        return Program::verifyTdSection(tdProp, load.tdSection.size);
    });
}

} // namespace

CNexoProgramInfo::CNexoProgramInfo() {
    PELLUM_CHECK_TEXT(ASSERT, "__null == instance", instance == nullptr);
    instance = this;
}

void CNexoProgramInfo::reportProcedure(eProgramProcedureEventType type) {
    PELLUM_CHECK(PRE, type < eProgramProcedureEvent_max);
    // Lasts until the function returns, so it covers the whole read, add and write of the counter.
    const arch::IrqMask mask;
    ++events_[type];
}

void CNexoProgramInfo::reportAbort(eProcedureAbortType type, std::uint32_t lists) {
    PELLUM_CHECK(PRE, type < eProcedureAbort_max);
    aborts_[type] += std::max(lists, 1u);
}

void CNexoProgramInfo::print(std::uint32_t value) {
    // 2 and 3 give switch 0, on and off; 8 and 9 give switch 3. For 0 and 1 the unsigned
    // subtraction wraps to the largest value, so the test below drops them, as it does 10 and
    // above.
    const std::uint32_t which = value / 2 - 1;
    if (which < switches) on_[which] = value % 2 == 0;
}

void CNexoProgramInfo::printCommandInfo(const sCQelCmdProgramLoad& load, int debugLevel) const {
    // With any other id only the header is looked at, and the sections are left alone.
    if (load.header.id != neural::load_command) return printCommandInfo(load.header, debugLevel);
    if (on_[command_info]) recheck_sections(load);
}

void CNexoProgramInfo::printCommandInfo(const sCQelCmdHeader& command, int debugLevel) const {
    const bool known =
        command.id == neural::create_process_command || command.id == neural::call_command;
    if (on_[command_info] && !known) NEURAL_TRACE(debugLevel, "wrong command id");
}

void CNexoProgramInfo::printInfo(const sCQelCmdProgramLoad& load) const {
    if (on_[program_sections]) recheck_sections(load);
    if (!on_[program_sections] && !on_[td_info] && !on_[operation_info]) return;
    // No program is set up without them.
    PELLUM_CHECK(ASSERT, load.tdPropSection.buffer != 0 && load.operationSection.buffer != 0 &&
                             load.tdSection.buffer != 0);
}
