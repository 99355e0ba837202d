/*
 * Declares the tone curve filter, its outputs and pool, and the eight commands it adds to the
 * shared ones. A public method packs its arguments into a command and sends it; CmdProcessor finds
 * the private handler, which reads or changes the generator or a flag that later frames use. Four
 * of the commands have a method here; the others, such as ManualControlSet, are sent through
 * tone_curve_command.
 */
#pragma once
// A channel's global tone curve. Algorithm control sends each frame's histograms with a request,
// and gets a curve back if it has changed; exposure learns how much room the highlights need. It
// starts suspended.
//
// The public methods are commands for other tasks. Its properties are those of the HDR ratio.

#include "camera/bases/CAFilterBase.h"
#include "camera/bases/HeldBuffer.h"
#include "camera/drivers/Algorithm/ToneCurve/CToneCurveDrv.h"

#include <memory>
#include <optional>

// Declared only, which is enough for the unique_ptr member as long as the constructor and
// destructor stay in the source file.
class CAEHdrExposureRatio;
struct sMetaData;

enum eCToneCurveOutput : std::uint32_t {
    // Curves with their sToneCurveExtraInfo, or that alone when a flash capture's pass gets no new
    // curve.
    CTONECURVE_OUTPUT_0,
    CTONECURVE_OUTPUT_1, ///< the HDR ratio
};
// A frame takes a buffer from it even if no curve goes out, because the HDR ratio search reads the
// record.
enum eCToneCurvePool : std::uint32_t { CTONECURVE_POOL_0 };

namespace tone_curve_command {

using camera::Answer;
template <typename... Arguments>
using Command = camera::NowCommand<Arguments...>;

// The numbers index the table in CmdProcessor, so each must differ from the others and from those
// of the shared Commands.
inline constexpr Command<ToneCurveParams> CurveParamSet{6};
inline constexpr Command<Answer<ToneCurveParams>> CurveParamGet{7};
inline constexpr Command<bool> ManualControlSet{8};
// Carries pointers, not tables: what they point to must stay valid until the handler has read it.
inline constexpr Command<eToneCurveParam, const sToneCurveLuxAdapationTable*,
                         const sToneCurveLuxAdapationTableBias*>
    LuxAdaptationTableSet{9};
inline constexpr Command<eToneCurveParam, sToneCurveLuxAdapationTable*,
                         sToneCurveLuxAdapationTableBias*>
    LuxAdaptationTableGet{10};
inline constexpr Command<eLuxScale> LuxAdaptationTableLuxScaleSet{11};
inline constexpr Command<Answer<eLuxScale>> LuxAdaptationTableLuxScaleGet{12};
inline constexpr Command<bool> HistogramOutputEnable{13};

} // namespace tone_curve_command

class CToneCurve final : public CAFilterBase {
  public:
    CToneCurve(const char* name, CObject* parent, int priority);
    ~CToneCurve() override;

    // The true goes into the command's head, whose now flag CmdProcessor hands to commands_ with
    // the arguments.
    int CurveParamSet(const ToneCurveParams& params) {
        return tone_curve_command::CurveParamSet.send(*this, {true}, params);
    }
    int CurveParamGet(ToneCurveParams* params) {
        return tone_curve_command::CurveParamGet.send(*this, {true}, params);
    }
    int LuxAdaptationTableSet(eToneCurveParam param, const sToneCurveLuxAdapationTable* table,
                              const sToneCurveLuxAdapationTableBias* bias) {
        return tone_curve_command::LuxAdaptationTableSet.send(*this, {true}, param, table, bias);
    }
    int HistogramOutputEnable(bool enable) {
        return tone_curve_command::HistogramOutputEnable.send(*this, {true}, enable);
    }

    void Started() override;
    void BufferProcessor(std::size_t pin, std::size_t count, CBuffer** buffers, std::size_t size,
                         void* extra) override;
    int CmdProcessor(std::size_t opcode, std::size_t size, std::size_t, void* arguments) override;
    using CObject::Info;
    int Info() const override;

