import { AsyncLocalStorage } from 'node:async_hooks'
import { isAbsolute } from 'node:path'
import { runScope, scopeDigest, type RunScope } from '#shared/kit/runtime-scopes.ts'
import { comparablePath } from '#main/platform/files/paths.ts'

// Some operations wait for the page or for other owners between their writes. They take the folder's turn for one step
// at a time, and each step proves anew that it still belongs to the operation that was admitted.

type Step = <Result>(operation: () => Promise<Result>) => Promise<Result>

interface StepContext {
  active: boolean
  readonly rootKey: string
  readonly runDigest: string
  readonly step: Step
}

export interface StepPlace {
  readonly rootPath: string
  readonly scope: RunScope
  /** Takes the folder's turn for one operation. */
  readonly step: Step
}

const contexts = new AsyncLocalStorage<StepContext>()

function refuse(): never {
  const error = new Error('Provider storage step no longer belongs to its admitted owner')
  throw Object.assign(error, { code: 'ASSISTANT_PROVIDER_STORAGE_STEP_SCOPE_INVALID' })
}

/** Until `operation` has ended, every step of its run in this folder goes through `step`. */
export async function withProviderStorageStepsV1<Result>(
  { rootPath, scope, step }: StepPlace,
  operation: () => Promise<Result>,
): Promise<Result> {
  if (!isAbsolute(rootPath) || typeof step !== 'function' || typeof operation !== 'function') return refuse()
  const place = { rootKey: comparablePath(rootPath), runDigest: scopeDigest(runScope(scope)) }
  const context: StepContext = { active: true, ...place, step }
  try {
    return await contexts.run(context, operation)
  } finally {
    context.active = false
  }
}

export async function withCurrentProviderStorageStepV1<Result>(
  rootPath: string,
  scope: RunScope,
  operation: () => Promise<Result>,
): Promise<Result> {
  const context = contexts.getStore()
  if (!context) return operation()
  const isOurs = context.rootKey === comparablePath(rootPath) && context.runDigest === scopeDigest(runScope(scope))
  return context.active && isOurs ? context.step(operation) : refuse()
}
