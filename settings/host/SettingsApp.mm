// Settings PLUGIN [-NSLanguages "(fr)"] [-Locale fr] [-NewsStoreFront NUMBER]: opens the page of a
// plug-in and prints it.
#include <cstdio>

#import "settings/host/HostListController.h"

constexpr NSUInteger Width = 60;

static void printLine(NSString* text) { std::printf("%s\n", [text UTF8String]); }

/// A row's name on the left and its control on the right.
static void printRow(NSString* name, NSString* control) {
    const NSUInteger room = Width - 4 - [control length];
    printLine([NSString stringWithFormat:@"    %@%@",
                                         [name stringByPaddingToLength:room
                                                            withString:@" "
                                                       startingAtIndex:0],
                                         control]);
}

static void printParagraph(NSString* text) {
    NSMutableString* const line = [NSMutableString string];
    NSEnumerator* const words = [[text componentsSeparatedByString:@" "] objectEnumerator];
    while (NSString* const word = [words nextObject]) {
        if ([line length] + 1 + [word length] > Width) {
            printLine(line);
            [line setString:@""];
        }
        [line appendFormat:[line length] == 0 ? @"  %@" : @" %@", word];
    }
    printLine(line);
}

static NSString* controlOf(HostSpecifier* row) {
    switch (row.cell) {
    case HostCellSwitch:
        return [[row value] boolValue] ? @"[x]" : @"[ ]";
    case HostCellLink:
        return @">";
    case HostCellButton:
        return @"...";
    case HostCellGroup:
        return @"";
    }
    return @"";
}

static void printPage(HostListController* page) {
    NSEnumerator* const rows = [[page specifiers] objectEnumerator];
    printLine([NSString stringWithFormat:@"[ %@ ]", page.title]);

    HostSpecifier* group = nil;
    while (HostSpecifier* const row = [rows nextObject]) {
        if (row.cell != HostCellGroup) {
            printRow(row.name, controlOf(row));
            continue;
        }
        if (group.footerText) printParagraph(group.footerText);
        printLine(@"");
        if (row.name) printLine([@"  " stringByAppendingString:row.name]);
        group = row;
    }
    if (group.footerText) printParagraph(group.footerText);
    printLine(@"");
}

int main(int argc, char** argv) {
    NSAutoreleasePool* const pool = [[NSAutoreleasePool alloc] init];
    NSString* const plugin = [NSString stringWithUTF8String:argc > 1 ? argv[1] : ""];
    HostListController* const page = [HostListController controllerOfPluginAtPath:plugin];
    if (page)
        printPage(page);
    else
        std::fprintf(stderr, "no settings page in '%s'\n", [plugin UTF8String]);
    [pool release];
    return page ? 0 : 1;
}
