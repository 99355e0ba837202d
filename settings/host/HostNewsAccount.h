#import <Foundation/Foundation.h>

/// The user's news subscription.
@interface HostNewsAccount : NSObject

+ (HostNewsAccount*)sharedAccount;

/// The country whose news the user gets, as the store numbers them. It comes from the user default
/// "NewsStoreFront".
- (NSString*)contentStoreFrontIdentifier;

@end
