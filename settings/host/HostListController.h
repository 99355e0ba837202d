#import "settings/host/HostSpecifier.h"

@class HostPrivacySplash;

/// A page of rows. A plug-in's principal class derives from it and builds the rows.
@interface HostListController : NSObject {
  @protected
    NSArray* _specifiers;

  @private
    NSString* _title;
    HostPrivacySplash* _presentedSplash;
}

/// The page of a plug-in, or nil where the bundle holds none.
+ (HostListController*)controllerOfPluginAtPath:(NSString*)path;

@property(nonatomic, copy) NSString* title;
@property(nonatomic, retain) HostPrivacySplash* presentedSplash;

/// The rows. Subclasses build them on the first call and keep them in _specifiers.
- (NSArray*)specifiers;

/// The setter and getter of every row whose value is a preference of an app.
- (void)setPreference:(id)value ofSpecifier:(HostSpecifier*)specifier;
- (id)preferenceOfSpecifier:(HostSpecifier*)specifier;

@end