  private:
    using Head = camera::NowHead;

    /// False: none is due, or the last one still fits.
    bool MakeCurve(const sRGBHistStats& stats, const sMetaData& meta, const HostBlock& host,
                   const sToneCurveRequest& request);
    static ToneCurveParams RecordedParams(const HostBlock& host);
    void Report(const sRGBHistStats& stats, const sMetaData& meta, const HostBlock& host,
                sToneCurveMetaData& record) const;
    // Null tells the receiver that this frame brings no new curve.
    void PostCurve(CBuffer* curve, const sMetaData& meta);
    void SearchHdrRatio(const sRGBHistStats& stats, const sMetaData& meta,
                        const sToneCurveMetaData& record);

    // Leaves sequence_, the suspended state and the host's parameters for replays as they are.
    void CmdReset(const Head&) {
        generator_.Reset();
        manualControl_ = false;
    }
    // Frames are still worked on and reported, but no curve is posted and sequence_ stands still.
    void CmdUpdateSuspend(const Head&) { bUpdateSuspended_ = true; }
    void CmdUpdateResume(const Head&);
    void CmdPropertyWrite(const Head&, std::uint32_t id, std::uint32_t value);
    void CmdPropertyRead(const Head&, std::uint32_t id, std::uint32_t& value);
    // 0 is raised to 1; 3 stays 3.
    void CmdProcessFreqSet(const Head&, std::uint16_t freq) {
        processFreq_ = std::max<std::uint16_t>(freq, 1);
    }
    void CmdCurveParamSet(const Head&, const ToneCurveParams& params);
    // Asks the generator, not hostParams_, so after a replay the answer can be the recorded
    // parameters.
    void CmdCurveParamGet(const Head&, ToneCurveParams& params) {
        params = generator_.GetCurveParam();
    }
    // Takes effect with the next frame, when MakeCurve hands it to the generator. A replay counts
    // as manual whatever this says.
    void CmdManualControlSet(const Head&, bool manual) { manualControl_ = manual; }
    void CmdLuxAdaptationTableSet(const Head&, eToneCurveParam param,
                                  const sToneCurveLuxAdapationTable* table,
                                  const sToneCurveLuxAdapationTableBias* bias);
    void CmdLuxAdaptationTableGet(const Head&, eToneCurveParam param,
                                  sToneCurveLuxAdapationTable* table,
                                  sToneCurveLuxAdapationTableBias* bias);
    void CmdLuxAdaptationTableLuxScaleSet(const Head&, eLuxScale scale) {
        generator_.SetLuxAdaptationTableLuxScale(scale);
    }
    void CmdLuxAdaptationTableLuxScaleGet(const Head&, eLuxScale& scale) {
        scale = generator_.GetLuxAdaptationTableLuxScale();
    }
    // Read by Report, so it holds from the next report on.
    void CmdHistOutputEnable(const Head&, bool enable) { histogramOutput_ = enable; }

    // Keeps its state from frame to frame: MakeCurve feeds it, Report reads it, and commands
    // adjust it directly.
    CToneCurveDrv generator_;
    std::unique_ptr<CAEHdrExposureRatio> pHDRRatioDrv;
    std::uint16_t sequence_ = 0; ///< of the last curve: no other is made until a request names it
    // firstFrame_ lets the next request set sequence_. reinitialising_ remembers that the last
    // frame asked for a fresh start or had the strobe on, which makes a following frame with no
    // such request start from ambient light.
    bool firstFrame_ = true, reinitialising_ = false;
    bool freeRunning_ = true; ///< otherwise a curve has to be forced
    // manualControl_ is the host's own choice, kept apart from the generator's setting so that a
    // replay can override that and the next frame restore it.
    bool histogramOutput_ = false, manualControl_ = false;
    std::optional<ToneCurveParams> hostParams_; ///< for replays, in place of the recorded ones
    std::uint16_t heldLux_ = 100;               ///< from before the flash
};
