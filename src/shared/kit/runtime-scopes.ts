/*
 * Turns unknown values into checked canvas, thread or run scopes and derives a digest from them.
 * The three scope functions and `scopeDigest` all go through `cleanScope`, which validates a value
 * once per kind and then answers from a memo. The digest memo is keyed by the scope object that
 * comes out of there, so reusing that object saves both validation and hashing.
 */
import { digest, failingAs, plainObjectKeys, SCOPE_INVALID, snapshotExact } from './canonical-json.ts'
import { codedError } from './errors.ts'

export interface CanvasScope {
  readonly workspaceId: string
  readonly projectId: string
  readonly canvasId: string
  readonly workflowScopeKey: string
  readonly workflowId?: string
}

export interface ThreadScope extends CanvasScope {
  readonly threadId: string
}

export interface RunScope extends ThreadScope {
  readonly runId: string
}

/**
 * Each longer list extends the one before, as the interfaces do. These lists decide what
 * validation accepts, so a field added to an interface must be added here too.
 */
export const CANVAS_KEYS = ['workspaceId', 'projectId', 'canvasId', 'workflowScopeKey', 'workflowId'] as const
export const THREAD_KEYS = [...CANVAS_KEYS, 'threadId'] as const
export const RUN_KEYS = [...THREAD_KEYS, 'runId'] as const

const MAX_IDENTITY_CODE_POINTS = 128
const SCOPE_KINDS = {
  canvas: { keys: CANVAS_KEYS, domain: 'assistant-canvas-scope-v2' },
  thread: { keys: THREAD_KEYS, domain: 'assistant-thread-scope-v1' },
  run: { keys: RUN_KEYS, domain: 'assistant-run-scope-v1' },
} as const

type ScopeKind = keyof typeof SCOPE_KINDS

// Both memos are keyed by values that can no longer change, so they never alter a result.
const validatedScopes = new WeakMap<object, { readonly kind: ScopeKind; readonly scope: CanvasScope }>()
const scopeDigests = new WeakMap<CanvasScope, string>()

/**
 * Only `workflowId` may be left out; the other keys of the kind are required.
 */
function validateScope(value: unknown, kind: ScopeKind): CanvasScope {
  const keys: readonly string[] = SCOPE_KINDS[kind].keys
  const scope = snapshotExact(value, keys, {
    label: `${kind} scope`,
    requiredKeys: keys.filter((key) => key !== 'workflowId'),
    maxStringCodePoints: MAX_IDENTITY_CODE_POINTS,
  })
  for (const [key, member] of Object.entries(scope)) {
    if (typeof member !== 'string') throw codedError(SCOPE_INVALID, `${key} must be a string`)
    // Separators and control characters are refused inside an identity as well as white space
    // around it: 'a/b' and ' a' both fail.
    if (member === '' || member !== member.trim() || /[/\\\u0000-\u001f\u007f]/.test(member)) {
      throw codedError(SCOPE_INVALID, `${key} is not a valid bounded identity`)
    }
  }
  return scope as unknown as CanvasScope
}

function cleanScope(value: unknown, kind: ScopeKind): CanvasScope {
  // A primitive is simply not found here and goes on to validation. The kind must match too,
  // because a value checked as one kind has not been checked against the keys of another.
  const known = validatedScopes.get(value as object)
  if (known?.kind === kind) return known.scope
  const scope = validateScope(value, kind)
  // The result is registered under itself, so passing it in again returns the same object, which
  // `scopeDigests` needs for a hit.
  validatedScopes.set(scope, { kind, scope })
  // The caller's object is remembered only if frozen; one that can still change has to be
  // validated on every call.
  if (Object.isFrozen(value)) validatedScopes.set(value as object, { kind, scope })
  return scope
}

export const canvasScope = (value: unknown): CanvasScope => cleanScope(value, 'canvas')
export const threadScope = (value: unknown): ThreadScope => cleanScope(value, 'thread') as ThreadScope
export const runScope = (value: unknown): RunScope => cleanScope(value, 'run') as RunScope

/** The digest of a canvas, thread or run scope, each under a domain of its own. */
export function scopeDigest(value: unknown): string {
  return failingAs(SCOPE_INVALID, 'scope digest input is invalid', () => {
    const keys = plainObjectKeys(value, SCOPE_INVALID, 'scope')
    // The longest kind is tested first because a run scope also has a `threadId`. A value with
    // `runId` but no `threadId` is therefore held to the run keys and not taken for a canvas.
    const kind = keys.includes('runId') ? 'run' : keys.includes('threadId') ? 'thread' : 'canvas'
    const scope = cleanScope(value, kind)
    const result = scopeDigests.get(scope) ?? digest(SCOPE_KINDS[kind].domain, scope)
    scopeDigests.set(scope, result)
    return result
  })
}
