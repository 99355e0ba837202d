/*
 * Checks the tree of named objects and the log lines that the firmware prints. Objects are made
 * with new and handed to a parent, which deletes them, so each object test ends by deleting the
 * root instead of its own objects. The logger tests clear the log, print through the macros and
 * compare all that has arrived, or call the line builder directly with small buffers.
 */
#include "pellum/objects/CLogger.h"
#include "pellum/objects/CObject.h"
#include "pellum/objects/CRoot.h"
#include "pellum/profile.h"
#include "pellum/test/firmware.h"

#include <cstdarg>
#include <gmock/gmock.h>

namespace {

using pellum::test::log;
using pellum::test::run;
using testing::HasSubstr;

// Not set back between steps: the 2 and 4 below are running totals.
int destroyed = 0;
struct Counted : CObject {
    using CObject::CObject;
    ~Counted() override { ++destroyed; }
};

TEST(Objects, DeletingAParentDeletesItsGrandchildren) {
    run([] {
        auto* const top = new Counted("TOP", CRoot::Instance());
        auto* const child = new Counted("CHILD", top);
        new Counted("GRANDCHILD", child);
        // A second object of the same name is allowed. It becomes Child(0), and a search by name
        // finds it before the older one.
        new Counted("CHILD", top);
        EXPECT_EQ(top->ChildTot(), 2);
        EXPECT_NE(top->Child(0), child) << "the newest first";
        EXPECT_EQ(top->Child(1), child);
        EXPECT_EQ(top->Child(2), nullptr);
        EXPECT_EQ(CObject::GetByName("CHILD"), top->Child(0));
        EXPECT_EQ(CObject::GetByName("GRANDCHILD")->Parent(), child);
        delete child;
        // CHILD and its GRANDCHILD. Deleting the root later adds TOP and the other CHILD, which
        // makes 4.
        EXPECT_EQ(destroyed, 2);
        EXPECT_EQ(top->ChildTot(), 1);
        EXPECT_EQ(CObject::GetByName("GRANDCHILD"), nullptr);
        delete CRoot::Instance();
        EXPECT_EQ(destroyed, 4);
    });
}

TEST(Objects, NamesAreCutAndLevelsReachTheWholeSubtree) {
    run([] {
        CObject& root = *CRoot::Instance();
        const char* const name = "0123456789012345678901234567890123456789";
        auto* const object = new CObject(name, &root);
        // The object keeps 31 of the 40 characters, but the name searched for isn't cut, so the
        // whole one finds nothing.
        EXPECT_EQ(CObject::GetByName(name), nullptr);
        EXPECT_EQ(CObject::GetByName("0123456789012345678901234567890"), object);
        char derived[CObject::nameSize];
        // The number has at least two digits and goes after the suffix or before it, depending on
        // the order of the arguments.
        EXPECT_STREQ(root.NameAppend(derived, "_PIPE", 7), "ROOT_PIPE07");
        EXPECT_STREQ(root.NameAppend(derived, 7, "_PIPE"), "ROOT07_PIPE");
        // A name that already fills its space leaves no room for the suffix.
        EXPECT_STREQ(object->NameAppend(derived, "_PIPE"), "0123456789012345678901234567890");

        // Returns the level from before the change, here still the profile's.
        EXPECT_EQ(root.DbgRecursiveSet(200), pellum::profile.debug_level);
        EXPECT_EQ(object->DbgLevelGet(), 200);
        EXPECT_TRUE(CObject::IsObject(object));
        EXPECT_FALSE(CObject::IsObject(nullptr));
        delete &root;
    });
}

TEST(Objects, DescribeThemselvesAndWhatIsBelow) {
    run([] {
        new CObject("CHILD", CRoot::Instance());
        log().clear();
        CRoot::Instance()->InfoRecursive(CLogger::Print);
        EXPECT_THAT(log(), HasSubstr("OBJECT: ROOT\n  this = "));
        EXPECT_THAT(log(), HasSubstr("OBJECT: CHILD child of ROOT\n"));
        log().clear();
        CObject::StringDelimiter(CLogger::Print, "title");
        // "- title " takes 8 columns and the dashes 71, which makes a line of 79.
        EXPECT_EQ(log(), "\n- title " + std::string(71, '-') + "\n\n");
        delete CRoot::Instance();
    });
}

// BuildMessageString() takes a va_list, so the variable arguments have to be gathered here.
int line_into(char* buffer, std::size_t size, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    const int length =
        CLogger::BuildMessageString(buffer, size, "ERR: ", "file.cpp", 12, format, arguments);
    va_end(arguments);
    return length;
}

TEST(Logger, LinesSayWhereTheyComeFromByLevel) {
    run([] {
        log().clear();
        PELLUM_ERROR(9, "unseen");
        PELLUM_MESSAGE(49, "unseen");
        PELLUM_MESSAGE(50, "seen %d", 1);
        // Level 49 printed nothing, and 50 prints without a place. At 200, below, the function and
        // line number are added.
        EXPECT_EQ(log(), "MSG: : seen 1\n");
        log().clear();
        PELLUM_MESSAGE(200, "seen");
        PELLUM_WARNING(20, "seen");
        // The expression has to match the whole log, so a line too many fails as well. The
        // function is called operator() because the test's body is a lambda.
        EXPECT_THAT(log(), testing::MatchesRegex("MSG: operator\\(\\), [0-9]+: seen\n"
                                                 "WRN: /pellum/test/objects_test.cpp, [0-9]+: "
                                                 "seen\n"));
        log().clear();
        PELLUM_FLOW(199, "unseen");
        PELLUM_ALGO(200, "seen");
        PELLUM_FLOW_ERROR(10, "seen");
        EXPECT_THAT(log(), testing::MatchesRegex("ALGO: operator\\(\\), [0-9]+: seen\n"
                                                 "FLOW ERR: .*objects_test.cpp, [0-9]+: seen\n"));
    });
}

TEST(Logger, ALineIsCutToItsBuffer) {
    run([] {
        char buffer[32];
        const std::string whole = "ERR: file.cpp, 12: message\n";
        // The result counts the terminating zero: 27 characters and 1 make 28.
        EXPECT_EQ(line_into(buffer, sizeof(buffer), "message"), int(whole.size() + 1));
        EXPECT_EQ(buffer, whole);
        // A line that is cut takes one byte less than the buffer has and keeps its line feed: 21
        // characters, the line feed and the zero make 23 of 24.
        EXPECT_EQ(line_into(buffer, 24, "message"), 23);
        EXPECT_EQ(buffer, std::string("ERR: file.cpp, 12: me\n"));
        EXPECT_EQ(line_into(buffer, 10, "message"), 9);
        EXPECT_EQ(buffer, std::string("ERR: fi\n"));
        EXPECT_EQ(line_into(buffer, 3, "message"), 2);
        EXPECT_EQ(buffer, std::string("\n"));
        buffer[0] = 'x';
        // Two bytes would leave one to use, too few for a line feed and a zero, so nothing is
        // written at all.
        EXPECT_EQ(line_into(buffer, 2, "message"), 0);
        EXPECT_EQ(buffer[0], 'x');
    });
}

} // namespace
