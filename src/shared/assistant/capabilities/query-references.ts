import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { QueryCursorFacts } from '../query/types.ts'
import type { PrivateReference } from '../formats/main-canvas.ts'

/** A capture's private table from references to ids. Its seed never leaves the main process. */
export interface ExportedQueryReferences {
  readonly schema: 'assistant-canvas-query-references-v2'
  readonly scope: RunScope
  readonly captureId: string
  readonly seed: string
  readonly references: readonly (PrivateReference & { readonly ref: string })[]
  readonly cursors: readonly (QueryCursorFacts & { readonly cursor: string })[]
  readonly recordDigest: string
}
