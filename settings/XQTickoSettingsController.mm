#import "settings/XQTickoSettingsController.h"
#import "settings/Identifiers.h"
#import "settings/host/HostAppPolicy.h"
#import "settings/host/HostNewsAccount.h"
#import "settings/host/HostPrivacySplash.h"

/// The store front whose French readers can also get stories in English.
static NSString* const BilingualStoreFront = @"143455";

static NSString* localised(NSString* key) {
    NSBundle* const plugin = [NSBundle bundleForClass:[XQTickoSettingsController class]];
    return [plugin localizedStringForKey:key value:@"" table:@"Localizable"];
}

static bool offersEnglishStories() {
    NSString* const storeFront = [[HostNewsAccount sharedAccount] contentStoreFrontIdentifier];
    if (![storeFront isEqualToString:BilingualStoreFront]) return false;
    NSString* const language = [[NSLocale currentLocale] objectForKey:NSLocaleLanguageCode];
    return [language isEqualToString:@"fr"];
}

@implementation XQTickoSettingsController

@synthesize appPolicy = _appPolicy;

- (void)dealloc {
    [_appPolicy release];
    [super dealloc];
}

- (HostSpecifier*)privacyButton {
    HostSpecifier* const button = [HostSpecifier specifierNamed:localised(@"Privacy Title")
                                                         target:self
                                                         setter:nullptr
                                                         getter:nullptr
                                                           cell:HostCellButton];
    button.buttonAction = @selector(showPrivacyPane);
    return button;
}

/// A switch, off at first, that is kept in the app's own preferences.
- (HostSpecifier*)switchNamed:(NSString*)name key:(NSString*)key {
    HostSpecifier* const row = [HostSpecifier specifierNamed:name
                                                      target:self
                                                      setter:@selector(setPreference:ofSpecifier:)
                                                      getter:@selector(preferenceOfSpecifier:)
                                                        cell:HostCellSwitch];
    row.key = key;
    row.defaultValue = [NSNumber numberWithBool:NO];
    row.domain = QuotesAppIdentifier;
    row.containerBundleIdentifier = QuotesAppIdentifier;
    return row;
}

- (NSArray*)buildSpecifiers {
    self.title = localised(@"Ticko Settings Title");
    self.appPolicy =
        [[[HostAppPolicy alloc] initWithBundleIdentifier:QuotesAppIdentifier] autorelease];
    NSMutableArray* const rows = [NSMutableArray arrayWithArray:[self.appPolicy specifiers]];

    HostSpecifier* const settings =
        [HostSpecifier groupWithIdentifier:@"Ticko Settings"
                                      name:localised(@"Ticko Settings Group Title")];
    settings.footerText = localised(@"Reset Identifier Description");
    [rows addObject:settings];
    [rows addObject:[self privacyButton]];
    [rows addObject:[self switchNamed:localised(@"Reset Identifier Title")
                                  key:@"ticko.identification.reset_on_next_launch"]];

    if (offersEnglishStories()) {
        HostSpecifier* const language = [HostSpecifier groupWithIdentifier:@"Language" name:nil];
        language.footerText = localised(@"Show English Stories Description");
        [rows addObject:language];
        [rows addObject:[self switchNamed:localised(@"Show English Stories Title")
                                      key:@"ticko.news.bilingual_feed_enabled"]];
    }
    return rows;
}

- (NSArray*)specifiers {
    if (!_specifiers) _specifiers = [[self buildSpecifiers] retain];
    return _specifiers;
}

- (void)showPrivacyPane {
    HostPrivacySplash* const splash =
        [HostPrivacySplash presenterOfSplash:QuotesPrivacySplashIdentifier];
    splash.presentingController = self;
    [splash present];
}

@end
