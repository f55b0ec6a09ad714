import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { isOneOf } from '#shared/kit/values.ts'
import type { RunItem } from '../../records/runs/types.ts'
import { pieceOf, type ProjectedEnvelope } from './answer-envelopes.ts'
import { createAssistantProviderReasoningItemIdV1 } from './item-identity.ts'
import type { ItemWriter } from './item-writer.ts'

export interface ReasoningItemsNeeds {
  readonly scope: RunScope
  readonly modelCallRef: string
  readonly items: ItemWriter
  readonly findItem: (itemId: string) => Promise<RunItem | undefined>
  /** Only when a model call is taken up again: the items that it has written before. */
  readonly readItemsOfCall: (() => Promise<readonly RunItem[]>) | null
  readonly onText: () => void
  readonly onMark: () => void
  readonly refuseRecovery: (message: string) => never
}

/** The thoughts of one model call: an item for each source, and new ones after every call of a tool. */
export function createReasoningItems(needs: ReasoningItemsNeeds) {
  const { findItem, items, modelCallRef, onMark, onText, readItemsOfCall, refuseRecovery, scope } = needs
  let generation = 1
  const known = new Map<string, RunItem>()

  /** Thoughts of earlier versions have ids that nothing tells. */
  async function findUnnamed(source: string): Promise<RunItem | undefined> {
    const ofCall = (await readItemsOfCall?.()) ?? []
    const [found, ...others] = ofCall.filter(
      (item) => item.kind === 'reasoning' && item.source === source && item.state === 'started',
    )
    return others.length > 0 ? refuseRecovery('provider recovery has ambiguous legacy reasoning items') : found
  }

  async function complete(key: string, item: RunItem): Promise<void> {
    if (item.state === 'completed') return
    known.set(key, await items.complete(item, 'stop', { status: 'unknown' }))
    onMark()
  }

  async function completeAll(): Promise<void> {
    for (const [key, item] of known) await complete(key, item)
  }

  return Object.freeze({
    completeAll,
    /** Pieces of one source that came together; only the last of them may be final. */
    async record(envelopes: readonly ProjectedEnvelope[]): Promise<void> {
      const { final, providerProjection, source } = envelopes.at(-1)!
      if (!isOneOf(source, ['provider-reasoning-content', 'provider-reasoning-summary'])) return
      const key = `${generation}:${source}`
      const itemId = createAssistantProviderReasoningItemIdV1({ scope, modelCallRef, source, generation })
      let item = known.get(key)
      if (!item && providerProjection) item = (await findItem(itemId)) ?? (await findUnnamed(source))
      if (!item) {
        item = await items.start({ itemId, kind: 'reasoning', source })
        onMark()
      }
      const [first, ...others] = envelopes.filter(({ delta }) => delta !== '').map(pieceOf)
      if (first) {
        item = await items.append(item, first, ...others)
        onText()
      }
      known.set(key, item)
      if (final) await complete(key, item)
    },
    /** What the model thinks next follows the call of a tool. */
    async beginGeneration(): Promise<void> {
      await completeAll()
      generation += 1
    },
  })
}
