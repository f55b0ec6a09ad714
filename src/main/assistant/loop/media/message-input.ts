import type { MediaReference, UserPart } from '#shared/assistant/model/wire-records.ts'
import {
  sourcesOfOutcomes,
  sourceForOutcome,
  assetIdsForOutcome,
  assertSourceBatch,
} from '../../records/media/tool-media.ts'
import { createMediaTurnInputAdapter } from '../../records/media/turn-media.ts'
import type { MessageMediaSource } from '../../records/media/types.ts'
import { mediaCaption } from '../../records/media/user-references.ts'
import type { ModelMediaInput } from '../model/port-context.ts'
import type { MessageContents } from '../model/user-reference-input.ts'
import { attachmentRefDigestOf } from './message-proof.ts'
import { failMedia, locators } from './message-plan.ts'
import { createHarnessMediaUploadOwner, type MediaUploadOwnerOptions } from './upload-owner.ts'

// How the media of a run reach its model: each as an asset that was sent once, under the name that the user knows.

export interface RunMediaInput extends MessageContents {
  readonly adapter: ModelMediaInput
}

export function createMessageMediaInput(options: MediaUploadOwnerOptions): RunMediaInput {
  const { selection, scope } = options
  const { runStore } = options.runtimeStore
  const { processInput, capability: modelTurn } = selection
  const uploads = createHarnessMediaUploadOwner(options)
  const readSources = async () => (await runStore.readHarnessMediaSources({ scope })).state.sources
  const readUploads = async () => (await runStore.readHarnessMediaUploads({ scope })).state

  const { processInput: capability, prepare } = createMediaTurnInputAdapter({
    processInput,
    modelTurn,
    async readReferences({ assetIds, signal }) {
      const { entries } = await readUploads()
      const references: MediaReference[] = []
      for (const assetId of assetIds) {
        const bound = Object.values(entries).filter(
          (entry) => entry.assetId === assetId && entry.state === 'metadata-verified',
        )
        const [entry] = bound
        if (!entry || bound.length > 1) return failMedia('ASSET_BINDING')
        references.push(await uploads.ensure({ sourceId: entry.sourceId, mode: entry.mode, signal }))
      }
      return references
    },
  })

  return Object.freeze<RunMediaInput>({
    async resolve({ messageId, role, body, attachmentRefs }, { current, signal }) {
      if (attachmentRefs.length === 0 || !current) return null
      if (role !== 'user') return failMedia('MESSAGE')
      const named = locators(attachmentRefs)
      const sources = Object.values(await readSources())
      const parts: UserPart[] = [{ type: 'text', text: body }]
      for (const locator of named) {
        if (signal?.aborted) failMedia('STOPPED')
        const digest = attachmentRefDigestOf(locator.id)
        const original = sources.filter(({ origin, type }) => {
          const { messageId: id, attachmentRefDigest } = origin as MessageMediaSource['origin']
          return id === messageId && attachmentRefDigest === digest && type === locator.kind
        })
        if (original.length !== 1) failMedia('ORIGINAL_SOURCE_MISSING')
        const { sourceId } = original[0]!
        const { id } = await uploads.ensure({ sourceId, mode: `native-${locator.kind}`, signal })
        parts.push(mediaCaption(locator, true), { type: 'media', assetId: id })
      }
      return Object.freeze(parts.map((part) => Object.freeze(part)))
    },
    adapter: Object.freeze<ModelMediaInput>({
      processInput: capability,
      prepare,
      async validateToolMedia(outcomes) {
        const named = outcomes.filter(({ outcome }) => outcome.mediaSourceIds !== undefined)
        if (named.length === 0) return
        assertSourceBatch(sourcesOfOutcomes(scope, named, await readSources()), capability)
      },
      async prepareToolMedia(callId, outcome, signal) {
        const sources = await readSources()
        const question = { scope, callId, outcome, sources }
        const { sourceId, type } = sourceForOutcome(question)
        await uploads.ensure({ sourceId, mode: `native-${type}`, signal })
        return assetIdsForOutcome({ ...question, uploads: await readUploads() })
      },
    }),
  })
}
