/*
 * Finds the canvas, thread and run scopes inside any value and can move them to another canvas, so
 * that callers and records may name the same canvas differently. Keys alone decide what counts as
 * a scope; the validator of its kind then checks it. Both walks remember the objects they have
 * met, so shared and cyclic values come to an end.
 */
import { isPlainObject } from '#shared/kit/records.ts'
import {
  type CanvasScope,
  canvasScope,
  type RunScope,
  runScope,
  scopeDigest,
  threadScope,
} from '#shared/kit/runtime-scopes.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { isSnapshot, mapSnapshot } from '../../records/harness/snapshot.ts'
import { canvasScopeOf } from '../thread-of-run.ts'

// A record whose keys are exactly those of a scope is one, however deep it lies; with one key more it is data.

export type ExactScopeKind = 'canvas' | 'thread' | 'run'

const REQUIRED_KEYS = ['workspaceId', 'projectId', 'canvasId', 'workflowScopeKey']
const VALIDATE = { canvas: canvasScope, thread: threadScope, run: runScope }

/** Null for anything that is no scope. */
export function exactScopeKind(value: unknown): ExactScopeKind | null {
  if (!isPlainObject(value)) return null
  const keys = Object.keys(value)
  // Seven is the four required keys plus workflowId, threadId and runId.
  if (keys.length < REQUIRED_KEYS.length || keys.length > 7) return null
  if (!REQUIRED_KEYS.every((key) => Object.hasOwn(value, key))) return null
  // Sorting makes the order of keys irrelevant; workflowId is optional and does not change the
  // kind. A runId without a threadId is no scope.
  const own = keys.filter((key) => !REQUIRED_KEYS.includes(key) && key !== 'workflowId').sort()
  if (own.length === 0) return 'canvas'
  if (own.join() === 'threadId') return 'thread'
  return own.join() === 'runId,threadId' ? 'run' : null
}

const membersOf = (value: unknown): readonly unknown[] =>
  Array.isArray(value) ? value : isPlainObject(value) ? Object.values(value) : []

/** Every scope in a value, validated. */
export function findExactScopes(value: unknown): readonly CanvasScope[] {
  const scopes: CanvasScope[] = []
  const seen = new Set<unknown>()
  const pending: unknown[] = [value]
  while (pending.length > 0) {
    const next = pending.pop()
    if (typeof next !== 'object' || next === null || seen.has(next)) continue
    seen.add(next)
    // A scope is not searched further. Other members are pushed in reverse, since pop takes the
    // last: [a, b] goes on as b, a, and a comes off first.
    const kind = exactScopeKind(next)
    if (kind) scopes.push(VALIDATE[kind](next))
    else pending.push(...membersOf(next).toReversed())
  }
  return scopes
}

type TargetOf = (canvas: CanvasScope) => CanvasScope | null

function translate(scope: object, kind: ExactScopeKind, targetOf: TargetOf): object {
  const valid: CanvasScope & Partial<RunScope> = VALIDATE[kind](scope)
  const canvas = canvasScopeOf(valid)
  const target = targetOf(canvas)
  // Without a move, a frozen scope stays the same object and an unfrozen one gives way to its
  // validated form.
  if (!target || scopeDigest(target) === scopeDigest(canvas)) return Object.isFrozen(scope) ? scope : valid
  const { threadId, runId } = valid
  return VALIDATE[kind]({ ...target, ...(threadId && { threadId }), ...(runId && { runId }) })
}

/**
 * The value with every scope moved to the canvas that `targetOf` names for it; null keeps the scope. What was frozen and
 * has not changed stays the same object; copies are frozen.
 */
export function mapExactScopes<Value>(value: Value, targetOf: TargetOf): Value {
  const mapped = new Map<unknown, unknown>()

  function mapMembers(source: object, copy: UnknownRecord | unknown[]): unknown {
    // Entered before the members are walked, so a cycle finds the copy instead of recursing
    // without end.
    mapped.set(source, copy)
    let isChanged = !Object.isFrozen(source)
    for (const [key, member] of Object.entries(source)) {
      const result = map(member)
      isChanged ||= result !== member
      ;(copy as Record<string, unknown>)[key] = result
    }
    Object.freeze(copy)
    // A frozen source without changes replaces its copy, also for later places that refer to it.
    if (!isChanged) mapped.set(source, source)
    return mapped.get(source)
  }

  function map(next: unknown): unknown {
    if (typeof next !== 'object' || next === null) return next
    if (mapped.has(next)) return mapped.get(next)
    const kind = exactScopeKind(next)
    if (kind) {
      const scope = translate(next, kind, targetOf)
      mapped.set(next, scope)
      return scope
    }
    if (Array.isArray(next)) return mapMembers(next, [])
    if (isSnapshot(next)) return mapSnapshot(next, map)
    return isPlainObject(next) ? mapMembers(next, {}) : next
  }

  return map(value) as Value
}
