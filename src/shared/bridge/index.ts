import { ACCOUNT_CHANNELS } from './account.ts'
import { ASSISTANT_CHANNELS, type AssistantMethods } from './assistant.ts'
import { type CanvasStorageMethods, GRANTED_CANVAS_CHANNELS } from './canvas-storage.ts'
import type { BridgeMethods } from './channel.ts'
import { DIAGNOSTICS_CHANNELS } from './diagnostics.ts'
import { EXTENSION_CHANNELS } from './extensions.ts'
import { GENERATION_CHANNELS } from './generation.ts'
import { MATERIAL_CHANNELS } from './materials.ts'
import { MEMORY_CHANNELS } from './memory.ts'
import { PACKAGE_CHANNELS } from './packages.ts'
import { PERSONAL_CANVAS_CHANNELS } from './personal-canvases.ts'
import { PROJECT_RESOURCE_CHANNELS } from './project-resources.ts'
import { PROJECT_CHANNELS } from './projects.ts'
import { CLOSE_SAVE_CHANNELS } from './close-save.ts'
import { RESOURCE_METADATA_CHANNELS } from './resource-metadata.ts'
import { SETTINGS_CHANNELS } from './settings.ts'
import { PERFORMANCE_CHANNELS } from './performance.ts'
import { SELF_TEST_CHANNELS } from './self-test.ts'
import { SHELL_CHANNELS } from './shell.ts'
import { STORAGE_LOCATION_CHANNELS } from './storage-locations.ts'
import { UPDATE_CHANNELS } from './updates.ts'
import { USER_FILES_CHANNELS } from './user-files.ts'
import { VIDEO_FRAME_CHANNELS } from './video-frames.ts'

/** Every channel that the bridge passes on as a method of the same name: one line for each capability. */
export const BRIDGE_CHANNELS = Object.freeze({
  ...PROJECT_CHANNELS,
  ...PERSONAL_CANVAS_CHANNELS,
  ...PACKAGE_CHANNELS,
  ...STORAGE_LOCATION_CHANNELS,
  ...GRANTED_CANVAS_CHANNELS,
  ...MATERIAL_CHANNELS,
  ...RESOURCE_METADATA_CHANNELS,
  ...PROJECT_RESOURCE_CHANNELS,
  ...MEMORY_CHANNELS,
  ...SHELL_CHANNELS,
  ...ACCOUNT_CHANNELS,
  ...SETTINGS_CHANNELS,
  ...CLOSE_SAVE_CHANNELS,
  ...USER_FILES_CHANNELS,
  ...PERFORMANCE_CHANNELS,
  ...GENERATION_CHANNELS,
  ...VIDEO_FRAME_CHANNELS,
  ...ASSISTANT_CHANNELS,
  ...EXTENSION_CHANNELS,
  ...DIAGNOSTICS_CHANNELS,
  ...SELF_TEST_CHANNELS,
  ...UPDATE_CHANNELS,
})

/** The one frozen object that a page sees, as `tessaryDesktop`. */
export type DesktopBridge = BridgeMethods<typeof BRIDGE_CHANNELS> & CanvasStorageMethods & AssistantMethods
