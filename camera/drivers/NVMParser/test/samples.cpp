/*
 * Writes calibration images with known contents, damages copies of them, and condenses what three
 * parsers answer into one number. parse_damaged_images() picks a sound image, damaged() mangles
 * it, Answers::ask() collects the getters' results, and Answers::digest() folds them into the
 * running total. One Dice with a fixed start makes all the random choices, so adding, removing or
 * reordering a roll changes the damage that follows and with it the digest.
 */
#include "camera/drivers/NVMParser/test/samples.h"

#include "camera/drivers/NVMParser/legacy/CNVMParserV6.h"
#include "camera/drivers/NVMParser/legacy/CNVMParserY37V1.h"
#include "camera/drivers/NVMParser/sectioned/CNVMParserDualCamera.h"

#include <cstring>
#include <memory>

namespace camera::test {

using namespace chip::calibration;

namespace {

Image invented(Identity identity, const Revisions& revisions) {
    const auto module = std::make_unique<Module>();
    module->identity = identity;
    // The optional parts are made present here, so that the revisions which store them have
    // something to write.
    module->colour_override.emplace();
    module->stabiliser.is_fine = true;
    module->stabiliser.later_centre.emplace();
    module->stabiliser.later_fudge_factor = 1;
    module->poses.model = 1;
    return revisions.header == 0 ? y37_image(*module, false, distinct_values())
                                 : image_with_header(*module, revisions, distinct_values());
}

/// One generation of the legacy layout.
Revisions generation(unsigned build, unsigned colour, unsigned focus_sensor, unsigned stabiliser,
                     unsigned later_stabiliser, unsigned distortion) {
    // `build` also sets the dual header and the extrinsic block, and `colour` the colour match.
    return {.dual_header = build,
            .build = build,
            .group_build = 1,
            .colour = colour,
            .colour_match = colour,
            .shading = 1,
            .focus_sensor = focus_sensor,
            .stabiliser = stabiliser,
            .later_stabiliser = later_stabiliser,
            .distortion = distortion,
            .extrinsic = build};
}

struct Dice {
    // A linear congruential generator that relies on unsigned wrap at 64 bits. The shift drops the
    // low bits, whose periods are short, and the remainder gives 0 to sides - 1, so `sides` must
    // not be zero. Unlike the standard distributions, it gives the same sequence with any library.
    std::uint32_t operator()(std::size_t sides) {
        state = state * 6364136223846793005u + 1442695040888963407u;
        return static_cast<std::uint32_t>((state >> 33) % sides);
    }
    std::uint64_t state = 1;
};

Image damaged(const Image& sound, Dice& dice) {
    Image image = sound;
    const auto any_byte = [&] { return static_cast<std::uint8_t>(dice(256)); };
    // Of 32 ways, 0 blanks the image, 1 makes it all random, 2 keeps just the first 64 bytes, and
    // 28 to 31 cut it short at the end. The others rely on the blows alone.
    const unsigned way = dice(32);
    if (way == 0) std::ranges::fill(image, dice(2) * 0xFF);
    if (way == 1) std::ranges::generate(image, any_byte);
    if (way == 2) std::generate(image.begin() + 64, image.end(), any_byte);

    // Where it hurts most: the offsets, the build information, and the revision behind an offset.
    constexpr std::uint8_t projects[] = {23, 24, 25, 26, 35, 36, 40, 44, 53, 54};
    for (unsigned blows = way == 0 ? 0 : dice(6); blows-- > 0;) {
        // A quarter of the blows pick an even offset from 1008 to 1022, the rest one from 0 to 44.
        // The image must therefore hold at least 1024 bytes.
        const std::size_t field = dice(4) == 0 ? 1008 + 2 * dice(8) : 2 * dice(23);
        // Read anew for each blow, so an offset changed by an earlier blow leads this one
        // elsewhere. The remainder keeps the index inside the image.
        const std::size_t block = nvm::Bytes(std::span(image)).word(field) % image.size();
        const std::size_t build = image[6];
        switch (dice(6)) {
        case 0:
            // Falls through, so this case changes both bytes of the word and the next one only the
            // first.
            image[field + 1] = dice(2) ? 0x0F : any_byte();
            [[fallthrough]];
        case 1:
            image[field] = any_byte();
            break;
        case 2:
            // Half the time the byte becomes a number below 20, which can pass for a real revision
            // and lead a parser further in than a random byte would.
            image[block] = dice(2) ? static_cast<std::uint8_t>(dice(20)) : any_byte();
            break;
        case 3:
            image[build + 2] = projects[dice(std::size(projects))];
            break;
        case 4:
            // The right side of an assignment is evaluated first, so the value is rolled before
            // the index.
            image[build + dice(8)] = any_byte();
            break;
        default:
            // Up to seven bytes in a row. The start may lie beyond the image's end, hence the test
            // of `at` before each write.
            for (std::size_t at = block + dice(360), n = dice(8); n-- > 0 && at < image.size();)
                image[at++] = dice(2) ? any_byte() : dice(2) ? 0 : 0xFF;
        }
    }
    // A copy of the exact size, so that the sanitizer sees a step beyond it.
    return {image.begin(), way >= 28 ? image.begin() + 1 + dice(image.size()) : image.end()};
}

} // namespace

Sheet::Inventor distinct_values() {
    // The count lives in the closure, so each call of distinct_values() starts the same series
    // again.
    return [count = 0u](const Code& code) mutable -> double {
        const double sign = ++count % 3 == 0 ? -1 : 1;
        // Stays within 250/256 of the base, on either side: the third code gets base - 3/256.
        if (code.form == Code::sign_and_magnitude) return code.base + sign * (count % 251) / 256;
        if (code.form == Code::real) return code.scale * sign * (count % 1000 + 8.3) / 8;
        if (code.form == Code::integer) return code.base + code.scale * sign * (count % 700 + 300);
        // The remainder plus one is never zero, which a test could mistake for a field that nobody
        // wrote.
        if (code.bytes == 1) return code.scale < 1 ? count % 7 + 1 : count % 255 + 1;
        // The factor runs from 260, too big for one byte, to 199 * 19 + 260 = 4041, which fits 12
        // bits. Times 4001 that is at most 16168041, still below 2^24, so three bytes hold it
        // before scaling.
        return code.scale * (count % 200 * 19 + 260) * (code.bytes > 2 ? 4001 : 1);
    };
}

Image fullest_image(unsigned header) {
    Revisions all = {.header = header,
                     .build = 1,
                     .group_build = 3,
                     .colour = 1,
                     .colour_override = 1,
                     .colour_match = 1,
                     .shading = 3,
                     .focus_sensor = 18,
                     .stabiliser = 9,
                     .later_stabiliser = 4,
                     .distortion = 9,
                     .extrinsic = header == 2 ? 7u : 3u,
                     .focus_pixel_correction = 1,
                     .defects = 1};
    if (header == 1) {
        // Replaces the whole record, so what differs from a plain generation has to be set after
        // it.
        all = generation(2, 3, 16, 6, 4, 5);
        all.dual_header = 3;
        all.colour_override = 2;
        all.shading = 33;
        all.focus_pixel_correction = 1;
    }
    return invented({.project = header == 1 ? 36u : 54u, .version = 16, .build = 0x30}, all);
}

void Answers::ask(CNVMParserBase& parser) {
    // One Answers serves many parsers. Without the clearing, a field that a parser leaves alone
    // would carry the previous parser's value into the digest.
    std::memset(static_cast<void*>(this), 0, sizeof *this);
    // The build items come first and the 18 answers below follow them. Together they must stay
    // under index 38, because GetFPDCCoeffs() gets the last two slots.
    std::uint32_t* next = numbers;
    for (unsigned item = 0; item < static_cast<unsigned>(nvm::BuildItem::count); ++item)
        *next++ = parser.GetBuildInfo(static_cast<nvm::BuildItem>(item));
    // A braced list is evaluated from left to right, so the getters run in this order, and all of
    // them before the first answer is stored.
    for (const std::size_t answer : std::initializer_list<std::size_t>{
             parser.GetABSColorCal(words, words + 1, words + 2, words + 3),
             parser.GetAFLimits(words + 4, words + 5),
             parser.GetAFPeakLimits(words + 6, words + 7, words + 8),
             parser.GetDualColorReCalData(&match), parser.GetLSC(shading),
             parser.GetLSCRevision(&revision), parser.GetFocusPixelGainMap().size(),
             parser.GetFocusPixelXtalk().size(), parser.GetFocusPixelXtalkAddress(),
             parser.GetFPDCCoeffs(&numbers[38], &focus_pixels, &numbers[39]),
             parser.GetOISCalData(&ois), parser.GetAPSCalData(&aps),
             parser.GetDistortionCalData(&distortion), parser.GetExtBaseCalData(&extrinsic),
             parser.GetD50HermitDefectCount(), parser.GetDarkHermitDefectCount(),
             parser.GetD50HermitDefecList(defects[0]), parser.GetDarkHermitDefecList(defects[1])})
        *next++ = static_cast<std::uint32_t>(answer);
}

std::uint32_t Answers::digest(std::uint32_t so_far) const {
    const auto add = [&](const auto&... fields) {
        for (const auto bytes :
             {std::span<const std::byte>(std::as_bytes(std::span(&fields, 1)))...})
            for (const std::byte byte : bytes)
                so_far = (so_far ^ static_cast<std::uint32_t>(byte)) * 16777619;
    };
    add(numbers, words, shading, revision, defects, match.Mode, match.D50RG, focus_pixels.words,
        distortion.version, extrinsic.version);
    // Fields are named one by one because the records also hold floating-point values, whose last
    // bits may differ between processors.
    add(ois.flags, ois.hToMicrons, ois.emCoupling, ois.neutralHallPosition, ois.micronsToB,
        ois.hardStop, ois.contactHardStop, ois.signHx, ois.controllerVersion);
    add(aps.ApsControllerVersion, aps.AFCalTempInfInt, aps.AFCalTempMacroInt, aps.EFL,
        aps.pflInfinityPosition, aps.linear_zLaser_BottomLin, aps.linear_zLaser_TopLin,
        aps.AFCalDAC);
    return so_far;
}

std::uint32_t parse_damaged_images(unsigned count, void (*also)(CNVMParserBase&)) {
    const Identity tele = {.project = 24, .version = 14, .build = 0x42};
    // The order matters: the rolls index this array, and the extra sections below come from its
    // first three images.
    const Image sound[] = {fullest_image(1),
                           fullest_image(2),
                           fullest_image(3),
                           invented({.build = 'P'}, {.header = 0}),
                           invented({.project = 23, .build = 0x41}, generation(1, 1, 1, 1, 1, 1)),
                           invented({.project = 26, .build = 0x30}, generation(2, 2, 3, 3, 2, 2)),
                           invented(tele, generation(2, 2, 5, 3, 3, 5)),
                           invented(tele, generation(2, 3, 6, 4, 4, 5))};
    const auto answers = std::make_unique<Answers>();
    std::uint32_t digest = 0;
    // Takes ownership of the parser and deletes it after the last question.
    const auto examine = [&](CNVMParserBase* parser) {
        answers->ask(*parser);
        digest = answers->digest(digest);
        if (also != nullptr) also(*parser);
        delete parser;
    };
    for (Dice dice; count-- > 0;) {
        Image image = damaged(sound[dice(std::size(sound))], dice);
        // All three parsers get the same image, whichever layout it was written in, so each also
        // meets layouts that aren't its own.
        examine(new CNVMParserV6("NVM", nullptr, image));
        examine(new CNVMParserY37V1("NVM", nullptr, image));
        auto* const parser = new CNVMParserDualCamera("NVM", nullptr, image);
        // About one image in 16 is followed by up to 23 more damaged ones, given to the same
        // parser, so that it also has to cope with repeated data.
        for (unsigned more = dice(16) == 0 ? dice(24) : 0; more-- > 0;)
            parser->ParseSyscfgData(damaged(sound[dice(3)], dice));
        examine(parser);
    }
    return digest;
}

} // namespace camera::test
