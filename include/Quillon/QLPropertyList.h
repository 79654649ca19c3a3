#ifndef QUILLON_PROPERTY_LIST_H
#define QUILLON_PROPERTY_LIST_H

#include <Quillon/QLBase.h>

SONORIX_BEGIN

/* Property lists are trees of strings, numbers, booleans, data, dates, arrays, and dictionaries with string keys. */

typedef enum QLPropertyListFormat {
  kQLPropertyList_Unknown = 1,
  kQLPropertyList_XML = 100,
  kQLPropertyList_Binary = 101 /* for messages between processes: not for files that should last */
} QLPropertyListFormat;

/* An immutable tree, or null. Reads both forms. The format's pointer may be null; options are reserved. */
SONORIX_EXPORT QLPropertyListRef QLPropertyListCreateWithData(QLDataRef data, UInt32 options, UInt32* outFormat);
/* Null for an object that the form cannot carry. Equal objects give equal bytes. Format 0 is XML. */
SONORIX_EXPORT QLDataRef QLPropertyListCreateData(QLPropertyListRef object, UInt32 format, UInt32 options);

SONORIX_END

#endif
