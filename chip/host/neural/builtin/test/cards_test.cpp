// What the networks see, computed by the engine's model without a firmware.

#include "chip/host/neural/builtin/networks.h"
#include "chip/host/neural/builtin/readings.h"
#include "chip/host/neural/builtin/samples.h"

#include <gmock/gmock.h>

namespace chip::builtin {
namespace {

using testing::FieldsAre, testing::_;

// The procedure has to be one less than the number of objects in the inputs.
Bytes run(eNexoNet slot, std::vector<Bytes> inputs, std::uint32_t procedure = 0) {
    return compute(procedure_of(slot, procedure), std::move(inputs));
}
// The surfaces are measured in pixels of the detector's input, and so is the Sighting that comes
// back.
Sighting face_in(const Surfaces& surfaces) {
    return strongest_face(run(NEXO_NET_Z415_FD2D, {paint(surfaces, face::input)}));
}
Sighting detection_in(const Surfaces& surfaces) {
    return strongest_detection(run(NEXO_NET_AICAM_SSD, {paint(surfaces, detection::input)}));
}
// Objects of one input lie back to back, each a full stride long as paint returns it, so appending
// is enough to make a batch.
void operator+=(Bytes& bytes, const Bytes& more) {
    bytes.insert(bytes.end(), more.begin(), more.end());
}

/// From a photograph of a cat: a letter for each of 16 levels, and a unit for each pixel.
Surfaces fur() {
    constexpr std::string_view rows[] = {
        "lnmlmkljlnmiilhjilmi", "lmmmnjmkmmjiklekkmnj", "mmknllmjnmjkmjckmool",
        "mljmmnjlonllmgfloonk", "kkkmnlhmoommlfhlpokj", "kikmnjkloolmkihmomjj",
        "jilmlklipnlmkkjnnnkl", "ijmjimklpmkkllmnnnkl", "jmlhimkomkiknlomnmln",
        "kmliilmnkigkmloolklm", "kmmihimljhfkkkppkjkk", "klkgeflkjigjjinnkhki",
        "ljiecfkiligeginljilh", "jijgegkhjhcagmokkmli", "hijgdijggfcdhmjjknkk",
        "ejkhhmfggcefijiimmml", "gjigjlgegcdikiiklimm", "ijjiklidhbfkkiknkhlk",
        "ikllmngfdaikjjmmkjji", "illlmmgiadjkhjmkkjji"};
    Surfaces pixels;
    for (float y = 0.5f; const std::string_view row : rows) {
        for (float x = 0.5f; const char letter : row) {
            // Letter 'a' is 0 and 'p' would be 1. The level is squared because paint takes the
            // square root of a colour, which brings the photograph's own level back.
            const float level = static_cast<float>(letter - 'a') / 15;
            pixels.push_back({Area::around(x++, y, 1, 1), grey(level * level)});
        }
        ++y;
    }
    return pixels;
}

TEST(BuiltinNetworks, ACardIsStrongestAtItsAnchor) {
    // Compared are the scale, the column, the row and the score. Here only the cell matters, and
    // the next test looks at the box.
    EXPECT_THAT(face_in(card_on_wall(105, 112, 80)), FieldsAre(0, 3, 3, testing::Gt(0), _, _, _));
    EXPECT_THAT(detection_in(card_on_wall(283.5f, 203.5f, 90)),
                FieldsAre(2, 8, 5, testing::Gt(0.55f), _, _, _));
}

TEST(BuiltinNetworks, BoxesFitCardsOfAnySizeAndPlace) {
    // CARDS in the environment asks for a longer run than the usual 8 cards. Use 2 or more,
    // because the sizes are spread over cards - 1 steps.
    const char* const wanted = std::getenv("CARDS");
    const int cards = wanted != nullptr ? std::atoi(wanted) : 8;
    // With a fixed seed, and a plain remainder in place of a library distribution, every run draws
    // the same cards. Both detectors draw from this one sequence, so a new or moved call changes
    // all the cards after it.
    std::mt19937 random(1);
    const auto between = [&](float from, float to) {
        return from + (to - from) * static_cast<float>(random() % 1000) / 1000;
    };
    const auto expect_found = [&](auto find, const Tensor& input, float smallest, float largest,
                                  float least_score, int card) {
        // Sizes grow by an equal factor and not by an equal amount. With 8 cards from 50 to 150,
        // card 3 is 50 * 3^(3/7), about 80 pixels.
        const float size = smallest * std::pow(largest / smallest, float(card) / float(cards - 1));
        // The centre keeps 0.63 of the card's size away from each edge of the input.
        const float x = between(0.63f * size, float(input.width) - 0.63f * size);
        const float y = between(0.63f * size, float(input.height) - 0.63f * size);
        // The tolerance grows with the card: at 80 pixels the centre may be 8 off, and the size
        // 13.6.
        const auto near = [&](float value, float share) {
            return testing::FloatNear(value, share * size);
        };
        const Sighting it = find(card_on_wall(x, y, size, card % 2 == 0));
        EXPECT_THAT(
            (std::tuple{it.score, it.x, it.y, it.size}),
            FieldsAre(testing::Gt(least_score), near(x, 0.1f), near(y, 0.1f), near(size, 0.17f)))
            << card;
    };
    for (int card = 0; card < cards; ++card) {
        expect_found(face_in, face::input, 50, 150, 0.03f, card);
        expect_found(detection_in, detection::input, 40, 350, 0.55f, card);
    }
}

TEST(BuiltinNetworks, OtherThingsAreNoCards) {
    Surfaces blank = subjects::wall() + subjects::face_card(0, 0, 0.25f);
    // The card was added after the wall, so this takes the last three surfaces of the card and
    // leaves the wall whole. What remains must no longer pass for a face.
    blank.resize(blank.size() - 3);
    // The empty list gives a picture that is 0 throughout.
    for (const Surfaces& it :
         {subjects::room(), subjects::wall() + subjects::colour_chart(), blank, Surfaces{}}) {
        const Bytes wide = paint(it, Area::around(0, 0, 1.2f, 0.9f), detection::input);
        EXPECT_LT(strongest_detection(run(NEXO_NET_AICAM_SSD, {wide})).score, 0.1f);
        // A face score is a byte divided by 255 and can be asked to be exactly 0. The scene
        // detector's score is a sigmoid, which only comes close to it, hence the limit of 0.1
        // above.
        const Bytes near = paint(it, Area::around(0, 0, 0.54f, 0.64f), face::input);
        EXPECT_EQ(strongest_face(run(NEXO_NET_Z415_FD2D, {near})).score, 0);
    }
    // The fur is 20 units square with its centre at 10, 10. This view takes its full height and
    // leaves 3.35 bare units on either side, while the one for the face detector takes the full
    // width and leaves bare strips above and below.
    const Bytes wide = paint(fur(), Area::around(10, 10, 26.7f, 20), detection::input);
    EXPECT_LT(strongest_detection(run(NEXO_NET_AICAM_SSD, {wide})).score, 0.1f);
    const Bytes near = paint(fur(), Area::around(10, 10, 20, 23.7f), face::input);
    EXPECT_EQ(strongest_face(run(NEXO_NET_Z415_FD2D, {near})).score, 0);
}

TEST(BuiltinNetworks, ClosedEyesShow) {
    // Channel 1 is the one for closed eyes, so its probability should be near 0 for an open pair.
    for (const bool open : {true, false}) {
        const Bytes crop = normalise(paint(card_on_wall(68, 60, 100, open), face_crop));
        EXPECT_NEAR(
            probability(run(NEXO_NET_Z415_AD, {crop}), attention::output, attention::scale, 1),
            open ? 0 : 1, 0.15);
    }
    // Every second of these has them closed.
    const Bytes result = run(NEXO_NET_KESTO_ATTR, sample_inputs(NEXO_NET_KESTO_ATTR, 9), 9);
    // The samples are of variant 0, so the object's index is also the number that chose its eyes:
    // odd ones are closed. Procedure 9 takes all ten objects at once.
    for (std::uint32_t object = 0; object < 10; ++object)
        for (const attributes::Output& eye : {attributes::blink_left, attributes::blink_right})
            EXPECT_NEAR(probability(result, eye.tensor, eye.scale, 1, object), object % 2, 0.1);
}

TEST(BuiltinNetworks, LandmarksMoveWithTheCard) {
    // One card in the middle and two shifted ones, so that landmarks fixed to the crop could not
    // pass.
    for (const auto& [x, y] : {std::pair{64.0f, 64.0f}, {72.0f, 56.0f}, {53.0f, 70.0f}}) {
        const Bytes result =
            run(NEXO_NET_Z415_LO, {normalise(paint(card_on_wall(x, y, face_in_crop), face_crop))});
        for (std::uint32_t n = 0; const landmarks::Point& point : landmarks::points) {
            // n moves on within this call, so the messages below show 1 for channel 0.
            const Peak it = peak(result, landmarks::output, n++);
            // A cell is 8 pixels wide and is judged by its middle: column 8 stands for pixel 68.
            // Up to 4 pixels of the 6 allowed are thus lost to the grid alone.
            EXPECT_NEAR(8 * it.column + 4, x + point.x * face_in_crop, 6) << n;
            EXPECT_NEAR(8 * it.row + 4, y + point.y * face_in_crop, 6) << n;
            EXPECT_GT(it.value, 0) << n;
        }
        // The peak is the largest value, so this holds channel 7 below -50 in every cell.
        EXPECT_LT(peak(result, landmarks::output, 7).value, -50);
    }
}

TEST(BuiltinNetworks, ACoveredLensShows) {
    // The left half has no surface and stays 0, which stands for the covered part.
    const Surfaces right_half{{Area{64, 0, 128, 128}}};
    const Bytes result = run(NEXO_NET_Z415_OD, {paint(right_half, obstruction::input)});
    // Reading along the diagonal tries every column and every row once. The edge at pixel 64 of
    // 128 lies between cells 15 and 16, and cell 15, right beside it, is already expected not to
    // be positive.
    for (std::uint32_t x = 0; x < 32; ++x)
        EXPECT_EQ(element(result, obstruction::output, x, x) > 0, x < 15) << x;
}

TEST(BuiltinNetworks, EachObjectPeaksWhereItHasMoved) {
    // All are multiples of 4, the distance in pixels between two cells of the scores, so each peak
    // falls exactly on a cell.
    constexpr int moves[5][2] = {{8, -12}, {0, 0}, {-44, 20}, {16, 44}, {-4, -32}};
    Bytes exemplars, instances;
    // Exemplar and instance of an object share one size, from 26 to 38 pixels, and differ in place
    // only.
    for (float size = 26; const auto& [dx, dy] : moves) {
        exemplars += paint(card_on_wall(32, 32, size), tracker::exemplar);
        instances += paint(card_on_wall(float(64 + dx), float(64 + dy), size), tracker::instance);
        size += 3;
    }
    // Both runs use procedure 4, for five objects, and the templates come out in the order of the
    // instances.
    const Bytes scores = run(NEXO_NET_KESTO_TRK_XCORR,
                             {instances, run(NEXO_NET_KESTO_TRK_EXEMPLAR, {exemplars}, 4)}, 4);
    // The first object written out: 11 + 8 / 4 = 13 and 11 - 12 / 4 = 8.
    EXPECT_THAT(peak(scores, tracker::scores), FieldsAre(13, 8, _));
    // The largest moves, -44 and 44, reach cells 0 and 22.
    for (std::uint32_t object = 0; const auto& [dx, dy] : moves)
        EXPECT_THAT(peak(scores, tracker::scores, 0, object++),
                    FieldsAre(11 + dx / 4, 11 + dy / 4, _));
}

TEST(BuiltinNetworks, ProgramsHaveTheirSizes) {
    // Generic buffers, TDs and their bytes; bytes of the last callable procedure's input and
    // output.
    constexpr std::uint32_t rows[][6] = {
        {0, 3, 76, 38'836, 65'536, 65'536},      {2, 3, 31, 15'796, 16'384, 128},
        {3, 3, 21, 10'676, 16'384, 8'192},       {4, 3, 52, 26'548, 1'089'536, 807'296},
        {5, 19, 108, 137'140, 81'920, 81'920},   {6, 28, 117, 139'700, 327'680, 7'360},
        {7, 21, 440, 317'364, 655'360, 104'704}, {8, 3, 19, 9'652, 16'384, 2'048},
    };
    for (const auto& row : rows) {
        // value() throws when a network has outgrown its budget, which fails the test.
        const NeuralProgram it = program_of(row[0]).value();
        const auto [input, output] = it.sizes[neural::link::slots[row[0]].last_procedure];
        // The generic part has 0x208 bytes before its buffers, which take 40 bytes each, and a TD
        // has 48 bytes of properties. The 117 TDs of slot 6 are those of nine procedures with 9 to
        // 17 each.
        EXPECT_THAT(row, testing::ElementsAre(_, (it.generic.size() - 0x208) / 40,
                                              it.td_properties.size() / 48, it.tds.size(), input,
                                              output));
    }
}

} // namespace
} // namespace chip::builtin
