/*
 * Binds the item, id and proof helpers to one run store, for the parts that drive a cloud run.
 * Items are found and written through the store, ids are digests of the scope and a request or
 * tool call, and a proof links the model call that ended to the one that comes next. Clock and
 * process store are optional because just some of the methods use them.
 */
import type { ItemKind } from '#shared/assistant/runtime/run-terms.ts'
import { digest } from '#shared/kit/canonical-json.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { GenerationProof } from '../schema/identity.ts'
import type { ProviderProcessRunState, ProviderStartDescriptor } from '../types.ts'
import { ensureRunItem, type ProviderItem } from './ensure-item.ts'
import { generationProofOf } from './generation-proof.ts'
import type { ItemRunStore } from './item-writer.ts'
import { findRunItem, readAllRunEvents } from './run-reads.ts'
import { nowFromRuntimeClockV1 } from './runtime-checks.ts'

export interface RuntimeSupportOptions {
  readonly runtimeStore: { readonly runStore: ItemRunStore }
  /** Whoever writes items needs it. */
  readonly clock?: () => number
  /** Whoever continues a run after a question needs it. */
  readonly processRunStore?: {
    readonly readStartDescriptor: (input: {
      readonly scope: RunScope
    }) => Promise<{ readonly status: string; readonly descriptor?: ProviderStartDescriptor }>
  }
}

/** Every attempt to start or resume a request sends the same id, so the service never starts it twice. */
export const createStableClientRunId = (scope: RunScope, requestId: string): string =>
  `ps-${digest('assistant-provider-process-client-run-v1', { scope, requestId }).slice(0, 48)}`

/**
 * The same tool call in the same scope gives the same id after a restart, so its item can be found
 * again. The kind stays outside the digest.
 */
export const deterministicItemId = (kind: ItemKind, scope: RunScope, toolCallId: string): string =>
  `${kind}-${digest('assistant-provider-process-tool-item-v1', { scope, toolCallId }).slice(0, 36)}`

/** What the parts of a running cloud run share. It keeps nothing between its calls. */
export function createAssistantProviderProcessRuntimeSupportV1(options: RuntimeSupportOptions) {
  const { clock, processRunStore } = options
  const { runStore } = options.runtimeStore

  return Object.freeze({
    createStableClientRunId,
    deterministicItemId,
    findItem: (scope: RunScope, itemId: string) => findRunItem(runStore, scope, itemId),
    // The clock is touched when a time is needed, so support created without one can still find
    // items and prove generations.
    ensureItem: (item: ProviderItem) => ensureRunItem(runStore, () => nowFromRuntimeClockV1(clock!), item),

    async generationProofFor(
      scope: RunScope,
      previousState: ProviderProcessRunState | null | undefined,
      nextModelCallRef: string,
    ): Promise<GenerationProof | null> {
      // Continuing the same model call crosses no boundary, so there is nothing to prove.
      if (!previousState || previousState.identity.modelCallRef === nextModelCallRef) return null
      let previous = previousState.identity.modelCallRef
      // A state whose identity lacks the model call falls back to the start descriptor; any status
      // but ok leaves it unknown, and the answer is null.
      if (!previous) {
        const started = await processRunStore?.readStartDescriptor({ scope })
        previous = started?.status === 'ok' ? started.descriptor?.modelCallRef : undefined
      }
      // All conditions are tested first, because reading the run's events means going through
      // every page.
      const isDue = previousState.terminal && previous && nextModelCallRef && runStore.readEvents
      return isDue
        ? generationProofOf(scope, await readAllRunEvents(runStore, scope), previous!, nextModelCallRef)
        : null
    },
  })
}

export type RuntimeSupport = ReturnType<typeof createAssistantProviderProcessRuntimeSupportV1>
