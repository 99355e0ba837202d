#pragma once
// Tells whether the projector shows the code word that it should. It knows no framework, and needs
// no memory but its own. The calibration and the spots stay with the caller.
//
// Each of ten positions has a spot in 108 groups all over the picture. How much brighter than their
// surroundings they are makes one number for each position, and these are compared with the words.

#include "camera/records/depth/PCEDepthConfig.h"
#include "camera/records/depth/calibration.h"
#include "camera/records/depth/spots.h"

#include <array>
#include <optional>
#include <span>

/// A view of 16-bit pixels.
struct PPDImage {
    const std::uint16_t* data = nullptr;
    std::size_t width = 0, height = 0;
    std::size_t stride = 0;        ///< in bytes
    unsigned significantBits = 14; ///< of a camera's pixels

    std::size_t rowLength() const { return stride / sizeof(*data); }
    std::uint16_t at(std::size_t x, std::size_t y) const { return data[y * rowLength() + x]; }
};

/// Where to look: everywhere, about a face, or exactly there.
struct FaceRoi {
    enum Kind : std::uint32_t { NO_FACE, FACE, REGION };
    float left = 0, top = 0, width = 0, height = 0; ///< in pixels of the infrared picture
    std::uint32_t unused[3] = {};
    std::uint32_t kind = NO_FACE;
};

class ProbingPatternDetection {
  public:
    static constexpr const char* version = "1.51";

    enum Answer : int {
        NO_SPOTS = -1, ///< nobody has said where they are
        FOUND = 0,
        NOT_FOUND = 10,
        WEAK = 11,
        UNKNOWN_PROBING = 999,
    };
    static constexpr bool is_found(int answer) { return answer == 0 || answer == 1; }

    /// False: the file is wrong, and there are no spots.
    bool setSpotDB(const void* file, std::size_t size);
    /// False: it isn't one, and the one before stays.
    bool setPceCalib(const void* calibration, std::size_t size);

    /// `patternType` and `reference` choose the spots. The two maps are the engine's displacements.
    int detect(const PPDImage& ir, const PCEDepthConfig* config, std::uint32_t patternType,
               std::uint32_t reference, std::uint32_t probingType, const PPDImage& dx,
               const PPDImage& dy, const FaceRoi& face);

    /// The last picture's, by position.
    const std::array<double, spots::positions>& measurement() const { return measurement_; }

  private:
    static constexpr unsigned history_size = 100, history_needed = 50;

    struct History {
        std::optional<unsigned> deadPosition;
        unsigned count = 0, next = 0;
        std::array<std::array<float, spots::positions>, history_size> entries;
    };
    struct Region {
        float left, top, width, height;
    };
    struct Frame {
        const PPDImage &ir, &dx, &dy;
        Region region;
        unsigned spotLimit; ///< for each position
        double scale;       ///< from the infrared picture to the one that is processed
        int shiftX, shiftY;
    };
    struct Displacement {
        double x, y;
    };

    bool read(std::span<const std::byte> file);
    spots::Spot spotOf(unsigned position, unsigned group) const;
    std::optional<double> contrastOf(const Frame& frame, const spots::Spot& spot) const;
    std::optional<Displacement> displacementOf(const Frame& frame, double u, double v) const;
    bool isPlausible(double u, double v, double dx) const;
    bool measure(const Frame& frame, std::uint32_t probingType);
    bool doesMatchCodeWord(std::uint32_t probingType) const;
    bool tryDetectDeadEmitter(std::uint32_t probingType);
    void remember(History& history) const;

    /// Each list is a part of the caller's file.
    std::array<std::array<std::span<const std::byte>, spots::references_most>, spots::patterns_most>
        lists_;
    unsigned references_ = 0, groupSize_ = 0;
    std::array<std::uint32_t, spots::probing_types> expected_ = {};
    const sCIspCmdChTarsaCalibration* calibration_ = nullptr;

    std::span<const std::byte> list_;
    std::array<double, spots::positions> measurement_ = {};
    std::array<History, spots::probing_types> histories_;
};
