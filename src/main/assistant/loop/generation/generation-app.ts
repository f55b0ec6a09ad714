/*
 * Puts together the parts that media generation needs and leaves the work itself to them. The
 * account, the journal, the selections and the executions are built once and shared by all runs;
 * `createTool` then adds a domain and a tool that belong to a single run. Calls take one of two
 * ways: a source that `usesV2` accepts is quoted and looked up through the V2 selection and
 * journal, any other through the first media selection. Later parts take earlier ones as
 * arguments, so the order of the constants matters.
 */
import type { ToolSource } from '#shared/assistant/formats/tool-source.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { resolveHarnessModelBinding } from '#main/account/cloud/model-http/model-binding.ts'
import { type AccountNeeds, createManualAccount } from '#main/generation/manual/account.ts'
import type { GenerationExecution as DeliveryPorts } from '#main/generation/delivery/register.ts'
import { createLiveCatalog, type LiveCatalogNeeds } from '#main/generation/manual/prices/live-catalog.ts'
import type { ImageReader } from '#main/generation/records/references/image-facts.ts'
import type { AssetReaders } from '#main/generation/runs/v2/delivery/result-download.ts'
import { imageParent } from '../../records/generation/images/run-binding.ts'
import { usesV2 } from '../../records/generation/plan-identity.ts'
import { enabled as hasLimits } from '../../records/generation/spending/ledger.ts'
import { mediaFundingParent } from '../../records/generation/submission/funding-parent.ts'
import { generationQuoteAllowance } from '../../records/policy/execution-policy.ts'
import type { ExecutionPolicyV1 } from '../../records/policy/types.ts'
import type { OwnedRuntimeRouter } from '../../store/router-types.ts'
import { createHarnessGenerationDomain, type GenerationDomainNeeds } from './generation-domain.ts'
import { createHarnessGenerationExecution, type GenerationExecutionNeeds } from './generation-execution.ts'
import { createHarnessGenerationTool, type GenerationTool, type GenerationToolNeeds } from './generation-tool.ts'
import {
  createGenerationJournal,
  createMainGenerationV2Port,
  createReferencePort,
  createVoicePort,
} from './journal-ports.ts'
import { createMjActionSettings, type ReadMjActionOperation } from './mj-action-settings.ts'
import { createHarnessImageCatalogOwner, type ImageCatalogOwner } from './images/catalog-owner.ts'
import { createHarnessImageExecution } from './images/image-execution.ts'
import { createImageSelection } from './images/image-selection.ts'
import { createHarnessMediaRunExecution } from './media/media-execution.ts'
import { createMediaIntentPort, createMediaRunSelection } from './media/media-selection.ts'
import { createRunAccount } from './run-account.ts'
import { readExecutionPolicy } from './run-policy.ts'
import { createMainGenerationV2Execution } from './run-v2-execution.ts'
import { createMainGenerationV2Selection, type SelectionNeeds } from './run-v2-selection.ts'

export interface GenerationAppNeeds
  extends
    AccountNeeds,
    Pick<LiveCatalogNeeds, 'priceCatalog'>,
    Pick<SelectionNeeds, 'observeGeneration' | 'waitForPoll'> {
  readonly runtimeStore: OwnedRuntimeRouter
  readonly storage: GenerationExecutionNeeds['storage']
  readonly delivery: DeliveryPorts
  readonly decoding: ImageReader & AssetReaders
  readonly clock: () => number
}

/**
 * What differs from run to run. Everything else a tool needs comes from the shared parts below.
 */
export type RunGenerationNeeds = Pick<GenerationDomainNeeds, 'scope' | 'broker' | 'canvasDomain'> &
  Pick<GenerationToolNeeds, 'sourceReader' | 'resolveNode' | 'addReference' | 'notify'>

export interface GenerationApp {
  /** For the runs that may choose only among the pictures that the service runs. */
  readonly imageCatalog: ImageCatalogOwner
  /** Makes an image node a follow-up of an earlier picture. */
  readonly readMidjourneyAction: ReadMjActionOperation
  /** One for each run. */
  readonly createTool: (run: RunGenerationNeeds) => GenerationTool
}

