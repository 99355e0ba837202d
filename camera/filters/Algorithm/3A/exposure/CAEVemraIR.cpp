#include "camera/filters/Algorithm/3A/exposure/AEChannelIR.h"

#include "pellum/make.h"

namespace {

template <auto method>
constexpr auto for_infrared = [](AEChannel& channel, auto&... arguments) {
    return (static_cast<AEChannelIR&>(channel).*method)(arguments...);
};

} // namespace

CAEVemraIR::CAEVemraIR(const char* name, CObject* parent, int priority, std::size_t channel,
                       eAEMultiChUseCase eUseCase)
    : CAEVemra(name, parent, priority, eUseCase) {
    PELLUM_CHECK(ASSERT, eUseCase == AE_MULTICH_IR);
    PELLUM_CHECK(ASSERT, ChannelInMF(channel));
    channel_ = pellum::create<AEChannelIR>("caeRec", *this, channel, coolDownTimer);
    records_[channel].reset(channel_);
    const SEMA signals[] = {patience_.Signal(), coolDownTimer.Signal()};
    Spawn(8192, std::size(signals), signals, true);
    Reset(channel, true);
}

void CAEVemraIR::Stopped() {
    channel_->Stopped();
    CAEVemra::Stopped();
}

void CAEVemraIR::BufferProcessor(std::size_t pin, std::size_t buffers, CBuffer** ref,
                                 std::size_t size, void* data) {
    switch (pin % CAE_INPUT_TOT) {
    case CAE_INPUT_GMC_DONE:
        channel_->Post(kvz::GMC_DONE);
        break;
    case CAE_INPUT_FACES:
        PELLUM_CHECK(ASSERT, buffers == 1 && ref[0] != 0);
        channel_->ProcessFDInput(HostBlock(ref[0]));
        break;
    default:
        return CAEVemra::BufferProcessor(pin, buffers, ref, size, data);
    }
    CAEBase::BufferProcessor(pin, buffers, ref, size, data);
}

int CAEVemraIR::CmdProcessor(std::size_t opcode, std::size_t size, std::size_t capacity,
                             void* arguments) {
    static constexpr camera::Handlers<101> handlers{
        Row<for_infrared<&AEChannelIR::CmdKVZStart>>(ae_command::KVZStart),
        Row<for_infrared<&AEChannelIR::CmdKVZStop>>(ae_command::KVZStop),
        Row<for_infrared<&AEChannelIR::CmdProjectorSequenceSet>>(
            ae_command::ProjectorRepeatParamsSet),
        Row<for_infrared<&AEChannelIR::CaptureStartInit>>(ae_vemra_command::CaptureStartInit),
    };
    if (const auto handler = handlers[opcode]) return Intake(handler, opcode, size, arguments);
    return CAEVemra::CmdProcessor(opcode, size, capacity, arguments);
}

int CAEVemraIR::SignalProcessor(SEMA semaphore) {
    if (semaphore != coolDownTimer.Signal()) return CAEVemra::SignalProcessor(semaphore);
    channel_->CoolDownDone();
    return 0;
}
