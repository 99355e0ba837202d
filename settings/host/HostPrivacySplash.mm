#import "settings/host/HostPrivacySplash.h"
#import "settings/host/HostListController.h"

@implementation HostPrivacySplash

@synthesize identifier = _identifier;
@synthesize presentingController = _presentingController;

+ (HostPrivacySplash*)presenterOfSplash:(NSString*)identifier {
    HostPrivacySplash* const splash = [[[HostPrivacySplash alloc] init] autorelease];
    splash->_identifier = [identifier copy];
    return splash;
}

- (void)dealloc {
    [_identifier release];
    [super dealloc];
}

- (void)present {
    _presentingController.presentedSplash = self;
}

@end
