#import <Foundation/Foundation.h>

/// What the system lets one app do. Its rows open every page of that app.
@interface HostAppPolicy : NSObject {
    NSString* _bundleIdentifier;
}

- (id)initWithBundleIdentifier:(NSString*)bundleIdentifier;

@property(nonatomic, readonly) NSString* bundleIdentifier;

- (NSArray*)specifiers;

@end
