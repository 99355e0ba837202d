#pragma once
// A statistics filter behind a camera, set up as the controller does it, with the caller in the
// place of exposure, focus and white balance. For the demonstration, the benchmark and the tests.

#include "camera/filters/FESTAT/CFEStatFiske.h"
#include "camera/filters/IC/demo/RawCamera.h"

class Meter : public CObject {
  public:
    struct Colour {
        double red, green, blue;
    };
    /// One frame's statistics. Means are those of pixel filter 0, which lets everything pass.
    struct Reading {
        RawCamera::Frame frame; ///< without its pixels
        HeldBuffer buffer;      ///< none: the record lies in the host's metadata
        const _FE_3A_Stats_Fiske* record = nullptr;

        explicit operator bool() const { return record != nullptr; }
        const _FE_3A_Stats_Fiske* operator->() const { return record; }
        Colour tile(unsigned x, unsigned y) const;
        Colour window(unsigned id) const;
        /// What the first filter over Bayer luma finds in a thousand quads.
        double sharpness(unsigned id) const;
        std::span<const std::uint32_t> histogram(unsigned component) const;
        std::span<const std::uint32_t> colour_histogram() const;
        std::span<const std::uint32_t> row_sums() const;
    };
    static constexpr unsigned tiles = 16;

    /// `owner` is the channel whose engine it uses. Another than the camera's is borrowed.
    Meter(RawCamera& camera, std::size_t owner);
    ~Meter() override; ///< stopped, and with all readings let go

    /// The constructor does it, too; again for another `settings`.
    void Configure();
    /// Tiles, histograms, sums, dense focus tiles and window 0 cover this area.
    void Cover(const sBTRect& area);
    void FocusOn(int window, const sBTRect& area);
    /// Both leave the camera to the caller. The buffers fit what has been asked for until the
    /// start.
    int Start(eBankOpMode banks = BANK_OP_MODE_SINGLE);
    int Stop();

    /// Empty when none comes within so many milliseconds. The camera's own frames are let go,
    /// unless `keepsFrames`.
    Reading Next(int timeout = 200);
    /// The last of so many frames that begin from now on.
    Reading After(int frames);
    bool PoolIsFull() const;

    RawCamera& camera;
    CFEStatFiske filter;
    CPipe input{"ICStatOut", nullptr, 4};
    bool keepsFrames = false;
    /// Takes what is configured; if not the filter itself, then one that passes it on.
    CFEStat* settings = &filter;

  private:
    static constexpr std::size_t buffers = 13; // one more than the camera has metadata
    eCICOutput Pin() const { return borrowed_ ? CIC_OUTPUT_STAT1 : CIC_OUTPUT_STAT0; }

    const bool borrowed_;
    CPipe outputs_[3] = {
        {"AE", nullptr, buffers}, {"AF", nullptr, buffers}, {"AWB", nullptr, buffers}};
    CBufferPoolStatic* pool_ = nullptr;
    void* memory_ = nullptr;
};
