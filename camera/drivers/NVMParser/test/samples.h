#pragma once
// Images for the tests and the benchmark, and a way to ask a parser everything. It is built for
// both processors.

#include "camera/drivers/NVMParser/CNVMParserBase.h"
#include "chip/devices/calibration/images.h"

namespace camera::test {

/// No two values near each other are equal, and all of them fit their codes.
chip::calibration::Sheet::Inventor distinct_values();

/// The newest revision of every block that a header knows.
chip::calibration::Image fullest_image(unsigned header);

struct Answers {
    /// Through every getter.
    void ask(CNVMParserBase& parser);
    /// A digest of the whole numbers among them.
    std::uint32_t digest(std::uint32_t so_far) const;

    std::uint32_t numbers[40];
    std::uint16_t words[9];
    std::uint8_t shading[660], revision, defects[2][CNVMParserBase::hermitListSize];
    sDualColorReCalData match;
    uCIspFPDCCoeff focus_pixels;
    sOisCalData ois;
    sApsCalData aps;
    sDistortionCalData distortion;
    sExtBaseCalData extrinsic;
};

/// Builds each parser over so many mutated, cut, random and blank images, and asks it everything;
/// `also` sees it before it is deleted. Returns the digest of all answers.
std::uint32_t parse_damaged_images(unsigned count, void (*also)(CNVMParserBase&) = nullptr);
/// What that gives for this many, on every processor.
inline constexpr unsigned digested_images = 2000;
inline constexpr std::uint32_t damaged_digest = 3527914932;

} // namespace camera::test
