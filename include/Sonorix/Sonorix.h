#ifndef SONORIX_H
#define SONORIX_H

/* Every family of functions, and the objects that they take and return. */

#include <Quillon/Quillon.h>

#include <Sonorix/AQOfflineMixer.h>
#include <Sonorix/AUGraph.h>
#include <Sonorix/AUProcessingBlock.h>
#include <Sonorix/AUSampler.h>
#include <Sonorix/AudioCodec.h>
#include <Sonorix/AudioComponent.h>
#include <Sonorix/AudioConverter.h>
#include <Sonorix/AudioFile.h>
#include <Sonorix/AudioFileStream.h>
#include <Sonorix/AudioFormat.h>
#include <Sonorix/AudioQueue.h>
#include <Sonorix/AudioQueueServer.h>
#include <Sonorix/AudioServices.h>
#include <Sonorix/AudioSession.h>
#include <Sonorix/AudioUnit.h>
#include <Sonorix/ExtAudioFile.h>
#include <Sonorix/HvShow.h>
#include <Sonorix/ID3Parser.h>
#include <Sonorix/MediaServer.h>
#include <Sonorix/MixerEngine.h>
#include <Sonorix/MusicPlayer.h>
#include <Sonorix/UISound.h>

#endif
