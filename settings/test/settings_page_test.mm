#include <cstdio>
#include <gmock/gmock.h>
#include <sanitizer/lsan_interface.h>
#include <string>
#include <vector>

#import "settings/Identifiers.h"
#import "settings/XQTickoSettingsController.h"
#import "settings/host/HostAppPolicy.h"
#import "settings/host/HostPrivacySplash.h"

using testing::ContainsRegex;
using testing::HasSubstr;
using testing::Not;

/// The Objective-C runtime keeps its tables of classes and methods for good, behind pointers that
/// the leak check can't follow. Objects are allocated elsewhere, and are checked.
extern "C" const char* __lsan_default_suppressions() { return "leak:libobjc.so\n"; }
extern "C" const char* __lsan_default_options() { return "print_suppressions=0"; }

namespace {

constexpr const char* ResetSwitch = "ticko.identification.reset_on_next_launch";
constexpr const char* EnglishSwitch = "ticko.news.bilingual_feed_enabled";

std::string text(NSString* string) { return string ? [string UTF8String] : ""; }

/// What kind of row it is and by which name the host knows it.
std::string describe(HostSpecifier* row) {
    switch (row.cell) {
    case HostCellGroup:
        return "group " + text(row.identifier);
    case HostCellSwitch:
        return "switch " + text(row.key);
    case HostCellButton:
        return "button";
    default:
        return "link " + text(row.name);
    }
}

std::vector<std::string> describe(NSArray* rows) {
    std::vector<std::string> descriptions;
    for (NSUInteger i = 0; i < [rows count]; ++i)
        descriptions.push_back(describe((HostSpecifier*)[rows objectAtIndex:i]));
    return descriptions;
}

HostSpecifier* rowOf(HostListController* page, const std::string& description) {
    NSEnumerator* const rows = [[page specifiers] objectEnumerator];
    while (HostSpecifier* const row = [rows nextObject])
        if (describe(row) == description) return row;
    return nil;
}

/// What a command prints.
std::string outputOf(const char* command) {
    FILE* const pipe = popen(command, "r");
    std::string output;
    for (int c; (c = std::fgetc(pipe)) != EOF;)
        output += static_cast<char>(c);
    EXPECT_EQ(pclose(pipe), 0);
    return output;
}

class SettingsPage : public testing::Test {
  protected:
    SettingsPage() {
        // Foundation never lets go of two strings that it makes when it first reads the defaults.
        const __lsan::ScopedDisabler startUp;
        [NSUserDefaults standardUserDefaults];
    }
    ~SettingsPage() override { [_pool release]; }

    /// Opens the page as the settings app does, for a user of this store front and language.
    XQTickoSettingsController* open(NSString* storeFront, NSString* language) {
        [NSLocale autoupdatingCurrentLocale]; // from now on the current locale follows the defaults
        NSUserDefaults* const defaults = [NSUserDefaults standardUserDefaults];
        [defaults removeVolatileDomainForName:NSArgumentDomain];
        [defaults
            setVolatileDomain:[NSDictionary dictionaryWithObjectsAndKeys:language, @"Locale",
                                                                         storeFront,
                                                                         @"NewsStoreFront", nil]
                      forName:NSArgumentDomain];
        [[NSNotificationCenter defaultCenter]
            postNotificationName:NSUserDefaultsDidChangeNotification
                          object:defaults];

        HostListController* const page =
            [HostListController controllerOfPluginAtPath:[NSString stringWithUTF8String:PLUGIN]];
        EXPECT_TRUE(page) << "no settings page in " << PLUGIN;
        return static_cast<XQTickoSettingsController*>(page);
    }

  private:
    NSAutoreleasePool* const _pool = [[NSAutoreleasePool alloc] init];
};

TEST_F(SettingsPage, OffersEnglishStoriesToFrenchReadersOfOneStoreFront) {
    struct {
        NSString* storeFront;
        NSString* language;
        bool offersEnglish;
    } const cases[] = {
        {@"143455", @"fr", true},  {@"143455", @"fr_CA", true}, {@"143455", @"en", false},
        {@"143442", @"fr", false}, {@"143442", @"en", false},   {nil, @"fr", false},
    };
    for (const auto& [storeFront, language, offersEnglish] : cases) {
        SCOPED_TRACE(text(storeFront) + " " + text(language));
        XQTickoSettingsController* const page = open(storeFront, language);

        const std::vector<std::string> rows = describe([page specifiers]);
        std::vector<std::string> expected = describe([page.appPolicy specifiers]);
        EXPECT_FALSE(expected.empty());
        expected.push_back("group Ticko Settings");
        expected.push_back("button");
        expected.push_back(std::string("switch ") + ResetSwitch);
        if (offersEnglish) {
            expected.push_back("group Language");
            expected.push_back(std::string("switch ") + EnglishSwitch);
        }
        EXPECT_EQ(rows, expected);
    }
}

TEST_F(SettingsPage, IsBuiltOnce) {
    XQTickoSettingsController* const page = open(@"143455", @"fr");
    NSArray* const rows = [page specifiers];
    HostAppPolicy* const policy = page.appPolicy;
    EXPECT_EQ(text(policy.bundleIdentifier), text(QuotesAppIdentifier));

    open(@"143455", @"en");
    EXPECT_EQ([page specifiers], rows);
    EXPECT_EQ(page.appPolicy, policy);
}

TEST_F(SettingsPage, KeepsItsSwitchesInTheAppsPreferences) {
    for (const std::string key : {ResetSwitch, EnglishSwitch}) {
        HostSpecifier* const row = rowOf(open(@"143455", @"fr"), "switch " + key);
        EXPECT_EQ(text(row.containerBundleIdentifier), text(QuotesAppIdentifier));
        EXPECT_FALSE([[row value] boolValue]);
        [row changeValue:[NSNumber numberWithBool:YES]];

        NSDictionary* const preferences =
            [[NSUserDefaults standardUserDefaults] volatileDomainForName:QuotesAppIdentifier];
        EXPECT_TRUE([[preferences objectForKey:row.key] boolValue]);
        HostListController* const reopened = open(@"143455", @"fr");
        EXPECT_TRUE([[rowOf(reopened, "switch " + key) value] boolValue]);
    }
}

TEST_F(SettingsPage, PresentsThePrivacySplash) {
    XQTickoSettingsController* const page = open(@"143455", @"en");
    [rowOf(page, "button") press];
    EXPECT_EQ(text(page.presentedSplash.identifier), text(QuotesPrivacySplashIdentifier));
}

/// A program speaks one language from its start on, so this asks the settings app itself.
TEST_F(SettingsPage, ReadsInTheUsersLanguage) {
    const std::string pages = outputOf("ASAN_OPTIONS=detect_leaks=0 " SHOW_PAGE);
    EXPECT_THAT(pages, Not(ContainsRegex("Title|Description"))) << "a text is missing";

    const std::size_t second = pages.rfind("[ Ticko ]");
    ASSERT_NE(second, std::string::npos);
    const std::string english = pages.substr(0, second);
    const std::string french = pages.substr(second);
    EXPECT_THAT(english, ContainsRegex("Reset Identifier +\\[ ]\n"));
    EXPECT_THAT(english, Not(HasSubstr("English")));
    EXPECT_THAT(french, ContainsRegex("Réinitialiser l’identifiant +\\[ ]\n"));
    EXPECT_THAT(french, ContainsRegex("Articles en anglais +\\[ ]\n"));
}

} // namespace
