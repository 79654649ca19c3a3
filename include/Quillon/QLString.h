#ifndef QUILLON_STRING_H
#define QUILLON_STRING_H

#include <Quillon/QLBase.h>
#include <stdarg.h>

SONORIX_BEGIN

/* Strings are UTF-16 units of any value; positions and lengths count units. */

typedef enum QLStringEncoding {
  kQLEncoding_Roman8 = 0, /* read and written as ISO Latin-1 */
  kQLEncoding_ASCII = 1,
  kQLEncoding_UTF8 = 2,
  kQLEncoding_Latin1 = 3,
  kQLEncoding_CodePage1252 = 4,
  kQLEncoding_UTF16 = 5, /* in the byte order of this machine */
  kQLEncoding_UTF16BigEndian = 6,
  kQLEncoding_UTF16External = 7, /* a leading mark tells the byte order */
  kQLEncoding_System8 = kQLEncoding_UTF8
} QLStringEncoding;

SONORIX_EXPORT QLStringRef QLStringCreateWithUTF8(const char* text);
/* Null when the bytes are no text in that encoding. */
SONORIX_EXPORT QLStringRef QLStringCreateWithBytes(const void* bytes, size_t length, QLStringEncoding encoding);
SONORIX_EXPORT QLStringRef QLStringCreateWithCharacters(const UInt16* characters, size_t count);
/* As printf, and %@ for an object. */
SONORIX_EXPORT QLStringRef QLStringCreateWithFormat(const char* format, ...);
SONORIX_EXPORT QLStringRef QLStringCreateWithFormatArguments(const char* format, va_list arguments);
SONORIX_EXPORT QLStringRef QLStringCreateSubstring(QLStringRef string, size_t start, size_t count);
SONORIX_EXPORT QLStringRef QLStringCreateLowercaseASCII(QLStringRef string);
/* %20 becomes a blank. Null when the escapes are no UTF-8. */
SONORIX_EXPORT QLStringRef QLStringCreateWithoutPercentEscapes(QLStringRef string);
/* A decimal number with a point and at most three places behind it. */
SONORIX_EXPORT QLStringRef QLStringCreateWithDecimal(Float64 number);

/* A string that Append and Insert can change. */
SONORIX_EXPORT QLStringRef QLStringCreateMutable(QLStringRef string);
SONORIX_EXPORT bool QLStringAppend(QLStringRef string, QLStringRef more);
SONORIX_EXPORT bool QLStringInsert(QLStringRef string, size_t position, QLStringRef more);

SONORIX_EXPORT size_t QLStringGetLength(QLStringRef string);
/* Copies what there is of the range and returns how many units that was. */
SONORIX_EXPORT size_t QLStringGetCharacters(QLStringRef string, size_t start, size_t count, UInt16* characters);

/* Converts whole characters while they fit. A character that the encoding lacks becomes the loss byte, or
   ends the conversion when that is 0. Without a buffer the bytes are only counted. Returns the number of
   units converted. */
SONORIX_EXPORT size_t QLStringGetBytes(QLStringRef string, QLStringEncoding encoding, UInt8 lossByte, void* buffer,
                                       size_t size, size_t* outBytes);
/* Fills what fits and always ends it with a 0. False when the text was cut or has no such form. */
SONORIX_EXPORT bool QLStringGetCString(QLStringRef string, char* buffer, size_t size, QLStringEncoding encoding);
/* The number at the start of the text, written with a point; 0 when there is none. */
SONORIX_EXPORT Float64 QLStringGetDoubleValue(QLStringRef string);

SONORIX_EXPORT bool QLStringHasSuffix(QLStringRef string, QLStringRef suffix);
/* Where the text starts, whatever the case of its ASCII letters; -1 when it does not occur. */
SONORIX_EXPORT SInt64 QLStringFindIgnoringCase(QLStringRef string, QLStringRef text);

SONORIX_END

#endif
