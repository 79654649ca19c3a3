#include "units/graph/GraphWire.h"

AUNodeInteraction GraphWire::AsInteraction() const {
  AUNodeInteraction interaction{};
  if (IsConnection()) {
    interaction.interactionType = kNodeInteraction_Connection;
    interaction.interaction.connection = {source, sourceOutput, destination, destinationInput};
  } else {
    interaction.interactionType = kNodeInteraction_InputCallback;
    interaction.interaction.inputCallback = {destination, destinationInput, callback};
  }
  return interaction;
}
