#pragma once
// A white-balance core in front of the small scene, called as its filter would call it.

#include "camera/drivers/Algorithm/3A/test/SmallScene.h"
#include "camera/drivers/Algorithm/3A/test/bare.h"
#include "camera/drivers/Algorithm/3A/white_balance/CAWBAFEFISKE.h"

namespace awb::test {

/// The small scene with what only white balance reads: luma in pixel filters 1 and 2, and the
/// colour histogram. It works both out by itself, not with the core's plane.
class ColourScene : public aaa::test::SmallScene {
  public:
    /// A grey card under 1,000 lux of 6,500 K.
    ColourScene();

    /// Paints a linear sRGB colour, in which 1 reflects all light.
    void Paint(int left, int top, int columns, int rows, chip::Rgb colour);
    /// The 24 patches on a grey wall, two tiles by two each.
    void HangChart();
    /// Exposure follows at once, and reports the light.
    void SetLux(float level);
    void Shoot();

    static constexpr chip::Rgb greyCard = chip::grey(0.18f);
    static constexpr unsigned chartSkin = 1, chartRed = 14;
    static chip::Rgb ChartColour(unsigned patch);

  private:
    aaa::Random noise_{1};
};

/// A rig is too large for a small stack.
template <typename Core = CAWBAFEFISKE>
struct Rig {
    ColourScene scene;
    Core core{"AWB", nullptr, scene};
    sAWBMetaData result = {};
    sCIspMetaDataSharedAWB host = {};
    bool flashOn = false;
    aaa::test::Digest digest; ///< of all results so far

    /// The statistics that the scene has now.
    void Process() {
        const sAEMetaData& ae = scene.meta.ae;
        result = {};
        core.SetStats(scene.Stats());
        core.SetFlashStateForHistAWB(flashOn, ae.flashOffLux, ae.flashOffLuxLow,
                                     ae.flashOffLuxHigh);
        core.SetFrameRateForHistAWB(scene.meta.frameRate);
        core.SetMasterChannelFlag(scene.meta.masterCam);
        core.Process(scene.meta);
        core.GetMetaData(result, &host);
    }

    void Run(int frames = 1) {
        while (frames-- > 0) {
            scene.Shoot();
            Process();
            Digest();
        }
    }

    /// How many frames it took until the core called itself stable.
    int Settle(int limit = 300) {
        int frames = 0;
        do
            Run();
        while (++frames < limit && !result.stable);
        return frames;
    }

    /// With the histogram scheme, until the start-up is over.
    void StartHistogram() {
        core.SetScheme(AWB_SCHEME_2D_HISTOGRAM);
        Run(Stream::awbFrameCountMax);
        Settle();
    }

    /// One face, which is in focus.
    void ShowFace(int left, int top, int columns, int rows) {
        scene.Paint(left, top, columns, rows, scene.ChartColour(scene.chartSkin));
        sCIspFDProcDescr descr = {};
        descr.faceCount = 1;
        const sCIspFDProcFaceDescr face = scene.Face(left, top, columns, rows);
        core.SetFaceData(descr, &face);
    }

    void Digest() {
        digest.add(core.GetWhitePoint().x, core.GetWhitePoint().y);
        for (const u32 word : std::bit_cast<std::array<u32, sizeof(host) / 4>>(host))
            digest.add(word);
    }
};

/// Gives the core the configuration with which the statistics start.
void configure_front_end(CAWBAFE& core);

/// Masks that let only a band around the locus pass for grey, and tints: with these every step of
/// the estimator has work to do.
void load_grey_band(CAWBAFE& core);

/// Random tables, faces and statistics, then a reset and the grey card. Answers what went wrong, or
/// null.
const char* random_run(u64 seed, Rig<CAWBAFE>& rig);
const char* random_run(u64 seed, Rig<CAWBAFEFISKE>& rig);

} // namespace awb::test
