/*
 * Issues short ids that stand for a stored binding of a task, a scope, a source and its version,
 * and turns them back into that binding. `issue` checks its input, stores the binding under a new
 * id and reads it back before the id goes out. `resolve` loads the binding again and tests it
 * against the caller, the clock and the operation before it asks the ports for the current facts
 * and for permission. Storage and authorization lie in the ports; nothing is remembered here
 * between calls.
 */
import { randomUUID } from 'node:crypto'
import { canonicalJson, frozenJsonClone, type JsonObject } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { exactRecord, matches } from '#shared/kit/records.ts'
import { isOneOf } from '#shared/kit/values.ts'

// A reference names something that only the main process holds. It permits nothing: each use asks again.

const KINDS = ['node', 'configuration', 'context'] as const
const MAX_OPERATIONS = 32
const IDENTIFIER = /^[A-Za-z0-9._:-]{1,160}$/

export interface ReferenceFacts {
  readonly scopeKey: string
  readonly sourceId: string
  readonly version: string
  readonly kind: (typeof KINDS)[number]
}

export interface ReferenceBinding extends ReferenceFacts {
  readonly ref: string
  readonly taskId: string
  readonly operations: readonly string[]
  readonly expiresAt: number
  readonly value?: JsonObject
}

export interface ReferencePorts {
  readonly load: (ref: string) => Promise<ReferenceBinding | undefined>
  /** Exactly true when the ref was free and now holds the binding. */
  readonly putIfAbsent: (ref: string, binding: ReferenceBinding) => Promise<unknown>
  readonly readCurrent: (binding: ReferenceBinding) => Promise<ReferenceFacts | undefined>
  /** Exactly true permits. */
  readonly authorize: (input: { readonly binding: ReferenceBinding; readonly operation: string }) => Promise<unknown>
  readonly clock?: () => number
  readonly createId?: () => string
}

export interface HarnessReferences {
  readonly issue: (binding: Omit<ReferenceBinding, 'ref'>) => Promise<string>
  readonly resolve: (
    ref: string,
    expected: { readonly taskId: string; readonly scopeKey: string; readonly operation: string },
  ) => Promise<ReferenceBinding>
}

type Reason =
  | 'PORT'
  | 'CLOCK'
  | 'INVALID'
  | 'WRITE_UNCONFIRMED'
  | 'SCOPE'
  | 'EXPIRED'
  | 'OPERATION'
  | 'STALE'
  | 'NOT_AUTHORIZED'

/**
 * Returns `never`, so it can also stand as the right side of `??` or of a conditional, as in
 * `load(...) ?? fail('SCOPE')`.
 */
function fail(reason: Reason): never {
  throw codedError(`HARNESS_REFERENCE_${reason}`)
}

function identifier(value: unknown): string {
  if (matches(value, IDENTIFIER)) return value
  throw codedError('HARNESS_TOOL_INVALID')
}

/**
 * Callers and ports cannot change a binding after its checks, since those run on a frozen copy. A
 * value that cannot be cloned as JSON ends as INVALID.
 */
function copyOf<Value>(value: Value): Value {
  try {
    return frozenJsonClone(value) as unknown as Value
  } catch {
    return fail('INVALID')
  }
}

export function createHarnessReferences(ports: ReferencePorts): HarnessReferences {
  const { load, putIfAbsent, readCurrent, authorize, clock = Date.now, createId = () => `ref-${randomUUID()}` } = ports
  if (![load, putIfAbsent, readCurrent, authorize].every((port) => typeof port === 'function')) fail('PORT')
  // A clock that gave NaN would make `expiresAt <= now()` false, and no reference would ever
  // expire; hence the check on each reading.
  function now(): number {
    const time = clock()
    return Number.isSafeInteger(time) && time >= 0 ? time : fail('CLOCK')
  }

  return Object.freeze<HarnessReferences>({
    async issue(input) {
      const keys = ['taskId', 'scopeKey', 'sourceId', 'version', 'kind', 'operations', 'expiresAt'] as const
      const given = exactRecord(copyOf(input), keys, () => fail('INVALID'), ['value']) as unknown as typeof input
      const { taskId, scopeKey, sourceId, kind, version, operations, expiresAt } = given
      for (const id of [taskId, scopeKey, sourceId]) identifier(id)
      // Repeated operations are refused: `['read', 'read']` has length 2 but a set of size 1.
      const isValid =
        isOneOf(kind, KINDS) &&
        typeof version === 'string' &&
        version !== '' &&
        Number.isSafeInteger(expiresAt) &&
        expiresAt > now() &&
        Array.isArray(operations) &&
        operations.length >= 1 &&
        operations.length <= MAX_OPERATIONS &&
        new Set(operations).size === operations.length
      if (!isValid) fail('INVALID')
      for (const operation of operations) identifier(operation)
      const ref = identifier(createId())
      const binding = Object.freeze({ ref, ...given })
      const isStored = (await putIfAbsent(ref, binding)) === true
      // Canonical JSON makes the order of keys irrelevant. A ref that was already taken, or a
      // binding that is missing or different when read back, means that no ref is handed out.
      if (!isStored || canonicalJson((await load(ref)) ?? null) !== canonicalJson(binding)) fail('WRITE_UNCONFIRMED')
      return ref
    },

    async resolve(ref, { taskId, scopeKey, operation }) {
      const binding = copyOf((await load(identifier(ref))) ?? fail('SCOPE'))
      // Somebody else's reference looks like none at all.
      if (binding.ref !== ref || binding.taskId !== taskId || binding.scopeKey !== scopeKey) fail('SCOPE')
      // The end itself is already too late: with `expiresAt` 1000, a clock at 999 passes and one
      // at 1000 fails.
      if (binding.expiresAt <= now()) fail('EXPIRED')
      if (!binding.operations.includes(operation)) fail('OPERATION')
      const current = await readCurrent(binding)
      const facts = ['scopeKey', 'kind', 'sourceId', 'version'] as const
      // A source that no longer exists counts as stale, just like one whose version has moved on.
      if (!current || facts.some((fact) => current[fact] !== binding[fact])) fail('STALE')
      if ((await authorize({ binding, operation })) !== true) fail('NOT_AUTHORIZED')
      return binding
    },
  })
}
