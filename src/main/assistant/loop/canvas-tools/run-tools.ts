/*
 * Builds the tools of one run, and the object through which their outcomes are verified,
 * confirmed, reconciled and amended. The reading tools come first, because their query domain and
 * resolvers feed the writing, frame and generation tools. The source reader needs the finished
 * tool list while the tools need the reader, so it receives the list as a function. Record access
 * by the reader and by the returned methods goes through `owner.run`, with the storage owner
 * captured for the run's scope at the start; `release` gives that owner back.
 */
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { verifyRetainedMutationResult } from '../../records/canvas-plans/retained-change.ts'
import { replayHarnessJournal } from '../../records/journal/replay.ts'
import { harnessRegistryPolicy } from '../../records/registry/revisions.ts'
import type { ExecutionReference } from '../../records/runs/types.ts'
import type { HarnessToolOutcome } from '../../records/tools/types.ts'
import type { OwnedRuntimeRouter, RunStorageOwner } from '../../store/router-types.ts'
import type { ReadDefaultConfiguration } from '../generation/default-configuration.ts'
import type { GenerationApp } from '../generation/generation-app.ts'
import type { ImageSelectingPlan } from '../generation/images/catalog-owner.ts'
import { resolveTranscript } from '../generation/transcripts.ts'
import { createHarnessToolSource, createToolRegistry, type HarnessToolSource } from '../kernel/tool-source.ts'
import type { CanvasBroker } from './broker.ts'
import type { RegisteredCanvasBroker } from './canvas-broker.ts'
import { createHarnessCanvasAppDomain } from './canvas-app-domain.ts'
import { createHarnessConfigurationTool } from './configuration-tool.ts'
import { createHarnessCanvasDraftTool } from './create-draft-tool.ts'
import { createReadingTools, type ReadingStorage } from './reading/reading-tools.ts'
import { createHarnessFrameDomain, type VideoFrameAccess } from './frames/frame-domain.ts'
import { resolveFrameReference } from './frames/frame-references.ts'
import { createHarnessFrameTool } from './frames/frame-tool.ts'
import type { HarnessReferences } from './references.ts'
import { assembleCanvasTools } from './tool-set.ts'
import type { CanvasAppDomain, CanvasTool, RunTools, RunToolsInput } from './types.ts'
import { addVerifiedReference } from './verified-references.ts'
import { createHarnessMutationDomain } from './writing/mutation-domain.ts'
import { createWritingTools } from './writing/writing-tools.ts'

export interface RunToolsNeeds {
  readonly runtimeStore: OwnedRuntimeRouter
  readonly broker: Pick<RegisteredCanvasBroker, keyof CanvasBroker | 'forget'>
  readonly references: HarnessReferences
  readonly readDefaultConfiguration: ReadDefaultConfiguration
  readonly storage: ReadingStorage & VideoFrameAccess['storage']
  readonly guard: VideoFrameAccess['guard']
  readonly videoFrames: VideoFrameAccess['runtime']
  readonly generation: GenerationApp
  readonly clock: () => number
  /** Lets the run store take a reference that was just proven. */
  readonly noteVerified: (reference: ExecutionReference) => void
}

export interface BuiltRunTools extends RunTools {
  readonly sourceReader: HarnessToolSource
}

/** What a new media node of this run takes when the model names nothing, and what it may choose from. */
function withMediaChoices(
  { readContext }: CanvasAppDomain,
  { registryRevision }: RunToolsInput,
  { readDefaultConfiguration, generation }: Pick<RunToolsNeeds, 'readDefaultConfiguration' | 'generation'>,
): CanvasAppDomain['readContext'] {
  // Taken once from the run's registry revision, so all calls of one run follow the same policy.
  const { generationPurposes, qualifiedImageCatalog } = harnessRegistryPolicy(registryRevision)
  return async (scope, source, signal = new AbortController().signal) => {
    const context = await readContext(scope, source, signal)
    const { kind } = source.arguments
    // A busy canvas, or a revision with neither policy, gets the context back without any choices
    // added.
    if ((!generationPurposes && !qualifiedImageCatalog) || context.readiness === 'busy') return context
    if (kind === 'image' && !generationPurposes) {
      // A rejection here, also one caused by the signal, becomes `image-unavailable` in the
      // context instead of failing the call.
      const imageChoices = await generation.imageCatalog.qualify(source, context, signal).catch(() => null)
      return imageChoices ? { ...context, imageChoices } : { ...context, readiness: 'image-unavailable' }
    }
    // Reached by kinds other than `image`, and by `image` too once the revision has generation
    // purposes. Unlike above, a rejection goes on to the caller, while a missing default merely
    // leaves the context as it was.
    const defaultConfiguration = await readDefaultConfiguration(source, context, signal)
    return defaultConfiguration ? { ...context, defaultConfiguration } : context
  }
}

