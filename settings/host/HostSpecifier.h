#import <Foundation/Foundation.h>

enum HostCell {
    HostCellGroup = 0,
    HostCellLink = 2,
    HostCellSwitch = 6,
    HostCellButton = 13,
};

/// One row of a page: what it shows, and whom it asks when the user touches it.
@interface HostSpecifier : NSObject {
    NSString* _name;
    HostCell _cell;
    id _target;
    SEL _setter;
    SEL _getter;
    SEL _buttonAction;
    NSString* _identifier;
    NSString* _footerText;
    NSString* _key;
    id _defaultValue;
    NSString* _domain;
    NSString* _containerBundleIdentifier;
}

/// The setter takes the new value and the row, the getter takes the row. Either may be null.
+ (HostSpecifier*)specifierNamed:(NSString*)name
                          target:(id)target
                          setter:(SEL)setter
                          getter:(SEL)getter
                            cell:(HostCell)cell;
+ (HostSpecifier*)groupWithIdentifier:(NSString*)identifier name:(NSString*)name;

@property(nonatomic, readonly) NSString* name;
@property(nonatomic, readonly) HostCell cell;
/// Not retained: the target is the controller that holds the row.
@property(nonatomic, readonly) id target;
@property(nonatomic, assign) SEL buttonAction;
@property(nonatomic, copy) NSString* identifier;
@property(nonatomic, copy) NSString* footerText;

/// Where the row's value is kept: the key, in the preference domain of an app.
@property(nonatomic, copy) NSString* key;
@property(nonatomic, retain) id defaultValue;
@property(nonatomic, copy) NSString* domain;
@property(nonatomic, copy) NSString* containerBundleIdentifier;

/// What the user sees and does.
- (id)value;
- (void)changeValue:(id)value;
- (void)press;

@end
