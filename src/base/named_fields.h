// Descriptions of records and verbs show their members to visitors, in the order in which they lie there and
// each under its own name. ZAR_EACH(field, fsID, objType, hl) does so and says each name once: it is
// field("fsID", fsID), field("objType", objType), field("hl", hl).
#pragma once

#define ZAR_EACH(visitor, ...) ZAR_RESCAN(ZAR_SHOW(visitor, __VA_ARGS__))

#define ZAR_SHOW(visitor, member, ...) \
    visitor(#member, member) __VA_OPT__(, ZAR_SHOW_AGAIN ZAR_NOTHING(visitor, __VA_ARGS__))
#define ZAR_SHOW_AGAIN() ZAR_SHOW
#define ZAR_NOTHING ()

// No macro is expanded within itself: for each further member the preprocessor must look once more at what
// has come out. This makes it look 85 times; with more members the text does not compile.
#define ZAR_RESCAN(...) ZAR_RESCAN_21(ZAR_RESCAN_21(ZAR_RESCAN_21(ZAR_RESCAN_21(__VA_ARGS__))))
#define ZAR_RESCAN_21(...) ZAR_RESCAN_5(ZAR_RESCAN_5(ZAR_RESCAN_5(ZAR_RESCAN_5(__VA_ARGS__))))
#define ZAR_RESCAN_5(...) ZAR_RESCAN_1(ZAR_RESCAN_1(ZAR_RESCAN_1(ZAR_RESCAN_1(__VA_ARGS__))))
#define ZAR_RESCAN_1(...) __VA_ARGS__
