#import "settings/host/HostNewsAccount.h"

@implementation HostNewsAccount

+ (HostNewsAccount*)sharedAccount {
    static HostNewsAccount* const account = [[HostNewsAccount alloc] init];
    return account;
}

- (NSString*)contentStoreFrontIdentifier {
    return [[NSUserDefaults standardUserDefaults] stringForKey:@"NewsStoreFront"];
}

@end
