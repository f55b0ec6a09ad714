/*
 * Takes in the bytes that came with a run's goal message or from a tool's read, and later opens or
 * lists what the run holds. Both captures build a source record from checked input, ask whether
 * the run already has it, and otherwise store the blob and append the record. Message media are
 * proved by the thread store, tool media by the rules that belong to their schema. The same
 * records also supply the labelled rows shown to the user.
 */
import { sha256 } from '#primitives'
import { canonicalJson, snapshotExact } from '#shared/kit/canonical-json.ts'
import type { MediaKind } from '#shared/canvas/types.ts'
import { isPlainObject } from '#shared/kit/records.ts'
import {
  detectAudioMimeType,
  detectImageMimeType,
  detectVideoMimeType,
} from '#main/media/types/generated-media-validation.ts'
import type { CapturedSource, MediaSourceMethods } from '../../records/harness/media-methods.ts'
import { harnessRuns } from '../../records/harness/owned-run.ts'
import { snapshotOf } from '../../records/harness/snapshot.ts'
import { applyMediaSource, cleanSource, sourcesOf, toolRulesOf } from '../../records/media/media-sources.ts'
import { cleanMessageSource, messageSourceId } from '../../records/media/message-sources.ts'
import { cleanReceipt, makeSource, MAX_RECEIPT_BYTES } from '../../records/media/native-read.ts'
import {
  type HarnessMediaSource,
  MEDIA_SOURCE_KIND,
  type MessageMediaOrigin,
  type ToolMediaSource,
} from '../../records/media/types.ts'
import type { MediaPresentationSource } from '../../records/presentation/types.ts'
import type { DerivedRunState } from '../../records/runs/types.ts'
import { threadScopeOf } from '../../store/thread-of-run.ts'
import type { RunStorePorts } from '../../store/types.ts'
import { openMediaBlobsLater, readMediaBlob } from '../media/blob-store.ts'

// The run store's operations on the media of a run. The bytes are in place before their record is written.

const HISTORY = '历史 · '
/**
 * Counts code points, with the ellipsis included and the history prefix left out.
 */
const MAX_HISTORY_LABEL = 55

function fail(reason: 'OWNER' | 'INPUT' | 'BYTES' | 'CHANGED' | 'MESSAGE_CHANGED' | 'MISSING'): never {
  throw new Error(`HARNESS_MEDIA_SOURCE_${reason}`)
}
/**
 * Compares by content through canonical text, so two objects built separately can be equal.
 */
const same = (a: unknown, b: unknown): boolean => canonicalJson(a) === canonicalJson(b)

const DETECT = { image: detectImageMimeType, video: detectVideoMimeType, audio: detectAudioMimeType } as const

export const detectMimeType = (type: MediaKind, bytes: Uint8Array): string => DETECT[type](bytes, '')

type ThreadStore = RunStorePorts['threadStore']

type Attachment = Pick<MessageMediaOrigin, 'messageId' | 'attachmentRefDigest'>

/**
 * Picks two fields out of the attachment, so a whole origin can be passed and nothing else of it
 * reaches the store.
 */
const questionOf = ({ record }: DerivedRunState, { messageId, attachmentRefDigest }: Attachment) => ({
  scope: threadScopeOf(record.scope),
  messageId,
  attachmentRefDigest,
})

async function messageRow(
  state: DerivedRunState,
  threadStore: ThreadStore,
  source: HarnessMediaSource,
): Promise<MediaPresentationSource | null> {
  const { sourceId, type, schema } = source
  const origin = source.origin as MessageMediaOrigin
  // Looks for the goal input through which this message became a later goal. Both the id and the
  // digest must fit, so an altered message does not count.
  const application = state.mainGoalInputs?.applications.find(
    ({ nextGoal, sourceMessageDigest }) =>
      nextGoal.sourceMessageId === origin.messageId && sourceMessageDigest === origin.messageDigest,
  )
  // Media taken for a new goal stay out of the list until that goal has been applied to the run.
  if (schema === 'main-goal-media-source-v1' && !application) return null
  const { proof, label, nodeId } = await threadStore.readHarnessMessageMediaLabel(questionOf(state, origin))
  if (!same(proof, origin)) fail('MESSAGE_CHANGED')
  // Spreading splits the label by code points, so the cut cannot halve a surrogate pair. A label
  // of 60 becomes its first 54 and an ellipsis, 55 in all. Only historical sources use the short
  // form; others show the full label.
  const letters = [...label]
  const short = letters.length > MAX_HISTORY_LABEL ? `${letters.slice(0, MAX_HISTORY_LABEL - 1).join('')}…` : label
  const shown = schema === 'main-historical-media-source-v1' ? `${HISTORY}${short}` : label
  const afterLocalTurnId = application?.afterTurnId
  // The key is left out, not set to undefined, when no goal input was found.
  return { sourceId, type, label: shown, nodeId, ...(afterLocalTurnId && { afterLocalTurnId }) }
}

