#import "settings/host/HostAppPolicy.h"
#import "settings/host/HostSpecifier.h"

static NSString* localised(NSString* text) {
    return [[NSBundle mainBundle] localizedStringForKey:text value:nil table:nil];
}

static HostSpecifier* linkRow(NSString* name) {
    return [HostSpecifier specifierNamed:localised(name)
                                  target:nil
                                  setter:nullptr
                                  getter:nullptr
                                    cell:HostCellLink];
}

@implementation HostAppPolicy

@synthesize bundleIdentifier = _bundleIdentifier;

- (id)initWithBundleIdentifier:(NSString*)bundleIdentifier {
    if ((self = [super init])) _bundleIdentifier = [bundleIdentifier copy];
    return self;
}

- (void)dealloc {
    [_bundleIdentifier release];
    [super dealloc];
}

- (NSArray*)specifiers {
    return [NSArray arrayWithObjects:[HostSpecifier groupWithIdentifier:@"Policy"
                                                                   name:localised(@"Permissions")],
                                     linkRow(@"Notifications"), linkRow(@"Mobile Data"), nil];
}

@end
