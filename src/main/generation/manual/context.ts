/*
 * Builds the one frozen object through which previews, quotes, runs and action reads reach the
 * account, the live catalogue, the price policies and the stored records. The account is made
 * first because the catalogue and the policies are built on it. One clock is handed to the parts
 * that judge age, so their times can be compared.
 */
import type { MediaKind } from '#shared/canvas/types.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import type { CanvasStorageRuntime } from '#main/storage/grants/runtime.ts'
import { resolveHarnessModelBinding } from '#main/account/cloud/model-http/model-binding.ts'
import type { AssetReaders } from '../runs/v2/delivery/result-download.ts'
import type { ImageReader } from '../records/references/image-facts.ts'
import type { GenerationExecution } from '../delivery/register.ts'
import { createGenerationFileStore } from '../delivery/worker/file-store.ts'
import { createQuoteLapse } from '../runs/prices/quote-lapse.ts'
import { type AccountNeeds, createManualAccount } from './account.ts'
import { createLiveCatalog } from './prices/live-catalog.ts'
import type { GenerationPriceCatalog } from './prices/price-catalog.ts'
import { createPricePolicies } from './prices/price-policy.ts'
import { createManualGenerationTarget } from './saved-node.ts'

/** The failure's own code, and the one that the page was told. */
export interface PriceFailure {
  /**
   * Empty when the failure carried no code that could be read.
   */
  readonly code: string
  readonly errorCode: string
}

export interface ManualDiagnostics {
  readonly localFailure?: (operation: 'price-preview' | 'quote', request: UnknownRecord, failure: PriceFailure) => void
  /** Answers the sink for the events of one attempt. */
  readonly bind?: (attempt: Readonly<Record<string, string>>) => (event: object, taskId?: string) => void
}

export interface ManualNeeds extends AccountNeeds, GenerationExecution {
  readonly storage: CanvasStorageRuntime
  readonly priceCatalog: GenerationPriceCatalog
  readonly decoding: ImageReader & AssetReaders
  readonly diagnostics?: ManualDiagnostics
  readonly clock?: () => number
  readonly waitForPoll?: (milliseconds: number, signal?: AbortSignal) => Promise<void>
}

export type ManualContext = ReturnType<typeof createManualGenerationV2Context>

/** What previews, quotes and runs share. Its boot id makes every quote die with the process. */
export function createManualGenerationV2Context(needs: ManualNeeds) {
  const { readSettings, jobs, clock = Date.now } = needs
  const account = createManualAccount(needs)
  const catalog = createLiveCatalog({ ...needs, account, clock })
  const policies = createPricePolicies({ account, clock })

  // The needs are spread first so that the values after them win. Without the later clock, a
  // caller that left it out would give the context an undefined one instead of Date.now.
  return Object.freeze({
    ...needs,
    clock,
    account,
    catalog,
    policies,
    quoteLapse: createQuoteLapse(clock),
    records: createGenerationFileStore(jobs),
    viewOf: createManualGenerationTarget({ ...needs, bootId: crypto.randomUUID() }),
    // Settings are read on each call, so a binding follows the current settings and not those at
    // start-up.
    modelBinding: (kind: MediaKind, modelItemId: string) =>
      resolveHarnessModelBinding(readSettings(), kind, modelItemId),
    // Both are cleared together: a quote that fails with a sign of stale prices calls this, and
    // the next attempt should not mix old observations with new ones.
    clearPriceObservations(): void {
      catalog.clear()
      policies.clear()
    },
  })
}
