#ifndef SONORIX_AUGRAPH_H
#define SONORIX_AUGRAPH_H

/* Graphs: audio units as nodes, with the wiring between them. One of them may be the output unit that drives the
   others. Add the nodes, open the graph, set the stream formats of its units, initialize it and start it. A generic
   output unit does not pull by itself: the application renders it with AudioUnitRender.

   While a graph runs, changes of its wiring wait for AUGraphUpdate and then for the next render cycle, except
   inside the graph's own render notifications. Calls from the rendering thread never wait: they fail with
   kUnitError_CannotDoInCurrentContext when another thread is changing the graph.

   Listeners hear of what a graph's call has changed in its units when the call is over, and may do with the graph what
   they like. Completions that come while the graph ends a unit may call it, too, but not close or dispose of it. */

#include <Sonorix/AudioUnit.h>

typedef struct OpaqueAUGraph* AUGraph;
typedef SInt32 AUNode; /* from 1 */

typedef struct AudioUnitNodeConnection {
  AUNode sourceNode;
  UInt32 sourceOutput;
  AUNode destinationNode;
  UInt32 destinationInput;
} AudioUnitNodeConnection;

typedef struct AUNodeRenderCallback {
  AUNode destinationNode;
  UInt32 destinationInput;
  AURenderCallbackRecord callback;
} AUNodeRenderCallback;

enum { kNodeInteraction_Connection = 1, kNodeInteraction_InputCallback = 2 };

typedef struct AUNodeInteraction {
  UInt32 interactionType;
  union {
    AudioUnitNodeConnection connection;
    AUNodeRenderCallback inputCallback;
  } interaction;
} AUNodeInteraction;

enum {
  kGraphError_NoComponent = -2005, /* for the description of a node */
  kGraphError_NodeNotFound = -10860,
  kGraphError_InvalidConnection = -10861, /* the input or the output is in use */
  kGraphError_OutputNode = -10862,        /* a second one, or the one of a running graph would go */
  kGraphError_InvalidAudioUnit = -10864,
  kGraphError_NodeNotOpen = -2147450879
};

SONORIX_BEGIN

SONORIX_EXPORT OSStatus NewAUGraph(AUGraph* outGraph);
SONORIX_EXPORT OSStatus DisposeAUGraph(AUGraph graph);

/* The description names one component: no code of it may be 0, as it may in a search. */
SONORIX_EXPORT OSStatus AUGraphAddNode(AUGraph graph, const AudioComponentDescription* description, AUNode* outNode);
SONORIX_EXPORT OSStatus AUGraphRemoveNode(AUGraph graph, AUNode node);
SONORIX_EXPORT OSStatus AUGraphGetNodeCount(AUGraph graph, UInt32* outNumberNodes);
SONORIX_EXPORT OSStatus AUGraphGetIndNode(AUGraph graph, UInt32 index, AUNode* outNode);
/* Either result may be null. The unit exists while the graph is open and stays the graph's own. */
SONORIX_EXPORT OSStatus AUGraphNodeInfo(AUGraph graph, AUNode node, AudioComponentDescription* outDescription,
                                        AudioUnit* outUnit);

SONORIX_EXPORT OSStatus AUGraphConnectNodeInput(AUGraph graph, AUNode sourceNode, UInt32 sourceOutput,
                                                AUNode destinationNode, UInt32 destinationInput);
SONORIX_EXPORT OSStatus AUGraphSetNodeInputCallback(AUGraph graph, AUNode destinationNode, UInt32 destinationInput,
                                                    const AURenderCallbackRecord* inputCallback);
/* Takes away the connection or the callback. */
SONORIX_EXPORT OSStatus AUGraphDisconnectNodeInput(AUGraph graph, AUNode destinationNode, UInt32 destinationInput);
SONORIX_EXPORT OSStatus AUGraphClearConnections(AUGraph graph);

/* Interactions are the connections and then the input callbacks. */
SONORIX_EXPORT OSStatus AUGraphGetNumberOfInteractions(AUGraph graph, UInt32* outNumberInteractions);
SONORIX_EXPORT OSStatus AUGraphGetInteractionInfo(AUGraph graph, UInt32 index, AUNodeInteraction* outInteraction);
SONORIX_EXPORT OSStatus AUGraphCountNodeInteractions(AUGraph graph, AUNode node, UInt32* outNumberInteractions);
/* In: the room in the array. Out: the interactions written, which may not be all. */
SONORIX_EXPORT OSStatus AUGraphGetNodeInteractions(AUGraph graph, AUNode node, UInt32* ioNumberInteractions,
                                                   AUNodeInteraction* outInteractions);

/* Has the waiting changes made, and returns the status of those made since the last call. With outIsUpdated it tells
   whether all are made; without it the call waits until they are, and until the units of removed nodes are gone. */
SONORIX_EXPORT OSStatus AUGraphUpdate(AUGraph graph, UInt8* outIsUpdated);

/* Makes the units. */
SONORIX_EXPORT OSStatus AUGraphOpen(AUGraph graph);
SONORIX_EXPORT OSStatus AUGraphClose(AUGraph graph);
/* Does nothing, and says 0, while the graph is closed. */
SONORIX_EXPORT OSStatus AUGraphInitialize(AUGraph graph);
SONORIX_EXPORT OSStatus AUGraphUninitialize(AUGraph graph);
/* Starts are counted: the graph runs until it was stopped as often. Started again, it plays on from where it was.
   kUnitError_CannotDoInCurrentContext when it is not initialized. */
SONORIX_EXPORT OSStatus AUGraphStart(AUGraph graph);
SONORIX_EXPORT OSStatus AUGraphStop(AUGraph graph);

SONORIX_EXPORT OSStatus AUGraphIsOpen(AUGraph graph, UInt8* outIsOpen);
SONORIX_EXPORT OSStatus AUGraphIsInitialized(AUGraph graph, UInt8* outIsInitialized);
SONORIX_EXPORT OSStatus AUGraphIsRunning(AUGraph graph, UInt8* outIsRunning);

/* Time taken by time available. The maximum is that since the last call. */
SONORIX_EXPORT OSStatus AUGraphGetCPULoad(AUGraph graph, Float32* outAverageLoad);
SONORIX_EXPORT OSStatus AUGraphGetMaxCPULoad(AUGraph graph, Float32* outMaximumLoad);

/* The procedure is called before and after every render of the output unit, on the rendering thread, while the graph
   runs: start it with a generic output, too. The time and the frames are those of the output unit, at the device's
   sample rate; a notification of another unit (AudioUnitAddRenderNotify) gets that unit's own. One that fails is not
   called again. */
SONORIX_EXPORT OSStatus AUGraphAddRenderNotify(AUGraph graph, AURenderCallback procedure, void* clientData);
/* Without a procedure: removes all. */
SONORIX_EXPORT OSStatus AUGraphRemoveRenderNotify(AUGraph graph, AURenderCallback procedure, void* clientData);

SONORIX_END

#endif