/** A tool reads the run's records as the model port declared it there, also when a page asks in its place. */
function createSourceReader(
  { runtimeStore }: RunToolsNeeds,
  { registryRevision }: RunToolsInput,
  owner: RunStorageOwner,
  toolsOf: () => readonly CanvasTool[],
): HarnessToolSource {
  // Built anew for each read, because the tool list does not exist yet when this function is
  // called. Building it at once would touch the `tools` constant of `createRunTools` before its
  // initialization and throw.
  const reader = () => createHarnessToolSource(runtimeStore.runStore, createToolRegistry(registryRevision, toolsOf()))
  return Object.freeze<HarnessToolSource>({
    read: (key) => owner.run(() => reader().read(key)),
    readStarted: (key) => owner.run(() => reader().readStarted(key)),
    readForRecovery: (key) => owner.run(() => reader().readForRecovery(key)),
    readOutcome: (key) => owner.run(() => reader().readOutcome(key)),
  })
}

export function createRunTools(needs: RunToolsNeeds, input: RunToolsInput): BuiltRunTools {
  const { runtimeStore, broker, storage, clock, references, noteVerified, videoFrames } = needs
  const { scope, registryRevision } = input
  const { runStore } = runtimeStore
  // The one owner for the whole run: the reader, `addReference` and the methods returned below all
  // work through it until `release`.
  const owner = runtimeStore.captureRunStorageOwner(scope)
  const sourceReader = createSourceReader(needs, input, owner, () => tools)
  const domain = createHarnessCanvasAppDomain({ scope, broker })
  const addReference = async (reference: ExecutionReference) => {
    // Has to come before the write, since it is what lets the run store accept the reference.
    noteVerified(reference)
    await owner.run(() => addVerifiedReference(runStore, scope, reference))
  }
  const reading = createReadingTools({
    run: input,
    runtimeStore,
    broker,
    storage,
    sourceReader,
    readOverview: domain.readOverview,
    verifyMutation: verifyRetainedMutationResult,
    // Tries the ref as a frame first and as a transcript only when that yields null or undefined.
    // An error from the frame lookup is passed on and does not lead to the second try.
    async resolveOutput(state, nodeRef) {
      const frame = await resolveFrameReference({ runStore, scope, state, sourceReader, nodeRef })
      return frame ?? resolveTranscript({ runtimeStore, scope, state, sourceReader, nodeRef })
    },
    clock,
  })
  const readContext = withMediaChoices(domain, input, needs)
  const { imageCatalog } = needs.generation
  // Shared by the draft tool and the mutation domain, so an image selection meets the same check
  // on both ways to the canvas.
  const verifyImages = (plan: object, signal: AbortSignal) =>
    imageCatalog.verifyDraft(plan as ImageSelectingPlan, signal)
  const built: readonly CanvasTool[] = [
    ...reading.tools,
    createHarnessConfigurationTool({ scope, registryRevision, sourceReader, readContext, references, clock }),
    createHarnessCanvasDraftTool({
      scope,
      registryRevision,
      sourceReader,
      domain,
      readContext,
      references,
      addReference,
      verifyDraft: verifyImages,
    }),
    ...createWritingTools({
      scope,
      registryRevision,
      runStore,
      sourceReader,
      domain: createHarnessMutationDomain({
        scope,
        broker,
        queryDomain: reading.query,
        qualifyImageContext: imageCatalog.qualify,
        verifyImageSelection: verifyImages,
        readMidjourneyAction: needs.generation.readMidjourneyAction,
      }),
      resolvers: reading.resolvers,
      addReference,
    }),
    createHarnessFrameTool({
      scope,
      runStore,
      sourceReader,
      resolveNode: reading.resolvers.resolveNode,
      domain: createHarnessFrameDomain({ ...needs, runtime: videoFrames, scope, broker, query: reading.query }),
      addReference,
    }),
  ]
  // Kept apart from `built` because the amendments, quotes and image recoveries below call methods
  // of this very tool, not just the common tool interface.
  const generation = needs.generation.createTool({
    scope,
    broker,
    canvasDomain: domain,
    sourceReader,
    resolveNode: reading.resolvers.resolveNode,
    addReference,
    notify: input.notify,
  })
  // From here on the source reader can be used; its closure above reads this constant at each
  // call.
  const tools = assembleCanvasTools(registryRevision, [...built, generation])

  /** The journal holds it, the model asked for it, and what it changed was proven. */
  async function isOwnOutcome(callId: string, outcome: HarnessToolOutcome): Promise<boolean> {
    const { state: journal } = await runStore.readHarnessJournal({ scope })
    const { turns, toolCalls } = replayHarnessJournal(journal, scope.runId)
    // The search runs from the end, so if an id occurs in several turns, the latest one that asked
    // for it counts.
    const turn = turns.findLast(({ response }) => response?.toolCalls.some(({ id }) => id === callId))
    const call = turn?.response!.toolCalls.find(({ id }) => id === callId)
    const { prepared, result } = toolCalls[callId] ?? {}
    // The outcome must equal the result in the journal, whatever the order of its keys. A call
    // without a recorded result is never confirmed.
    if (!turn || !call || !result || canonicalJson(result) !== canonicalJson(outcome)) return false
    // Called for its checks alone, as the value is dropped. If it rejects, the verification
    // rejects as well and does not answer false.
    await sourceReader.readOutcome({ scope, localTurnId: turn.id, toolCallId: callId })
    // An outcome that committed nothing has no change to prove, so the journal's word is enough.
    if (outcome.effects !== 'committed') return true
    const { executionTruthRefs = [] } = (await runStore.getRun({ scope })) ?? {}
    const tool = tools.find(({ name }) => name === call.name)
    // Only exactly true confirms. A committed outcome whose tool is gone from the list or has no
    // `verifyResult` gives undefined here, and so false.
    return (await tool?.verifyResult?.(prepared, result, executionTruthRefs)) === true
  }

  return Object.freeze<BuiltRunTools>({
    tools,
    sourceReader,
    release() {
      broker.forget(scope)
      owner.release()
    },
    verifyOutcome: (callId, outcome) => owner.run(() => isOwnOutcome(callId, outcome)),
    confirmTool: (answer) =>
      owner.run(async () => {
        // Asks the tools one after the other in list order; the first that returns something ends
        // the search, and later tools never see the answer. Tools without `confirm` are passed
        // over.
        for (const { confirm } of tools) {
          const confirmed = await confirm?.(answer)
          if (confirmed) return { handled: true, ...confirmed }
        }
        return { handled: false, stopTask: false }
      }),
    reconcileOutcomes: (signal, recovery) =>
      owner.run(async () => {
        const outcomes: HarnessToolOutcome[] = []
        // Runs in sequence, so the outcomes stand in the order of the tools. If one tool rejects,
        // the whole call rejects and the outcomes gathered before it are not returned.
        for (const { reconcile } of tools) outcomes.push(...((await reconcile?.(signal, recovery)) ?? []))
        return outcomes
      }),
    // This and the methods after it go straight to the generation tool; `owner.run` puts them
    // under the same storage owner as the tool calls.
    amendMaterialLimit: (amendment) => owner.run(() => generation.amendSpending(amendment)),
    amendGeneration: (amendment) => owner.run(() => generation.amendGeneration(amendment)),
    refreshGenerationQuote: (id) => owner.run(() => generation.refreshGenerationQuote(id)),
    authorizeImageRecovery: (recovery) => owner.run(() => generation.authorizeImageRecovery(recovery)),
    finishImageRecovery: (recovery) => owner.run(() => generation.finishImageRecovery(recovery)),
  })
}
