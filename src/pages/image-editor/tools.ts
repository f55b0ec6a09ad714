import type { EditorTool } from './editor/types.ts'
import { createAdjustTool } from './tools/adjust/adjust-tool.tsx'
import { createArtboardTool } from './tools/artboards/artboard-tool.tsx'
import { createExportTool } from './tools/export/export-tool.tsx'
import { createImportTool } from './tools/import/import-tool.tsx'
import { createBrushTool } from './tools/paint/brush-tool.tsx'
import { createEyedropperTool } from './tools/paint/eyedropper-tool.tsx'
import { createProofTool } from './tools/proof/proof-tool.tsx'
import { createCutoutTool } from './tools/retouch/cutout-tool.tsx'
import { createHealTool } from './tools/retouch/heal-tool.tsx'
import { createSelectTool } from './tools/select/select-tool.tsx'
import { createShadowTool } from './tools/shadow/shadow-tool.tsx'
import { createSizeTool } from './tools/size/size-tool.tsx'
import { createSketchTool } from './tools/sketch/sketch-tool.tsx'
import { createTextTool } from './tools/text/text-tool.tsx'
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
  createHealTool(),
  createCutoutTool(),
  createAdjustTool(),
  createShadowTool(),
  createSketchTool(),
  createTextTool(),
  createImportTool(),
  createExportTool(),
  createProofTool(),
]
