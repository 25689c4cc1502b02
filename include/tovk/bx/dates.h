/* Dates and spans of time. A NULL date, span or record raises kBXErrBadParameter, unless the comment of a
 * function gives NULL a meaning. */
#ifndef TOVK_BX_DATES_H
#define TOVK_BX_DATES_H

#include "tovk/bx/types.h"

typedef struct BXDateRec* BXDate;         /* an instant, and the offset of the zone it was given in */
typedef struct BXTimeSpanRec* BXTimeSpan; /* a signed 64-bit number of seconds */

/* A span in units of the calendar. A count may exceed its usual range, as in 90 minutes or 400 days. */
typedef struct BXCalendarTimeSpan {
  uint32_t years, months, days, hours, minutes, seconds;
} BXCalendarTimeSpan;

typedef struct BXTimeRec {
  int16_t year;
  int16_t month; /* 1 to 12 */
  int16_t date;  /* 1 to 31 */
  int16_t hour;
  int16_t minute;
  int16_t second;
  int16_t millisecond;
  int16_t day;       /* the day of the week; 0 is Sunday */
  int16_t gmtOffset; /* in half hours east of UTC; -48: see BXDateSetTimeFromRec */
} BXTimeRec;

enum {
  kBXDatePDF = 1,            /* D:20050131120000+01'00' */
  kBXDateDots = 2,           /* 2005.01.31 12:00:00 +01'00' */
  kBXDateDashes = 3,         /* 2005-01-31 12:00:00 +01'00'; can be written but not read */
  kBXDateUTCTime = 4,        /* the UTCTime of ASN.1: 050131120000+0100 */
  kBXDateGeneralizedTime = 5 /* the GeneralizedTime of ASN.1: 20050131120000+0100 */
};

/* Returns the current time in seconds since the start of 1970, UTC. */
TOVK_API uint32_t BXSecs(void);

/* Returns a date at the start of 1970, UTC. Free it with BXDateDestroy. */
TOVK_API BXDate BXDateNew(void);
/* Returns a copy of the date. Free it with BXDateDestroy. */
TOVK_API BXDate BXDateDup(BXDate date);
/* Frees the date. NULL is ignored. */
TOVK_API void BXDateDestroy(BXDate date);
/* Sets `destination` to the instant and zone of `source`. */
TOVK_API void BXDateCopy(BXDate source, BXDate destination);
/* Sets the date to the start of 1970, UTC. */
TOVK_API void BXDateClear(BXDate date);
/* Sets the date to the current time, in UTC. */
TOVK_API void BXDateSetToCurrentUTCTime(BXDate date);
/* Sets the date to the current time, in the machine's time zone. */
TOVK_API void BXDateSetToCurrentLocalTime(BXDate date);
/* Gives the date the machine's time zone, without changing the instant. */
TOVK_API void BXDateSetLocalTimeOffset(BXDate date);
/* Sets the date from calendar fields; the day of the week and the millisecond are ignored. With a gmtOffset
 * of -48 the fields are UTC, and the date keeps its zone. Raises kBXErrBadParameter for a field out of its
 * range. */
TOVK_API void BXDateSetTimeFromRec(BXDate date, const BXTimeRec* record);
/* The date's fields in UTC. Raises kBXErrOutOfRange for a year that does not fit 16 bits. */
TOVK_API BXTimeRec BXDateGetUTCTime(BXDate date);
/* Like BXDateGetUTCTime, in the date's own zone. */
TOVK_API BXTimeRec BXDateGetLocalTime(BXDate date);
/* Reads a text in a kBXDate format. A malformed one clears the date and raises kBXErrBadParameter. */
TOVK_API void BXDateSetTimeFromString(BXDate date, const char* text, int16_t format);
/* Returns the date in a kBXDate format; free it with BXfree. Raises kBXErrOutOfRange for a year beyond four
 * digits. */
