#ifndef QUILLON_URL_H
#define QUILLON_URL_H

#include <Quillon/QLString.h>

SONORIX_BEGIN

/* Any file name makes a URL: bytes that are not plain are escaped. */
SONORIX_EXPORT QLURLRef QLURLCreateWithFilePath(const char* path, bool isDirectory);
/* Characters that URLs do not have are escaped. The base may be null. */
SONORIX_EXPORT QLURLRef QLURLCreateWithString(QLStringRef text, QLURLRef base);
SONORIX_EXPORT QLURLRef QLURLCreateWithBytes(const void* bytes, size_t length, QLStringEncoding encoding,
                                             QLURLRef base);

/* The text it was made from. */
SONORIX_EXPORT QLStringRef QLURLGetString(QLURLRef url);
/* The text resolved against the base. */
SONORIX_EXPORT QLStringRef QLURLCopyAbsoluteString(QLURLRef url);
SONORIX_EXPORT QLStringRef QLURLCopyScheme(QLURLRef url);
SONORIX_EXPORT QLStringRef QLURLCopyLastPathComponent(QLURLRef url);
SONORIX_EXPORT QLStringRef QLURLCopyPathExtension(QLURLRef url);
/* The path of a file URL, for the system's file calls. False when it is none or does not fit. */
SONORIX_EXPORT bool QLURLGetFileSystemPath(QLURLRef url, char* buffer, size_t size);

/* Reads a regular file whole. */
SONORIX_EXPORT bool QLURLCreateDataAndPropertiesFromResource(QLURLRef url, QLDataRef* outData);

typedef enum QLFolder { kQLFolder_Documents = 9, kQLFolder_Downloads = 15 } QLFolder;
/* Of the user; null for a kind that there is not. */
SONORIX_EXPORT QLURLRef QLURLCopyStandardFolder(QLFolder kind);

SONORIX_END

#endif
