/*
 * Turns a run's attachments and tool media into assets that the model can be given. `resolve`
 * matches a message's attachments to captured sources, has each uploaded and returns text and
 * media parts in order; the adapter does the same for tool outcomes and reads references back by
 * asset id. Earlier messages follow one of two ways: a plan that shows their media again, or a
 * catalog that names them. Both are set up by `prepareHistory`, which has to run before the
 * earlier messages are resolved or described.
 */
import type { MediaReference, UserPart } from '#shared/assistant/model/wire-records.ts'
import {
  sourcesOfOutcomes,
  sourceForOutcome,
  assetIdsForOutcome,
  assertSourceBatch,
} from '../../records/media/tool-media.ts'
import type { MessageMediaMethods } from '../../records/harness/store-methods.ts'
import { catalog, type HistoryCatalog } from '../../records/media/history-references.ts'
import { createMediaTurnInputAdapter, nativeToolMediaTypes } from '../../records/media/turn-media.ts'
import type { ThreadMessage } from '../../records/threads/types.ts'
import { threadScopeOf } from '../../store/thread-of-run.ts'
import type { MediaHistoryMethods } from '../../records/harness/media-methods.ts'
import type { MessageMediaSource } from '../../records/media/types.ts'
import { mediaCaption } from '../../records/media/user-references.ts'
import type { ModelMediaInput } from '../model/port-context.ts'
import type { MessageContents } from '../model/user-reference-input.ts'
import { createHistoricalMessageMediaPlan } from './history-plan.ts'
import { attachmentRefDigestOf } from './message-proof.ts'
import { failMedia, locators } from './message-plan.ts'
import { createHarnessMediaUploadOwner, type MediaUploadOwnerOptions } from './upload-owner.ts'

// How the media of a run reach its model: each as an asset that was sent once, under the name that the user knows.

export interface RunMediaInput extends MessageContents {
  readonly adapter: ModelMediaInput
}

export interface MessageMediaInputOptions extends MediaUploadOwnerOptions {
  readonly runtimeStore: {
    readonly runStore: MediaUploadOwnerOptions['runtimeStore']['runStore'] & Partial<MediaHistoryMethods>
    /**
     * Needed by the catalog alone: a caller that sets `onDemandHistoricalMedia` must pass it.
     */
    readonly threadStore?: Pick<MessageMediaMethods, 'readHarnessMessageAttachmentDirectory'>
  }
  /** Earlier media are shown again. */
  readonly historicalMedia?: boolean
  /** Earlier media are named, and read when the model asks for them. */
  readonly onDemandHistoricalMedia?: boolean
}