TOVK_API char* BXDateGetTimeString(BXDate date, int16_t format);
/* -1, 0 or 1, as `a` is before, at or after `b`. */
TOVK_API int32_t BXDateCompare(BXDate a, BXDate b);
/* Stores `a` minus `b`. */
TOVK_API void BXDateExactDiff(BXDate a, BXDate b, BXTimeSpan result);
/* Stores the span that leads from the earlier date to the later one. */
TOVK_API void BXDateCalendarDiff(BXDate a, BXDate b, BXCalendarTimeSpan* result);
/* Moves the date forward. */
TOVK_API void BXDateAddTimeSpan(BXDate date, BXTimeSpan span);
/* Moves the date back. */
TOVK_API void BXDateSubtractTimeSpan(BXDate date, BXTimeSpan span);
/* Moves the date forward by years and months first, then by the rest. A day that the month lacks runs over
 * into the next: 31 January and one month is 2 or 3 March. */
TOVK_API void BXDateAddCalendarTimeSpan(BXDate date, const BXCalendarTimeSpan* span);
/* Moves the date back by years and months first, then by the rest. The years and months do not take the
 * date below the year 0. */
TOVK_API void BXDateSubtractCalendarTimeSpan(BXDate date, const BXCalendarTimeSpan* span);

/* Returns a span of 0 seconds. Free it with BXTimeSpanDestroy. */
TOVK_API BXTimeSpan BXTimeSpanNew(void);
/* Returns a copy of the span. Free it with BXTimeSpanDestroy. */
TOVK_API BXTimeSpan BXTimeSpanDup(BXTimeSpan span);
/* Frees the span. NULL is ignored. */
TOVK_API void BXTimeSpanDestroy(BXTimeSpan span);
/* Sets `destination` to the seconds of `source`. */
TOVK_API void BXTimeSpanCopy(BXTimeSpan source, BXTimeSpan destination);
/* Sets the seconds from the two halves of a 64-bit number. */
TOVK_API void BXTimeSpanSet(BXTimeSpan span, int32_t high, uint32_t low);
/* Sets the seconds. */
TOVK_API void BXTimeSpanSetFromBXInt32(BXTimeSpan span, int32_t seconds);
/* Reads decimal seconds, with an optional minus sign; no digits are 0. Raises kBXErrBadParameter for any
 * other character. */
TOVK_API void BXTimeSpanSetFromString(BXTimeSpan span, const char* text);
/* Returns the seconds. When they do not fit, returns 0 and sets `overflow`, which is otherwise left alone. */
TOVK_API int32_t BXTimeSpanGetBXInt32(BXTimeSpan span, BXBool* overflow);
/* Stores `a` plus `b`. */
TOVK_API void BXTimeSpanAdd(BXTimeSpan a, BXTimeSpan b, BXTimeSpan result);
/* Stores `a` minus `b`. */
TOVK_API void BXTimeSpanDiff(BXTimeSpan a, BXTimeSpan b, BXTimeSpan result);
/* -1, 0 or 1, as `a` is less than, equal to or greater than `b`. */
TOVK_API int32_t BXTimeSpanCompare(BXTimeSpan a, BXTimeSpan b);
/* Changes the sign. */
TOVK_API void BXTimeSpanNegate(BXTimeSpan span);

/* -1, 0 or 1, as `a` is shorter than, as long as or longer than `b`. The length of a calendar span depends on
 * where it begins: at `base`, or at the start of 1970 for NULL. */
TOVK_API int32_t BXCalendarTimeSpanCompare(const BXCalendarTimeSpan* a, const BXCalendarTimeSpan* b,
                                           BXDate base);
/* Stores the span from `base` to the date that adding `a` and then `b` leads to. */
TOVK_API void BXCalendarTimeSpanAddWithBase(const BXCalendarTimeSpan* a, const BXCalendarTimeSpan* b,
                                            BXDate base, BXCalendarTimeSpan* result);
/* Stores the span between the dates that `a` and `b` lead to from `base`. */
TOVK_API void BXCalendarTimeSpanDiff(const BXCalendarTimeSpan* a, const BXCalendarTimeSpan* b, BXDate base,
                                     BXCalendarTimeSpan* result);

#endif
