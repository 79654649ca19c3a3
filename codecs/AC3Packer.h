#pragma once

/// Registers the codec that packs AC-3 for digital outputs.
void RegisterAC3Packer();
