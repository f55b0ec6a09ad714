import { utf8Length } from '#primitives'
import { copyPlainData } from '#shared/kit/plain-copy.ts'
import { exactRecord, refuseBare, text, type Fail } from '#shared/kit/records.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'

// What all records between main process and canvas page have in common.

const MAX_BYTES = 8 * 1024 * 1024
const BOUNDS = { maxValues: 300_000, maxDepth: 24, maxItems: 20_000, maxKeys: 20_001, maxText: MAX_BYTES }

const fail = refuseBare('ASSISTANT_CANVAS_QUERY_CAPTURE_WIRE_V2_INVALID')

/** A frozen copy of at most 8 MiB of plain data. */
export function copyAssistantCanvasWireData<Value>(value: Value): Value {
  const copy = copyPlainData(value, BOUNDS, fail)
  return utf8Length(JSON.stringify(copy)) > MAX_BYTES ? fail() : copy
}

const SCOPE_KEYS = ['workspaceId', 'projectId', 'canvasId', 'workflowScopeKey'] as const
const RUN_KEYS = [...SCOPE_KEYS, 'threadId', 'runId'] as const

/** The scope of a canvas, or of a run on it. Its texts are bounded in UTF-16 units. */
export function assertWireScope(value: unknown, kind: 'canvas' | 'run', refuse: Fail): UnknownRecord {
  const scope = exactRecord(value, kind === 'run' ? RUN_KEYS : SCOPE_KEYS, refuse, ['workflowId'])
  for (const id of Object.values(scope)) {
    if (text(id, { maxLength: 128, noControls: true }, refuse).match(/[/\\]/)) refuse()
  }
  return scope
}

export const sameRecord = (a: UnknownRecord, b: UnknownRecord): boolean =>
  Object.keys(a).length === Object.keys(b).length && Object.keys(a).every((key) => a[key] === b[key])

const SIGNATURE = /^[a-f0-9]{48}$/

export const isQueryRef = (value: unknown, kind: string): value is string =>
  typeof value === 'string' && value.startsWith(`${kind}-`) && SIGNATURE.test(value.slice(kind.length + 1))
