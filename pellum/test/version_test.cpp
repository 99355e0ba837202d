/*
 * Checks what the version texts do in a tight buffer: the link time comes whole or not at all, the
 * repository list is cut.
 */
#include "pellum/link/CEnvironment.h"

#include <gtest/gtest.h>

TEST(Version, TextsFitOrStayEmpty) {
    char buffer[32];
    const std::size_t enough = std::string("Jan 1 2020 - 12:00:00").size() + 1;
    EXPECT_EQ(CEnvironment::LinkTime(buffer, enough), 21);
    EXPECT_STREQ(buffer, "Jan 1 2020 - 12:00:00");
    EXPECT_EQ(CEnvironment::LinkTime(buffer, enough - 1), 0);
    EXPECT_STREQ(buffer, "");
    EXPECT_EQ(CEnvironment::Release(buffer, sizeof(buffer)), 3);
}

TEST(Version, RepositoriesEndWhereOneHasNoVersion) {
    char buffer[32];
    EXPECT_EQ(CEnvironment::RepositoryInfo(buffer, sizeof(buffer)), 11);
    EXPECT_STREQ(buffer, "one:7,two:8");
    // Seven characters come back from nine bytes, and the result counts them without the NUL.
    EXPECT_EQ(CEnvironment::RepositoryInfo(buffer, 9), 7);
    EXPECT_STREQ(buffer, "one:7,t");
}
