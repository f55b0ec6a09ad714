// What the main process asks of the page that shows a canvas. Broker and page both read this one table.

export const CANVAS_OPERATION_KINDS = Object.freeze([
  'context',
  'create',
  'mutate',
  'save',
  'focus',
  'focus-state',
  'frames',
  'generation',
  'generation-accepted',
  'generation-pause',
  'query-capture',
] as const)

export type CanvasOperationKind = (typeof CANVAS_OPERATION_KINDS)[number]

/** These change the canvas: the page claims each before it writes anything, and keeps its answer for a repeat. */
export const WRITING_OPERATION_KINDS = Object.freeze([
  'create',
  'mutate',
  'frames',
  'generation',
  'generation-accepted',
  'generation-pause',
] as const satisfies readonly CanvasOperationKind[])

export type WritingOperationKind = (typeof WRITING_OPERATION_KINDS)[number]
export type WireOperation = Exclude<CanvasOperationKind, WritingOperationKind> | `${WritingOperationKind}-commit`

const COMMIT_SUFFIX = '-commit'

export const isWritingKind = (kind: CanvasOperationKind): kind is WritingOperationKind =>
  (WRITING_OPERATION_KINDS as readonly CanvasOperationKind[]).includes(kind)

/** The name under which an operation travels. */
export const wireOperationOf = (kind: CanvasOperationKind): WireOperation =>
  isWritingKind(kind) ? `${kind}${COMMIT_SUFFIX}` : (kind as WireOperation)

const KIND_OF_WIRE = new Map<string, CanvasOperationKind>(
  CANVAS_OPERATION_KINDS.map((kind) => [wireOperationOf(kind), kind]),
)

export const operationKindOf = (wireOperation: string): CanvasOperationKind | undefined =>
  KIND_OF_WIRE.get(wireOperation)
