/*
 * Answers a set of three buffers on input pin 0 with one buffer from the filter's own pool, posted
 * on output 0. Commands come in through CmdProcessor, which finds the handler and leaves it to
 * commands_ to run it now or later. BufferProcessor and the handlers share `enabled`, and frames
 * are dropped until it is set.
 */
#include "camera/filters/Algorithm/DepthHistProc/CDepthHistProc.h"

#include "camera/bases/intake.h"
#include "camera/bases/post.h"
#include "pellum/check.h"
#include "pellum/port/port.h"

CDepthHistProc::CDepthHistProc(const char* name, CObject* parent, int priority)
    : CAFilterBase(name, parent, priority, 1, 1, 1) {
    constexpr std::size_t stack_size = 1792;
    Spawn(stack_size, 0, nullptr, true);
}

int CDepthHistProc::Info() const {
    CAFilterBase::Info();
    return Outputter()("  enabled %d\n", enabled);
}

int CDepthHistProc::CmdProcessor(std::size_t opcode, std::size_t size, std::size_t,
                                 void* arguments) {
    using Self = CDepthHistProc;
    static constexpr camera::Handlers<9> handlers{
        Commands::Reset.on<&Self::CmdReset>(),
        Commands::UpdateSuspend.on<&Self::CmdUpdateSuspend>(),
        Commands::UpdateResume.on<&Self::CmdUpdateResume>(),
        Commands::PropertyWrite.on<&Self::CmdPropertyWrite>(),
        Commands::PropertyRead.on<&Self::CmdPropertyRead>(),
        enableSet.on<&Self::CmdEnableSet>(),
        enableGet.on<&Self::CmdEnableGet>(),
        taskPrioritySet.on<&Self::CmdTaskPrioritySet>(),
    };
    // Eight handlers fill nine slots, so an opcode can be in range and still have none; the test
    // reaches this with ProcessFreqSet.
    PELLUM_CHECK_TEXT(ASSERT, "false", handlers[opcode] != nullptr);
    const bool now = camera::load<Head>(arguments).now;
    if (commands_.Process(now, opcode, size, arguments, handlers[opcode]) != 0)
        CAMERA_REFUSE("%s: too many commands wait", NameGet());
    return 0;
}

void CDepthHistProc::CmdTaskPrioritySet(const Head&, std::uint32_t priority) {
    pellum::port::set_priority(task_, static_cast<int>(priority));
}

void CDepthHistProc::BufferProcessor(std::size_t pin, std::size_t count, CBuffer** buffers,
                                     std::size_t, void*) {
    const auto ref = camera::take_buffers<3>({buffers, count});
    // `ref` takes the buffers before this test, so an ignored frame gives them back too.
    if (pin != 0 || !enabled) return;
    PELLUM_CHECK_TEXT(PRE, "ref[0] != 0", ref[0]);
    PELLUM_CHECK_TEXT(PRE, "ref[1] != 0", ref[1]);
    PELLUM_CHECK_TEXT(PRE, "ref[2] != 0", ref[2]);
    // The address is checked and logged, but the contents aren't read.
    const void* const pCurrSetting = ref[2]->DataPointer();
    PELLUM_CHECK_TEXT(ASSERT, "pMetaData != 0", ref[0]->DataPointer() != nullptr);
    PELLUM_CHECK_TEXT(ASSERT, "pHostMetaData != 0", ref[1]->DataPointer() != nullptr);
    PELLUM_CHECK(ASSERT, pCurrSetting != 0);
    CLogger::Print("DHP %s buffers received %p\n", NameGet(), pCurrSetting);
    ProcessDepthHistProc();
}

void CDepthHistProc::ProcessDepthHistProc() {
    const HeldBuffer histogram = HeldBuffer::From(buffPool_[0]);
    // With the pool empty the frame goes without a histogram instead of waiting for one.
    if (!histogram) return;
    histogram->WriteBack();
    const bool posted = camera::post_buffers(outputPipe_[0], deliveredMessages_, {histogram.get()});
    PELLUM_CHECK_TEXT(ASSERT, "rc == 0", posted);
}
