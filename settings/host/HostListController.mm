#import "settings/host/HostListController.h"
#import "settings/host/HostPrivacySplash.h"

@implementation HostListController

@synthesize title = _title;
@synthesize presentedSplash = _presentedSplash;

+ (HostListController*)controllerOfPluginAtPath:(NSString*)path {
    const Class page = [[NSBundle bundleWithURL:[NSURL fileURLWithPath:path]] principalClass];
    if (![page isSubclassOfClass:[HostListController class]]) return nil;
    return [[[page alloc] init] autorelease];
}

- (void)dealloc {
    [_specifiers release];
    [_title release];
    [_presentedSplash release];
    [super dealloc];
}

- (NSArray*)specifiers {
    return _specifiers;
}

// The domains are volatile: a stand-in leaves no files in the home of whoever runs it.
- (void)setPreference:(id)value ofSpecifier:(HostSpecifier*)specifier {
    NSUserDefaults* const defaults = [NSUserDefaults standardUserDefaults];
    NSMutableDictionary* const domain = [NSMutableDictionary
        dictionaryWithDictionary:[defaults volatileDomainForName:specifier.domain]];
    [domain setObject:value forKey:specifier.key];
    [defaults removeVolatileDomainForName:specifier.domain];
    [defaults setVolatileDomain:domain forName:specifier.domain];
}

- (id)preferenceOfSpecifier:(HostSpecifier*)specifier {
    NSDictionary* const domain =
        [[NSUserDefaults standardUserDefaults] volatileDomainForName:specifier.domain];
    const id value = [domain objectForKey:specifier.key];
    return value ? value : specifier.defaultValue;
}

@end