/** What all runs need to generate: the account, its catalogue, the journal and the files of results. */
export function createGenerationApp(needs: GenerationAppNeeds): GenerationApp {
  const { runtimeStore, storage, delivery, decoding, cloud, readSettings, clock } = needs
  const { runStore } = runtimeStore
  const account = createManualAccount(needs)
  // The journal, voice, reference and intent ports all stand on this one object, so what one of
  // them records goes through the same place as what the others read.
  const records = createGenerationJournal({ runStore, clock })
  const journal = createMainGenerationV2Port(records)
  const voice = createVoicePort(records)

  // Null when the run has no policy, or when its policy has limits of its own according to the
  // spending ledger. Otherwise the allowance comes from the policy and the operations recorded so
  // far, read at each call, so that a later quote sees the earlier ones.
  async function readGenerationBudget(scope: RunScope): Promise<string | null> {
    const policy = await readExecutionPolicy(runStore, scope)
    if (!policy || hasLimits(policy)) return null
    return generationQuoteAllowance(policy as ExecutionPolicyV1, (await records.read({ scope })).operations)
  }

  // Both media selections spread this object, so they pay through the same account, budget and
  // clock. `satisfies` checks the shape but keeps these members from becoming optional.
  const paying = {
    account,
    async readFundingParent(scope, terms) {
      const { state } = await runStore.readHarnessModelSession({ scope })
      // `now` and `newCharge` stand after the spread, so they win over the same names in `terms`.
      // The session state is read for each request, not held from the start.
      return mediaFundingParent(state, { ...terms, now: clock(), newCharge: true })
    },
    readGenerationBudget,
    clock,
  } satisfies Partial<SelectionNeeds>
  // `needs` is spread first, so that the members named after it win where a name occurs twice.
  const selection = createMainGenerationV2Selection({
    ...needs,
    ...paying,
    catalog: createLiveCatalog({ ...needs, account }),
    images: decoding,
    journal,
    references: createReferencePort(records),
    voice,
  })
  const firstSelection = createMediaRunSelection({ ...paying, intentPort: createMediaIntentPort(records) })
  // Called with a run's scope, this gives the digest of the run's account. `account` above works
  // the other way round and finds a connection by its digest.
  const runAccount = createRunAccount({ runStore, readSettings })
  const results = {
    runtimeStore,
    jobs: delivery.jobs,
    readers: decoding,
    // Only scheme, host and port remain; a path in the base URL is dropped. The connection is
    // looked up when the origin is asked for, as it depends on the account of the result.
    apiOriginOf: (accountDigest: string) => new URL(account.connectionOf(accountDigest).baseUrl).origin,
    allowLoopback: cloud.allowLoopback,
    clock,
  }
  // Images find their funding parent through `imageParent`, with the terms just as given. This
  // selection takes no budget reader, unlike the two that spread `paying`.
  const imageSelection = createImageSelection({
    account,
    async readFundingParent(scope, terms) {
      const { state } = await runStore.readHarnessModelSession({ scope })
      return imageParent(state, terms)
    },
    clock,
  })
  // The same owner goes into the execution and into the returned app, so a run's choice among
  // pictures and its execution rest on one catalogue.
  const imageCatalog = createHarnessImageCatalogOwner({
    account: runAccount,
    readSettings,
    readSnapshot: imageSelection.readCatalogSnapshot,
  })
  const execution = createHarnessGenerationExecution({
    runtimeStore,
    storage,
    delivery,
    readSettings,
    account: runAccount,
    selection: {
      // Decided for each plan when it is quoted, so one execution serves both kinds of source.
      quote: (plan, ...given) => (usesV2(plan.source) ? selection : firstSelection).quote(plan, ...given),
    },
    run: createHarnessMediaRunExecution({
      ...results,
      selection: firstSelection,
      runV2: createMainGenerationV2Execution({ ...results, selection, journal }),
      wait: needs.waitForPoll,
    }),
    images: {
      catalog: imageCatalog,
      selection: imageSelection,
      run: createHarnessImageExecution({ ...results, selection: imageSelection, wait: needs.waitForPoll }),
    },
  })

  return Object.freeze<GenerationApp>({
    imageCatalog,
    readMidjourneyAction: createMjActionSettings({
      account,
      runAccount,
      readSettings,
      // The settings are read at each call, so a model changed after start-up is found here.
      modelBinding: (kind, itemId) => resolveHarnessModelBinding(readSettings(), kind, itemId),
      clock,
    }),
    createTool(run) {
      // This must divide the sources as `quote` does. If a plan were recorded on one way and
      // looked up on the other, the domain would not find it and would prepare a new one.
      const readIntent = (source: ToolSource) =>
        usesV2(source) ? journal.read(source) : firstSelection.readIntent(source)
      // Made for each run because scope and broker are the run's own, while the execution and the
      // voice port are shared.
      const domain = createHarnessGenerationDomain({ ...run, execution, readIntent, voice, account: runAccount, clock })
      return createHarnessGenerationTool({ ...run, runStore, domain, clock })
    },
  })
}
