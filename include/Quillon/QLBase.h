#ifndef QUILLON_BASE_H
#define QUILLON_BASE_H

/* The object runtime. Objects are counted references: what a Create or Copy function returns is the
   caller's to release, what a Get function returns is not. Every function tests the types of its objects
   and answers null, 0 or false for null and for an object of another type. */

#include <Sonorix/SonorixBase.h>

SONORIX_BEGIN

/* These numbers are also stored in settings. */
typedef enum QLTypeID {
  kQLType_None = 0,
  kQLType_String = 1,
  kQLType_Number = 2,
  kQLType_Boolean = 3,
  kQLType_Data = 4,
  kQLType_Array = 5,
  kQLType_Dictionary = 6,
  kQLType_Date = 7,
  kQLType_URL = 8,
  kQLType_Bundle = 9,
  kQLType_RunLoop = 10
} QLTypeID;

/* Returns the object. */
SONORIX_EXPORT QLTypeRef QLRetain(QLTypeRef object);
SONORIX_EXPORT void QLRelease(QLTypeRef object);

SONORIX_EXPORT QLTypeID QLGetTypeID(QLTypeRef object);
/* By value; URLs by their text. */
SONORIX_EXPORT bool QLEqual(QLTypeRef left, QLTypeRef right);
SONORIX_EXPORT UInt32 QLHash(QLTypeRef object);
SONORIX_EXPORT QLStringRef QLCopyDescription(QLTypeRef object);

/* How a collection treats what it holds. Each function may be null. */
typedef struct QLCallbacks {
  const void* (*retain)(const void* value);
  void (*release)(const void* value);
  QLStringRef (*copyDescription)(const void* value);
  bool (*equal)(const void* left, const void* right); /* null compares pointers */
  UInt32 (*hash)(const void* value);
} QLCallbacks;

/* For objects of this runtime. A collection made without callbacks holds plain pointers. */
SONORIX_EXPORT extern const QLCallbacks kQLObjectCallbacks;

SONORIX_END

#endif
