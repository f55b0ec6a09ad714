import type { ItemSource } from '#shared/assistant/runtime/run-terms.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { safeInteger, text } from '#shared/kit/records.ts'
import { type RunScope, runScope } from '#shared/kit/runtime-scopes.ts'
import type { RuntimeEvent } from '../../records/runs/types.ts'

// A model call that is taken up again after a crash has to find the thoughts that it has already written.

const MAX_GENERATION = 10_000

const refuse = (field: string) => (): never => {
  throw codedError('ASSISTANT_PROVIDER_ITEM_IDENTITY_INVALID', `${field} is invalid`)
}

function reference(value: unknown, field: string): string {
  const id = text(value, { maxCodePoints: 180, trimmed: true }, refuse(field))
  return id.includes('\0') ? refuse(field)() : id
}

export interface ReasoningIdentity {
  readonly scope: RunScope
  readonly modelCallRef: string
  readonly source: ItemSource
  /** 1 until the model first calls a tool, and one more with every call. */
  readonly generation?: number
}

export function createAssistantProviderReasoningItemIdV1({
  generation: given = 1,
  ...identity
}: ReasoningIdentity): string {
  const scope = runScope(identity.scope)
  const modelCallRef = reference(identity.modelCallRef, 'modelCallRef')
  const source = reference(identity.source, 'source')
  const generation = safeInteger(given, { min: 1, max: MAX_GENERATION }, refuse('generation'))
  const named = { scope, modelCallRef, source, generation }
  return `reasoning-item-${digest('assistant-provider-recovery-reasoning-v1', named).slice(0, 32)}`
}

/** What was started between the preparation of this model call and that of the next. */
export function assistantProviderItemIdsForModelCallV1(
  events: readonly RuntimeEvent[],
  modelCallRef: string,
): ReadonlySet<string> {
  const wanted = reference(modelCallRef, 'modelCallRef')
  const ids = new Set<string>()
  let active: string | undefined
  for (const event of Array.isArray(events) ? (events as readonly RuntimeEvent[]) : []) {
    const isPreparation = event.kind === 'model-request-prepared' && event.modelPurpose === 'task'
    if (isPreparation && typeof event.modelCallRef === 'string') active = event.modelCallRef
    if (event.kind === 'item-started' && active === wanted && typeof event.itemId === 'string') ids.add(event.itemId)
  }
  return ids
}
