#import "settings/host/HostListController.h"

@class HostAppPolicy;

/// The page of the stock-quotes app in the settings app.
@interface XQTickoSettingsController : HostListController {
    HostAppPolicy* _appPolicy;
}

@property(nonatomic, retain) HostAppPolicy* appPolicy;

/// The action of the privacy button.
- (void)showPrivacyPane;

@end