function toolRow(state: DerivedRunState, source: ToolMediaSource): MediaPresentationSource {
  const { assertOrigin, describe, attachmentOf } = toolRulesOf(source.schema)!
  assertOrigin(state, source)
  const { sourceId, type, origin } = source
  const known = describe(source)
  // Rules that have attachmentOf belong to tool sources that go back to a message's attachment, so
  // these carry the history prefix too.
  const label = attachmentOf ? `${HISTORY}${known.label}` : known.label
  // The label stands last because known has one of its own, which would otherwise replace the
  // prefixed one.
  return { sourceId, type, afterLocalTurnId: origin.localTurnId, ...known, label }
}

/** The media of a run as the user knows them. */
export async function mediaPresentationSources(
  state: DerivedRunState,
  threadStore: ThreadStore,
): Promise<readonly MediaPresentationSource[]> {
  const rows: MediaPresentationSource[] = []
  // Rows are made one after another in the order of the sources. A source that fails its check
  // rejects the whole list; only a null row is skipped.
  for (const source of Object.values(sourcesOf(state).sources)) {
    const row =
      source.origin.kind === 'tool'
        ? toolRow(state, source as ToolMediaSource)
        : await messageRow(state, threadStore, source)
    if (row) rows.push(row)
  }
  return Object.freeze(rows)
}

