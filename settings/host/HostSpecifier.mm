#import "settings/host/HostSpecifier.h"

@implementation HostSpecifier

@synthesize name = _name;
@synthesize cell = _cell;
@synthesize target = _target;
@synthesize buttonAction = _buttonAction;
@synthesize identifier = _identifier;
@synthesize footerText = _footerText;
@synthesize key = _key;
@synthesize defaultValue = _defaultValue;
@synthesize domain = _domain;
@synthesize containerBundleIdentifier = _containerBundleIdentifier;

+ (HostSpecifier*)specifierNamed:(NSString*)name
                          target:(id)target
                          setter:(SEL)setter
                          getter:(SEL)getter
                            cell:(HostCell)cell {
    HostSpecifier* const specifier = [[[HostSpecifier alloc] init] autorelease];
    specifier->_name = [name copy];
    specifier->_target = target;
    specifier->_setter = setter;
    specifier->_getter = getter;
    specifier->_cell = cell;
    return specifier;
}

+ (HostSpecifier*)groupWithIdentifier:(NSString*)identifier name:(NSString*)name {
    HostSpecifier* const group = [self specifierNamed:name
                                               target:nil
                                               setter:nullptr
                                               getter:nullptr
                                                 cell:HostCellGroup];
    group.identifier = identifier;
    return group;
}

- (void)dealloc {
    [_name release];
    [_identifier release];
    [_footerText release];
    [_key release];
    [_defaultValue release];
    [_domain release];
    [_containerBundleIdentifier release];
    [super dealloc];
}

- (id)value {
    return _getter ? [_target performSelector:_getter withObject:self] : nil;
}

- (void)changeValue:(id)value {
    if (_setter) [_target performSelector:_setter withObject:value withObject:self];
}

- (void)press {
    if (_buttonAction) [_target performSelector:_buttonAction];
}

@end
