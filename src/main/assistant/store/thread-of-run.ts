import {
  type CanvasScope,
  canvasScope,
  type RunScope,
  type ThreadScope,
  threadScope,
} from '#shared/kit/runtime-scopes.ts'

/** Keyed by scopes that can no longer change. */
const canvases = new WeakMap<CanvasScope, CanvasScope>()

export function threadScopeOf({ runId: _runId, ...scope }: RunScope): ThreadScope {
  return threadScope(scope)
}

/** Of a thread's scope or a run's. */
export function canvasScopeOf(scope: CanvasScope & Partial<RunScope>): CanvasScope {
  const known = canvases.get(scope)
  if (known) return known
  const { threadId: _threadId, runId: _runId, ...canvas } = scope
  const result = canvasScope(canvas)
  if (Object.isFrozen(scope)) canvases.set(scope, result)
  return result
}