export function createHarnessMediaSourceMethods({
  ownedRoot,
  load,
  appendMutation,
  threadStore,
}: RunStorePorts): MediaSourceMethods {
  const owned = harnessRuns(load, () => fail('OWNER'))
  const blobs = openMediaBlobsLater(ownedRoot)

  const proofOf = (state: DerivedRunState, attachment: Attachment): Promise<MessageMediaOrigin> =>
    threadStore.readHarnessMessageMediaProof(questionOf(state, attachment))

  function readInput<const Key extends string>(input: object, keys: readonly Key[]) {
    if (!isPlainObject(input)) return fail('INPUT')
    // The bytes are kept apart from the plain fields that snapshotExact checks. Buffer.from copies
    // them, so a caller that changes its array later cannot change what is hashed and stored.
    const { bytes, ...rest } = input
    const fields = snapshotExact(rest, keys)
    return bytes instanceof Uint8Array ? { ...fields, bytes: Buffer.from(bytes) } : fail('BYTES')
  }

  /** Null for a source that the run does not have yet. */
  async function repeated(state: DerivedRunState, source: HarnessMediaSource): Promise<CapturedSource | null> {
    const known = sourcesOf(state).sources[source.sourceId]
    if (!known) return null
    if (!same(known, source)) fail('CHANGED')
    // A repeat is confirmed only if the stored bytes can still be read; the result of the read is
    // not needed.
    readMediaBlob(blobs(), state.record.scope, source)
    return Object.freeze({ sourceJson: canonicalJson(known), duplicate: true })
  }

  /** The record is written only onto the very state in which its source was proved. */
  async function record(
    state: DerivedRunState,
    source: HarnessMediaSource,
    bytes: Uint8Array,
    now: number,
    proveAgain: () => Promise<void>,
  ): Promise<CapturedSource> {
    const { scope, cursor } = state.record
    const sourceJson = canonicalJson(source)
    // The payload's version and the cursor both come from the state passed in. Neither is worked
    // out again after the waiting, unlike in the history captures.
    const payload = { version: sourcesOf(state).version + 1, sourceJson, now }
    // A trial on a shallow copy, so that a source the run would refuse fails before its bytes are
    // written.
    applyMediaSource({ ...state }, payload, cursor)
    const written = blobs().write({ scope, bytes })
    if (written.sha256 !== source.sha256 || written.sizeBytes !== source.sizeBytes) fail('BYTES')
    await proveAgain()
    // The run is loaded again, which repeats the ownership check, but the cursor is still the
    // earlier one. If the run has moved on meanwhile, the two no longer agree.
    await appendMutation(await owned(scope), cursor, MEDIA_SOURCE_KIND, payload, now)
    return Object.freeze({ sourceJson, duplicate: false })
  }

  return Object.freeze<MediaSourceMethods>({
    async captureHarnessMessageMediaSource(input) {
      const fields = readInput(input, ['scope', 'attachmentRefDigest', 'type', 'mimeType', 'now'])
      const { bytes, type, mimeType } = fields
      const attachmentRefDigest = fields.attachmentRefDigest as string
      const found = await owned(fields.scope)
      const { runDigest, goal } = found.record
      // The message is taken from the run's goal, not from the input, so a caller can choose an
      // attachment but not another message.
      const origin = await proofOf(found, { messageId: goal.sourceMessageId, attachmentRefDigest })
      // The id is derived from the run and the origin, not from the bytes. Other bytes for the
      // same attachment therefore meet the existing record under the same id, and repeated fails
      // with CHANGED.
      const source = cleanMessageSource({
        schema: 'main-media-source-v1',
        sourceId: messageSourceId(runDigest, origin),
        runDigest,
        goalRevision: goal.revision,
        origin,
        type,
        mimeType,
        sha256: sha256(bytes),
        sizeBytes: bytes.length,
      })
      // Loaded again because the run may have changed while the proof was awaited; record needs
      // the latest cursor.
      const state = await owned(fields.scope)
      const known = await repeated(state, source)
      if (known) return known
      return record(state, source, bytes, fields.now as number, async () => {
        if (!same(await proofOf(state, origin), origin)) fail('MESSAGE_CHANGED')
      })
    },

    async captureHarnessToolMediaSource(input) {
      const fields = readInput(input, ['scope', 'readReceiptJson', 'now'])
      const { bytes, readReceiptJson: text } = fields
      const state = await owned(fields.scope)
      if (typeof text !== 'string' || Buffer.byteLength(text) > MAX_RECEIPT_BYTES) return fail('INPUT')
      const receipt = cleanReceipt(JSON.parse(text))
      // The receipt must already be in the exact form that cleaning and canonical JSON give it.
      // Anything they would drop or rewrite makes the texts differ.
      if (canonicalJson(receipt) !== text) fail('INPUT')
      const source = makeSource(state.record.runDigest, receipt)
      // The receipt's claims are checked against the bytes themselves, with the cheap length test
      // before the hash and the type detection.
      const isSame =
        bytes.length === source.sizeBytes &&
        sha256(bytes) === source.sha256 &&
        detectMimeType(source.type, bytes) === source.mimeType
      if (!isSame) fail('BYTES')
      // A repeat never reaches record, so the origin of a source already held is checked against
      // the run here.
      if (sourcesOf(state).sources[source.sourceId]) toolRulesOf(source.schema)!.assertOrigin(state, source)
      const known = await repeated(state, source)
      // Nothing was asked of the thread store, so there is no proof to repeat before the append.
      return known ?? record(state, source, bytes, fields.now as number, async () => undefined)
    },

    async openHarnessMediaSource(input) {
      const { scope, sourceId } = snapshotExact(input, ['scope', 'sourceId']) as unknown as typeof input
      const state = await owned(scope)
      const { sources } = sourcesOf(state)
      // Asks for an own key, so an id such as "constructor" is not found on the prototype.
      const source = Object.hasOwn(sources, sourceId) ? cleanSource(sources[sourceId]) : fail('MISSING')
      const rules = toolRulesOf(source.schema)
      rules?.assertOrigin(state, source as ToolMediaSource)
      // There are three cases. A message source is proved by its origin, a tool source that goes
      // back to an attachment by that attachment, and any other tool source has nothing to ask the
      // thread about.
      const attachment = rules ? rules.attachmentOf?.(source as ToolMediaSource) : (source.origin as MessageMediaOrigin)
      if (attachment && !same(await proofOf(state, attachment), attachment)) fail('MESSAGE_CHANGED')
      // Opened under the loaded run's scope, with the hash and size from its record, so the caller
      // supplies only the id.
      const blob = blobs().open({ scope: state.record.scope, sha256: source.sha256, sizeBytes: source.sizeBytes })
      return Object.freeze({ ...blob, sourceJson: canonicalJson(source) })
    },

    readHarnessMediaSources: async (input) => snapshotOf(sourcesOf(await owned(snapshotExact(input, ['scope']).scope))),

    readHarnessMediaPresentationSources: async (input) =>
      snapshotOf(await mediaPresentationSources(await owned(snapshotExact(input, ['scope']).scope), threadStore)),
  })
}
