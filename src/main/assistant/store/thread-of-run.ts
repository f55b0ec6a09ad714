import {
  type CanvasScope,
  canvasScope,
  type RunScope,
  type ThreadScope,
  threadScope,
} from '#shared/kit/runtime-scopes.ts'

export function threadScopeOf({ runId: _runId, ...scope }: RunScope): ThreadScope {
  return threadScope(scope)
}

export function canvasScopeOf({ threadId: _threadId, ...scope }: ThreadScope): CanvasScope {
  return canvasScope(scope)
}
