/*
 * Keeps the preparation of a starting task's message media as events in the run's own log.
 * Beginning reads the attachments from the thread, turns them into an intent and appends it;
 * finishing appends ready or failed. Both answer a repeat from what is already kept, so a caller
 * can send the same call again. Writes go through one append step, which takes the version and the
 * cursor from the loaded state it is given.
 */
import { canonicalJson, snapshotExact } from '#shared/kit/canonical-json.ts'
import { isOneOf } from '#shared/kit/values.ts'
import type { MessagePreparationMethods } from '../../records/harness/run-methods.ts'
import { harnessRuns } from '../../records/harness/owned-run.ts'
import { snapshotOf } from '../../records/harness/snapshot.ts'
import { journalOf } from '../../records/journal/apply-event.ts'
import { EMPTY_SESSION } from '../../records/model/session.ts'
import { cleanIntent, failPreparation, preparationOf, uses } from '../../records/media/message-preparation.ts'
import { messageSourceId } from '../../records/media/message-sources.ts'
import { MESSAGE_MEDIA_KIND, type MessageMediaIntent } from '../../records/media/types.ts'
import { classifyUserReferences, isMedia } from '../../records/media/user-references.ts'
import type { DerivedRunState } from '../../records/runs/types.ts'
import { threadScopeOf } from '../../store/thread-of-run.ts'
import type { RunStorePorts } from '../../store/types.ts'
import { planMessageMediaSources } from '../media/message-plan.ts'
import { attachmentRefDigestOf } from '../media/message-proof.ts'

// The run store's operations on the media with which a task begins.

const MAX_REMOTE = 4

/**
 * The limit is 4 and entries must differ, because intentOf compares the length of this list with
 * the number of sources marked remote.
 */
const isDistinctList = (value: unknown): value is readonly string[] =>
  Array.isArray(value) && value.length <= MAX_REMOTE && new Set(value).size === value.length

export function createMessageMediaPreparationMethods({
  load,
  appendMutation,
  threadStore,
}: Pick<RunStorePorts, 'load' | 'appendMutation' | 'threadStore'>): MessagePreparationMethods {
  // Loads a run for the methods below and fails with OWNER when harnessRuns refuses it.
  const owned = harnessRuns(load, () => failPreparation('OWNER'))

  // The given state must be the one on which the caller decided: its cursor is the expected
  // position of the write, and its preparation version plus one becomes the new version. At
  // version 0 the payload says 1.
  async function append(state: DerivedRunState, event: object, now: number) {
    const payload = { version: preparationOf(state).version + 1, eventJson: canonicalJson(event), now }
    const appended = await appendMutation(state, state.record.cursor, MESSAGE_MEDIA_KIND, payload, now)
    return snapshotOf(preparationOf(appended.state))
  }

  // Builds the intent from the goal's source message and the budget offer without writing
  // anything, so a failure here leaves the run as it was.
  async function intentOf({ record, modelSession }: DerivedRunState, remote: readonly string[]) {
    const { scope, goal, runDigest } = record
    // The assertions rest on the caller having passed the run through uses first.
    const offer = modelSession!.budgetOffer!
    const { registryRevision, confirmationId } = offer
    const question = { scope: threadScopeOf(scope), messageId: goal.sourceMessageId }
    // What remains after the two message fields, attachmentRefs among it, is what
    // classifyUserReferences reads its references from.
    const { messageId, messageDigest, ...named } = await threadStore.readHarnessMessageAttachmentLocators(question)
    const { locators, mediaRefs } = classifyUserReferences(named.attachmentRefs, { groupReferences: true })
    const media = locators.filter(isMedia)
    if (media.length > 0) {
      // Whether the model takes them is known before anything is written.
      const referenceAssets = media.map(({ nodeId, kind }) => ({ sourceNodeId: nodeId, type: kind }))
      planMessageMediaSources({ attachmentRefs: mediaRefs, referenceAssets, selection: offer })
    }
    // The source id is derived from the run digest and the origin, so the same message and
    // attachment in the same run lead to the same input for it.
    const sources = media.map(({ id, kind }) => {
      const attachmentRefDigest = attachmentRefDigestOf(id)
      const origin = { kind: 'message', messageId, messageDigest, attachmentRefDigest } as const
      const type = kind as MessageMediaIntent['sources'][number]['type']
      const isRemote = remote.includes(attachmentRefDigest)
      return { sourceId: messageSourceId(runDigest, origin), attachmentRefDigest, type, remote: isRemote }
    })
    // A remote digest must name one of the media found. With two digests given and one source
    // matched, 1 is not 2 and the intent is refused.
    if (sources.filter((source) => source.remote).length !== remote.length) failPreparation('INTENT')
    return cleanIntent({
      schema: 'main-message-media-preparation-v1',
      runDigest,
      goalRevision: goal.revision,
      registryRevision,
      budgetOfferId: confirmationId,
      messageId,
      messageDigest,
      sources,
    })
  }

  return Object.freeze<MessagePreparationMethods>({
    // The parts are taken from one loaded state, so they describe the same moment of the run.
    async readHarnessMessageMediaPreparationEvidence(input) {
      const state = await owned(snapshotExact(input, ['scope']).scope)
      return Object.freeze({
        run: state.record,
        preparation: preparationOf(state),
        session: state.modelSession ?? EMPTY_SESSION,
        journal: journalOf(state),
      })
    },

    readHarnessMessageMediaPreparation: async (input) =>
      snapshotOf(preparationOf(await owned(snapshotExact(input, ['scope']).scope))),

    async beginHarnessMessageMediaPreparation(input) {
      const keys = ['scope', 'remoteAttachmentRefDigests', 'now'] as const
      const { scope, remoteAttachmentRefDigests: remote, now } = snapshotExact(input, keys)
      const found = await owned(scope)
      if (!uses(found) || !isDistinctList(remote)) return failPreparation('INTENT')
      const intent = await intentOf(found, remote)
      // The run is loaded again because the thread was read in between. A record added meanwhile
      // would make the cursor of the first load out of date.
      const state = await owned(scope)
      const { intent: known } = preparationOf(state)
      if (!known) return append(state, { type: 'begun', intent }, now as number)
      // An intent that is already there is compared, not replaced. The order of the remote digests
      // makes no difference, since they survive only as a flag on each source; a different set
      // gives another intent and fails with IDENTITY.
      return canonicalJson(known) === canonicalJson(intent)
        ? snapshotOf(preparationOf(state))
        : failPreparation('IDENTITY')
    },

    async finishHarnessMessageMediaPreparation(input) {
      const { scope, status, reason, now } = snapshotExact(input, ['scope', 'status', 'reason', 'now'])
      // Ready must come with a null reason, since the event written for it below has no place for
      // one.
      if (!isOneOf(status, ['ready', 'failed']) || (status === 'ready' && reason !== null)) failPreparation('EVENT')
      const state = await owned(scope)
      const { phase, failure } = preparationOf(state)
      // The same ending sent twice is answered from the state. A different ending goes on to
      // append.
      if (phase === status && failure === reason) return snapshotOf(preparationOf(state))
      return append(state, status === 'ready' ? { type: status } : { type: status, reason }, now as number)
    },
  })
}
