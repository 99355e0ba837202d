#import <Foundation/Foundation.h>

@class HostListController;

/// Shows what an app does with the user's data, over the page that asks for it.
@interface HostPrivacySplash : NSObject {
    NSString* _identifier;
    HostListController* _presentingController;
}

+ (HostPrivacySplash*)presenterOfSplash:(NSString*)identifier;

@property(nonatomic, readonly) NSString* identifier;
@property(nonatomic, assign) HostListController* presentingController;

- (void)present;

@end
