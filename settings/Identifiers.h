#import <Foundation/Foundation.h>

/// The names under which the host knows the stock-quotes app. They change with who publishes it.
static NSString* const QuotesAppIdentifier = @"com.example.ticko";
static NSString* const QuotesPrivacySplashIdentifier = @"com.example.ticko.privacy";
