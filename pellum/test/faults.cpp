/*
 * Commits a table's fault in a firmware of its own and compares the stop text: the check's on
 * strict images, an empty one on the others.
 */
#include "pellum/test/faults.h"

#include "pellum/profile.h"
#include "pellum/test/firmware.h"

#include <gmock/gmock.h>

namespace pellum::test {

TEST_P(Faults, StopStrictImagesOnly) {
    const std::string text = stop_of(GetParam().commit);
    EXPECT_EQ(text, profile.strict ? GetParam().text : "") << log();
    if (!profile.strict) return;
    EXPECT_THAT(log(), testing::ContainsRegex("(ASSERT|CONDITION): /(pellum|camera)/.*(cpp|h), "));
}

} // namespace pellum::test