export function createMessageMediaInput(options: MessageMediaInputOptions): RunMediaInput {
  const { selection, scope } = options
  const { runStore } = options.runtimeStore
  const { processInput, capability: modelTurn } = selection
  const uploads = createHarnessMediaUploadOwner(options)
  // Reads the store on each call and keeps nothing, because captures and uploads change the state
  // between calls.
  const readSources = async () => (await runStore.readHarnessMediaSources({ scope })).state.sources
  const readUploads = async () => (await runStore.readHarnessMediaUploads({ scope })).state

  const { processInput: capability, prepare } = createMediaTurnInputAdapter({
    processInput,
    modelTurn,
    async readReferences({ assetIds, signal }) {
      const { entries } = await readUploads()
      const references: MediaReference[] = []
      for (const assetId of assetIds) {
        // An asset must belong to exactly one verified upload. With none or with two, it is
        // unclear which source to send, and the turn fails.
        const bound = Object.values(entries).filter(
          (entry) => entry.assetId === assetId && entry.state === 'metadata-verified',
        )
        const [entry] = bound
        if (!entry || bound.length > 1) return failMedia('ASSET_BINDING')
        // Awaited one by one, so the references keep the order of `assetIds`.
        references.push(await uploads.ensure({ sourceId: entry.sourceId, mode: entry.mode, signal }))
      }
      return references
    },
  })

  const { historicalMedia, onDemandHistoricalMedia, clock = Date.now } = options
  // When both options are set, the on-demand way wins and no plan is made.
  const plan =
    historicalMedia && !onDemandHistoricalMedia
      ? createHistoricalMessageMediaPlan({ runtimeStore: { runStore: runStore as never }, scope, capability, clock })
      : undefined
  // Replaced by each catalog preparation. Until the first one, `describeHistory` answers null.
  let listed: HistoryCatalog | undefined

  async function prepareCatalog(
    messages: readonly ThreadMessage[],
    { signal }: { readonly signal?: AbortSignal },
  ): Promise<void> {
    // An aborted signal skips the read and ends like a run that is missing, stopping or finished.
    const run = signal?.aborted ? null : await runStore.getRun({ scope })
    if (!run || run.stopIntent || run.terminal) return failMedia('STOPPED')
    const thread = threadScopeOf(scope)
    const { threadStore } = options.runtimeStore
    listed = catalog({
      runDigest: run.runDigest,
      types: nativeToolMediaTypes(processInput, modelTurn),
      readProofs: (messageIds) => threadStore!.readHarnessMessageAttachmentDirectory({ scope: thread, messageIds }),
    })
    await listed.prepare(messages)
  }

  return Object.freeze<RunMediaInput>({
    ...(plan && { prepareHistory: plan.prepare }),
    ...(onDemandHistoricalMedia && {
      prepareHistory: prepareCatalog,
      describeHistory: (message) => listed?.describe(message) ?? null,
    }),
    async resolve({ messageId, role, body, attachmentRefs }, { current, signal }) {
      // Null means that no media parts are made for the message. Without a plan this holds for
      // every message but the current one.
      if (attachmentRefs.length === 0 || (!current && !plan?.selected(messageId))) return null
      // Comes after the null answers, so messages of other roles are refused only when their media
      // would be shown.
      if (role !== 'user') return failMedia('MESSAGE')
      const named = locators(attachmentRefs)
      const sources = Object.values(await readSources())
      const parts: UserPart[] = [{ type: 'text', text: body }]
      for (const locator of named) {
        if (signal?.aborted) failMedia('STOPPED')
        const digest = attachmentRefDigestOf(locator.id)
        // Message, attachment digest and kind must all agree, since the same attachment may occur
        // in several messages.
        const original = sources.filter(({ origin, type }) => {
          const { messageId: id, attachmentRefDigest } = origin as MessageMediaSource['origin']
          return id === messageId && attachmentRefDigest === digest && type === locator.kind
        })
        // Sources are not captured here. One must already exist, and two would leave the choice
        // open.
        if (original.length !== 1) failMedia('ORIGINAL_SOURCE_MISSING')
        const { sourceId } = original[0]!
        const { id } = await uploads.ensure({ sourceId, mode: `native-${locator.kind}`, signal })
        // The caption stands directly before its medium so that the model can tell which name
        // belongs to which. A message with two attachments gives 1 + 2 × 2 = 5 parts.
        parts.push(mediaCaption(locator, current), { type: 'media', assetId: id })
      }
      return Object.freeze(parts.map((part) => Object.freeze(part)))
    },
    adapter: Object.freeze<ModelMediaInput>({
      processInput: capability,
      prepare,
      async validateToolMedia(outcomes) {
        // Outcomes that name no media are left out, and if none remain the store is not read.
        const named = outcomes.filter(({ outcome }) => outcome.mediaSourceIds !== undefined)
        if (named.length === 0) return
        // The outcomes are checked as one batch, so the capability's limits are held against them
        // together.
        assertSourceBatch(sourcesOfOutcomes(scope, named, await readSources()), capability)
      },
      async prepareToolMedia(callId, outcome, signal) {
        const sources = await readSources()
        const question = { scope, callId, outcome, sources }
        const { sourceId, type } = sourceForOutcome(question)
        // The upload has to be finished before the uploads are read below, or the new asset's id
        // would be missing from them.
        await uploads.ensure({ sourceId, mode: `native-${type}`, signal })
        return assetIdsForOutcome({ ...question, uploads: await readUploads() })
      },
    }),
  })
}
