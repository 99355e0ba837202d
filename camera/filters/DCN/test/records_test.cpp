// Texts and records of the detectors, without a firmware.

#include "camera/filters/DCN/detector_logs.h"
#include "camera/filters/DCN/test_values.h"

#include <gtest/gtest.h>

#include <random>
#include <string>

namespace {

TEST(TestValues, FacesAndAttentionComeFromAText) {
    sCIspFwDetectorFace face = {};
    // The heading needs only to begin with the letters for a face, so FDX will do, and the empty
    // line in front is skipped.
    EXPECT_TRUE(test_values::read_face("\n// FDX\n100 200 50 60 0.75\n", face));
    EXPECT_EQ(std::tuple(face.boundingBox.x, face.boundingBox.height, face.boundingBox.score),
              std::tuple(100.0f, 60.0f, 0.75f));
    EXPECT_EQ(face.orientation, CISP_FW_DETECTOR_FACE_ORIENTATION_UP);
    // Four numbers are not enough: the score is missing.
    EXPECT_FALSE(test_values::read_face("// FD\n100 200 50 60", face));
    EXPECT_FALSE(test_values::read_face("// GLASS\n0.5\n", face));

    std::string landmarks = "// LANDMARK\n";
    for (int i = 0; i < 7; ++i)
        landmarks += std::to_string(i) + " -2.5 0.25\n";
    // A heading without numbers is fine, numbers without a heading are not, and unknown headings
    // are passed over with their text. Once numbers have begun, all of them are needed. The
    // landmarks' heading and each of their lines have 12 letters, so the first 60 hold four points
    // of seven.
    const struct {
        std::string text;
        bool isGood;
    } cases[] = {
        {"0.5\n", false},
        {"// GLASS\n", true},
        {"// COMMENT\nwhatever\n// ATTENTION\n0.5", true},
        {"// ANGLE\n1 2 3\n", false},
        {landmarks, true},
        {landmarks.substr(0, 60), false},
        {"// ATTENTION\n" + std::string(256, '1'), false},
        {"// ANGLE\n1 2 3 4\n// OCCLUSION\n1 2 3", false},
    };
    // All cases write into the same results, so what a good part has set is still there after a
    // later text fails. The fourth angle even comes from the last case, which is refused for its
    // occlusion.
    sCIspFwDetectorADResults results = {};
    for (const auto& [text, isGood] : cases)
        EXPECT_EQ(test_values::read_attention(text, results), isGood) << text;
    const sCIspFwDetectorADResult& it = results.results[0];
    EXPECT_EQ(std::tuple(it.hasAttn, it.attnScore, it.hasGlasses), std::tuple(1, 0.5f, 0));
    EXPECT_EQ(std::tuple(it.landmarks.points[6].x, it.landmarks.points[6].y), std::tuple(6, -2.5f));
    EXPECT_EQ(it.angles[3], 4);

    // The alphabet has exactly 32 letters, enough to form headings, numbers and line ends by
    // chance. Nothing is expected but that both readers come back.
    std::mt19937 random(1);
    for (int n = 0; n < 3000; ++n) {
        std::string text(random() % 1024, ' ');
        for (char& letter : text)
            letter = "// \n\nFDATTENTIONLANDMARK0123.- x"[random() % 32];
        test_values::read_attention(text, results);
        test_values::read_face(text, face);
    }
}

TEST(DetectorRecords, AreTheSameWithinAThousandth) {
    sCIspFwDetectorOdResults first = {}, second = {};
    // The scores differ by 0.0009, which is still the same. At 0.502 the difference is 0.002 and
    // counts.
    first.score = 0.5f, second.score = 0.5009f;
    EXPECT_EQ(compareODResult(first, second), 0);
    second.score = 0.502f;
    EXPECT_EQ(compareODResult(first, second), -2);
    sCIspFwDetectorADResults a = {}, b = {};
    EXPECT_EQ(compareADResult(a, b), 0);
    b.results[0].occlusion[11][11] = 1;
    EXPECT_EQ(compareADResult(a, b), -5);
    // The occlusion still differs too, but the landmarks are compared first, so their code is
    // returned.
    b.results[0].landmarks.points[6].score = 1;
    EXPECT_EQ(compareADResult(a, b), -3);
    // Both 0x30 and 0x101 have two bits set, and one name is given for each. A value without a
    // known bit gives N/A.
    EXPECT_STREQ(kvzEngagementStatusStrRepFirstMatch(0x30), "NoAttn");
    EXPECT_STREQ(kvzEngagementStatusStrRepFirstMatch(0x200), "N/A");
    EXPECT_STREQ(kvzEngagementStatusStrRepFirstMatch(0x101), "NoFace");
}

} // namespace
