// The three ways to a record: a frame, a new crop, a replay.

#include "camera/filters/Algorithm/LensShading/CLSC.h"

#include "camera/bases/intake.h"
#include "camera/bases/post.h"
#include "camera/common/trace.h"
#include "camera/drivers/Algorithm/LensShading/Shader.h"
#include "camera/filters/Algorithm/LensShading/recorded.h"
#include "camera/records/frame_info.h"
#include "camera/records/metadata.h"
#include "pellum/check.h"
#include "pellum/make.h"

CLSC::CLSC(const char* name, CObject* parent, int priority)
    : CAFilterBase(name, parent, priority, 2, 1, 1),
      shader_(pellum::create<lsc::Shader>("pLS != 0")) {
    // Called in the body because it reads shader_ and the members with default initialisers, so
    // they have to be there first.
    Initialization();
}

// Defined here, where Shader is a complete type. The header only declares it, and unique_ptr can't
// delete an incomplete type.
CLSC::~CLSC() = default;

// Begins state_ anew from the settings now in force. The settings live in members of their own, so
// what commands have set outlives a restart, and settingCounter_ runs on as well.
void CLSC::Initialization() {
    state_ = lsc::initial_state(shader_->als.Method());
    state_.alsOn = shader_->als.IsEnabled();
    state_.modulationEnable = modulation_.enabled;
    state_.modulationSuspend = modulation_.suspended;
    state_.modulationMode = modulationMode_;
    state_.split = split_;
    state_.normSelect = normSelect_;
}

// The state is renewed before the base class is told, so that the first record after a start
// doesn't go on from the last run.
void CLSC::Started() {
    Initialization();
    CIOObject::Started();
}

int CLSC::Info() const {
    CAFilterBase::Info();
    return Outputter()("  settingCounter %d\n", settingCounter_);
}

void CLSC::BufferProcessor(std::size_t, std::size_t count, CBuffer** buffers, std::size_t size,
                           void* extra) {
    const auto [metaData, inForce] = camera::take_buffers<2>({buffers, count});
    if (!enabled_ || !shader_->IsReady()) return;
    const auto* const meta = metaData.as<sMetaData>();
    const auto* const current = inForce.as<sLensShadingMeta>();
    PELLUM_CHECK_TEXT(PRE, "ref[0] != 0", meta != nullptr, return );
    PELLUM_CHECK_TEXT(PRE, "ref[1] != 0", current != nullptr, return );

    // The chromaticity isn't computed here. It is handed on from the record in force, and
    // Publish() copies it into the next one.
    std::ranges::copy(current->chromaticity, chromaticity_);
    const sLensShadingLayout& layout = current->baseProfile.layout;
    // Only sets the flag. Publish() clears it once a record carries it, so a change isn't lost
    // when this frame finds no free buffer.
    if (layout.binningH != shader_->Crop().binningH || layout.binningV != shader_->Crop().binningV)
        binningChanged_ = true;
    sLsConfigMeta frame = lsc::frame_of(*meta);
    // The size is tested first: with no extra information there is no frame count to read, and the
    // frame doesn't count as the first.
    frame.first = size != 0 && camera::take_extra<sFrameExtraInfo>(size, extra).frameCount == 0;
    ProcessLSC(frame, false);
}

// Makes the record for one frame. With replay, the method and the enable come from state_, which
// the caller has loaded, and not from the live settings in shader_.
void CLSC::ProcessLSC(const sLsConfigMeta& frame, bool replay) {
    constexpr u32 print_modulation = 1 << 4;
    // Taken before anything moves on. If the pool is empty, neither the modulation nor the
    // temperature makes a step, and a pending normalisation stays pending.
    const HeldBuffer record = RecordGet();
    // The capture filter waits for an answer before it sends the next frame.
    if (!record) return Post(nullptr);

    if (std::exchange(normalisationPending_, false)) {
        state_.split = split_;
        state_.normSelect = normSelect_;
    }
    // Step() is called even with adaptation off. Its answer counts only for polynomials: when it
    // is false, they give alsOn = 0, while profiles follow the enable alone.
    const bool modulates =
        modulation_.Step(frame, replay, modulationMode_, debugFlags_ & print_modulation, state_);
    // Polynomials need the modulation; profiles go on without it.
    const auto method = replay ? state_.als2.method : shader_->als.Method();
    state_.alsOn = (replay ? state_.alsOn != 0 : shader_->als.IsEnabled()) &&
                   (modulates || method == CISP_ALS_METHOD_PROFILES);
    // A replay mustn't move the temperature that the live stream is following.
    if (state_.alsOn && !replay) shader_->als.UpdateT(frame.lux, frame.awbStable, state_.cct);
    TracePoint(KTRACE_EVENT_B_ALS);
    Publish(record, frame.crop, replay);
    TracePoint(KTRACE_EVENT_E_ALS);
}

