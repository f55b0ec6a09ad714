import type { EditorTool } from './editor/types.ts'
import { createAdjustTool } from './tools/adjust/adjust-tool.tsx'
import { createArtboardTool } from './tools/artboards/artboard-tool.tsx'
import { createBrushTool } from './tools/paint/brush-tool.tsx'
import { createEyedropperTool } from './tools/paint/eyedropper-tool.tsx'
import { createSelectTool } from './tools/select/select-tool.tsx'
import { createSizeTool } from './tools/size/size-tool.tsx'
import { createTransformTool } from './tools/transform/transform-tool.tsx'

/** In the order of the toolbar. */
export const createTools = (): readonly EditorTool[] => [
  createTransformTool(),
  createArtboardTool(),
  createSizeTool(),
  createSelectTool(),
  createBrushTool('paint'),
  createBrushTool('erase'),
  createEyedropperTool(),
  createAdjustTool(),
]
