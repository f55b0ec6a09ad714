/*
 * Keeps the latest snapshot of what the service reports about a run's media, and checks it before
 * it is stored. applyMediaEvidence checks the event, parses and cleans the snapshot, compares its
 * task and revision with what is known, and hands it to verifySnapshotSources, which matches its
 * items against the recorded turns. The draft changes only after all of this has passed, and the
 * new snapshot then replaces the held one whole.
 */
import type { ProcessMediaCapability, TurnMediaSnapshot } from '#shared/assistant/model/wire-records.ts'
import { canonicalJson, snapshotExact } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { isHarnessRun } from '../harness/owned-run.ts'
import { codecOf } from '../model/codecs.ts'
import { NO_MODEL_TURNS } from '../model/turn-records.ts'
import type { HarnessModelSession, ModelTurnRecord, ModelTurnRecords } from '../model/types.ts'
import type { DerivedRunState, RunReducer } from '../runs/types.ts'
import { taskMediaCapability } from './media-sources.ts'
import type { MediaEvidence } from './types.ts'

// What the service says of the media that a task has shown to its model. Only displays read it.

export const MAX_SNAPSHOT_BYTES = 524_288

export const NO_EVIDENCE: MediaEvidence = Object.freeze({ version: 0, snapshot: null })

export const evidenceOf = ({ mainMediaEvidence }: Pick<DerivedRunState, 'mainMediaEvidence'>): MediaEvidence =>
  mainMediaEvidence ?? NO_EVIDENCE

export function failEvidence(reason: string): never {
  throw codedError(`HARNESS_MEDIA_EVIDENCE_${reason}`)
}

type Item = TurnMediaSnapshot['items'][number]

/**
 * An initial medium must be a media part of a user message. For any other source a tool message
 * has to match in turn, call and asset id together, so the right asset under another call does not
 * count.
 */
function isShown({ request }: ModelTurnRecord, { id, source, sourceTurnId, toolCallId }: Item): boolean {
  return request.input.input.messages.some((message) => {
    if (source === 'initial') {
      return message.role === 'user' && message.content.some((part) => part.type === 'media' && part.assetId === id)
    }
    return (
      message.role === 'tool' &&
      message.sourceTurnId === sourceTurnId &&
      message.toolCallId === toolCallId &&
      message.mediaAssetIds.includes(id)
    )
  })
}

/** Every medium stands in the very turn that the service names. */
export function verifySnapshotSources(
  snapshot: TurnMediaSnapshot,
  { turns }: Pick<ModelTurnRecords, 'turns'>,
  session: Pick<HarnessModelSession, 'turns'>,
  { readEvidence }: ProcessMediaCapability,
): TurnMediaSnapshot {
  // Gathered from all the turns, because id, hash and mode may match a reference that another turn
  // lists. The check of where the medium was shown uses the named turn alone.
  const known = turns.flatMap(({ request }) => request.input.referenceAssets)
  for (const item of snapshot.items) {
    const { id, sha256, mode, turnId, turnIndex, requestState, deliveryState } = item
    // The snapshot uses the service's turn ids, while records are kept under local ones. The
    // acknowledgement links the two, so a turn without one cannot be matched.
    const record = turns.find(({ request }) => session.turns[request.localTurnId]?.ack?.turnId === turnId)
    const { input, localTurnId } = record?.request ?? {}
    // record is tested first, which is what lets the later lines assume input and localTurnId. A
    // medium reported as included needs a turn that was dispatched, and an explicit asset
    // acknowledgement counts only if the capability names that kind of evidence.
    const isBorneOut =
      record &&
      input!.turnIndex === turnIndex &&
      input!.taskId === snapshot.taskId &&
      known.some((reference) => reference.id === id && reference.sha256 === sha256 && reference.mode === mode) &&
      isShown(record, item) &&
      (requestState !== 'included' || session.turns[localTurnId!]!.dispatched) &&
      (deliveryState !== 'explicit_asset_ack' || readEvidence === 'explicit-asset-ack')
    if (!isBorneOut) failEvidence('SOURCE_MISMATCH')
  }
  return snapshot
}

const fail = () => failEvidence('RECORD_UNCONFIRMED')

/** The reducer of `harness-media-evidence-recorded`. */
export const applyMediaEvidence: RunReducer = (draft, payload) => {
  const { version, snapshotJson, now } = snapshotExact(payload, ['version', 'snapshotJson', 'now'])
  const held = evidenceOf(draft)
  const { authorization, ack } = draft.modelSession ?? {}
  const capability = taskMediaCapability(draft)
  // The version must be exactly one above the held one, so the first event carries 1 and the same
  // event cannot be applied twice.
  const isNext =
    isHarnessRun(draft) &&
    version === held.version + 1 &&
    Number.isSafeInteger(now) &&
    (now as number) >= 1 &&
    typeof snapshotJson === 'string' &&
    Buffer.byteLength(snapshotJson) <= MAX_SNAPSHOT_BYTES
  // A capability exists only when the session has an authorization for this run and an
  // acknowledgement. The assertions on both below rest on this line.
  if (!isNext || !capability) return fail()
  const snapshot = codecOf(authorization!.capability).cleanTurnMediaSnapshot(JSON.parse(snapshotJson))
  // The cleaned snapshot must serialize to the very text that came in, so anything that cleaning
  // would drop or alter is refused.
  const isSame = snapshot.taskId === ack!.taskId && canonicalJson(snapshot) === snapshotJson
  // With revision 5 held, 6 is taken, 5 only if its text is identical, and 4 is refused. An
  // identical repeat still raises the version by one.
  const isNews =
    !held.snapshot ||
    snapshot.revision > held.snapshot.revision ||
    (snapshot.revision === held.snapshot.revision && canonicalJson(held.snapshot) === snapshotJson)
  if (!isSame || !isNews) return fail()
  verifySnapshotSources(snapshot, draft.modelTurns ?? NO_MODEL_TURNS, draft.modelSession!, capability)
  draft.mainMediaEvidence = Object.freeze({ version: held.version + 1, snapshot })
}
