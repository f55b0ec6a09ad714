import type { EditorTool } from './editor/types.ts'
import { createSelectTool } from './tools/select/select-tool.tsx'

/** In the order of the toolbar. */
export const createTools = (): readonly EditorTool[] => [createSelectTool()]
