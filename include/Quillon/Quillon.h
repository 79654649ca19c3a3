#ifndef QUILLON_H
#define QUILLON_H

#include <Quillon/QLArray.h>
#include <Quillon/QLBase.h>
#include <Quillon/QLBundle.h>
#include <Quillon/QLData.h>
#include <Quillon/QLDictionary.h>
#include <Quillon/QLNumber.h>
#include <Quillon/QLPreferences.h>
#include <Quillon/QLPropertyList.h>
#include <Quillon/QLRunLoop.h>
#include <Quillon/QLString.h>
#include <Quillon/QLTime.h>
#include <Quillon/QLURL.h>

#endif