// Makes a record without waiting for a frame. The modulation isn't stepped, so the values of the
// last record still hold. normalisationPending_ may stay set: the next frame then just stores the
// same two settings again.
void CLSC::GenerateLS4CroppedImage() {
    state_.alsOn = shader_->als.IsEnabled();
    state_.split = split_;
    state_.normSelect = normSelect_;
    binningChanged_ = true;

    // Without a buffer, the next frame's record is the first with this crop.
    const HeldBuffer record = RecordGet();
    // No frame has asked for this record, so no empty answer is posted, unlike in ProcessLSC().
    if (!record) return;
    TracePoint(KTRACE_EVENT_B_LSProfile);
    Publish(record, shader_->Crop().fesCrop, false);
    TracePoint(KTRACE_EVENT_E_LSProfile);
}

// Lends state_ and the shader's adaptation to one past frame, then puts the live ones back. The
// state comes from the given record, else from the host's block, else it is the initial one.
void CLSC::CmdLSCRawReprocessConfigure(const Head&, CBuffer* metaData, CBuffer* hostMetaData,
                                       CBuffer* record) {
    if (!enabled_ || !shader_->IsReady()) return;
    const HostBlock host(hostMetaData);
    const auto* const meta = HeldBuffer::Share(metaData).as<sMetaData>();
    const auto* const recorded = HeldBuffer::Share(record).as<sLensShadingMeta>();

    // The streams to come go on from where the last one was.
    const sLSCState live = state_;
    // A pending change is hidden for the time of the replay. Otherwise ProcessLSC() would write
    // today's split and normSelect over the replayed ones.
    const bool adapts = shader_->als.IsEnabled(),
               pending = std::exchange(normalisationPending_, false);
    const eCIspALSMethod method = shader_->als.Method();
    if (recorded != nullptr) {
        state_ = recorded->state;
    } else if (const std::optional state = lsc::state_of(host)) {
        state_ = *state;
        shader_->als.SetEnable(state_.alsOn != 0, state_.als2.method);
    } else {
        state_ = lsc::initial_state(shader_->als.Method());
    }
    // The host's description of the frame goes before the metadata. With neither, a default one is
    // used.
    ProcessLSC(
        lsc::frame_of(host).value_or(meta != nullptr ? lsc::frame_of(*meta) : sLsConfigMeta{}),
        true);
    shader_->als.SetEnable(adapts, method);
    state_ = live;
    normalisationPending_ = pending;
}

// Gives a buffer only if it can be seen as a sLensShadingMeta. Publish() relies on that and
// doesn't test again.
HeldBuffer CLSC::RecordGet() {
    CBufferPool* const pool = buffPool_[CLSC_POOL_0];
    HeldBuffer record = HeldBuffer::From(pool);
    if (record.as<sLensShadingMeta>() != nullptr) return record;
    if (pool != nullptr)
        PELLUM_MESSAGE(DbgLevelGet(), "%s: LSC buffer unavailable %zu / %zu", NameGet(),
                       std::size_t(pool->BufferInPoolGet()), pool->BufferSizeGet());
    return {};
}

void CLSC::Publish(const HeldBuffer& buffer, const sBTRect& crop, bool replay) {
    sLensShadingMeta& record = *buffer.as<sLensShadingMeta>();
    // A replay keeps the als2 state it was given. A live record takes it from the shader, and both
    // do so before state_ is copied into the record.
    if (!replay) state_.als2 = shader_->als.getALS2state();
    record.state = state_;
    std::ranges::copy(chromaticity_, record.chromaticity);
    shader_->Make(record, replay ? lsc::Shader::Light::recorded : lsc::Shader::Light::now);
    record.settingCounter = ++settingCounter_;
    record.binningChanged = std::exchange(binningChanged_, false);
    record.crop = crop;
    // Has to come after the last field is filled in and before Post() hands the buffer over.
    buffer->WriteBack();
    Post(buffer.get());
}

/// The pipe holds one record. One that hasn't been fetched is out of date now.
void CLSC::Post(CBuffer* record) {
    CPipe* const pipe = outputPipe_[CLSC_OUTPUT_0];
    // An empty answer that doesn't fit is given up here, so it doesn't push a real record out of
    // the pipe.
    if (camera::post_buffers(pipe, deliveredMessages_, {record}, settingCounter_) ||
        record == nullptr)
        return;
    const HeldBuffer older = camera::drop_oldest(*pipe);
    // The dropped record may have been the one to announce new binning. Its flag is merged into
    // the newer: true in the old and false in the new gives true.
    if (const auto* const it = older.as<sLensShadingMeta>())
        static_cast<sLensShadingMeta*>(record->DataPointer())->binningChanged |= it->binningChanged;
    camera::post_buffers(pipe, deliveredMessages_, {record}, settingCounter_);
}
