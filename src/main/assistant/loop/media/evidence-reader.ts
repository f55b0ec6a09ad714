/*
 * Fetches two things over the model's HTTP port: the metadata of one asset, and the service's
 * snapshot of a task's media. The selection is checked once at creation; after that, each answer
 * is cleaned and matched to the asset or task that was asked about. A snapshot builds on the
 * previous one, which supplies the revision to ask after and sets the floor that the new one may
 * not fall below.
 */
import type { ModelTurnHttp } from '#main/account/cloud/model-http/model-turn-http.ts'
import { cleanRuntimeMediaMetadata, type RuntimeMediaMetadata } from '#main/media/inputs/media-metadata.ts'
import { modelCodec } from '#shared/assistant/model/model-codec.ts'
import { cleanModelTurnMediaCapability } from '#shared/assistant/model/process-media.ts'
import type {
  ModelTurnCapability,
  ProcessMediaCapability,
  TurnMediaSnapshot,
} from '#shared/assistant/model/wire-records.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { freeze } from '#shared/kit/plain-json.ts'
import { HEX64_PATTERN, matches } from '#shared/kit/records.ts'
import { failEvidence, MAX_SNAPSHOT_BYTES, verifySnapshotSources } from '../../records/media/media-evidence.ts'
import { ASSET_ID } from '../../records/media/turn-media.ts'
import type { HarnessModelSession, ModelTurnRecords } from '../../records/model/types.ts'

const METADATA_BYTES = 16_384
/**
 * A task id enters the request path unencoded, so it matters that this pattern has no slash,
 * question mark or ampersand.
 */
const ID = /^[A-Za-z0-9._:-]{1,128}$/

/** The run's model, account and service, as its offer froze them. */
export interface MediaSelection {
  readonly http: Pick<ModelTurnHttp, 'json' | 'accountDigest'>
  readonly appId: string
  readonly processInput?: ProcessMediaCapability
  readonly capability: ModelTurnCapability
}

export interface MediaEvidenceReader {
  readonly metadata: (assetId: string, signal?: AbortSignal) => Promise<RuntimeMediaMetadata>
  readonly taskSnapshot: (input: {
    readonly taskId: string
    readonly previous: TurnMediaSnapshot | null
    readonly records: Pick<ModelTurnRecords, 'turns'>
    readonly session: HarnessModelSession
    readonly signal?: AbortSignal
  }) => Promise<TurnMediaSnapshot>
}

const same = (a: unknown, b: unknown): boolean => canonicalJson(a) === canonicalJson(b)

/** Asks the service about uploaded media. It changes nothing there. */
export function createMediaEvidenceReader(selection: MediaSelection): MediaEvidenceReader {
  const { http, appId, processInput, capability: modelTurn } = selection
  const capability = cleanModelTurnMediaCapability(processInput, modelTurn)
  const codec = modelCodec(modelTurn)
  const isQualified =
    matches(appId, ID) && typeof http?.json === 'function' && matches(http.accountDigest, HEX64_PATTERN)
  // Without a usable capability, app id or account digest there is no reader at all, so the
  // methods below need not check these again.
  if (!capability || !isQualified) return failEvidence('NOT_QUALIFIED')
  const ofApp = `?appId=${encodeURIComponent(appId)}`

  // Keeps the code of the codec's error and drops the rest. It never returns, which lets the
  // callers use it as a branch of an expression.
  function refuse(body: unknown, status: number): never {
    throw codedError(codec.cleanModelInputError(body, status, true).code)
  }

  return Object.freeze<MediaEvidenceReader>({
    async metadata(assetId, signal) {
      if (!matches(assetId, ASSET_ID)) return failEvidence('ASSET_ID')
      const path = `/runtime/assets/${assetId}/metadata${ofApp}&inputMediaProtocol=runtime-media-input-v1`
      const { status, body } = await http.json({ path, maxBytes: METADATA_BYTES, signal })
      const metadata = status === 200 ? cleanRuntimeMediaMetadata(body) : refuse(body, status)
      // The id is checked a second time in the answer, since a well-formed reply about another
      // asset must not pass for this one.
      return metadata.asset.id === assetId ? metadata : failEvidence('ASSET_ID')
    },

    async taskSnapshot({ taskId, previous, records, session, signal }) {
      const { ack, authorization } = session
      // The session must have been created for this task, app and account with the same media
      // capability. A session without `processInput` compares as null and fails.
      const isOwn =
        matches(taskId, ID) &&
        ack?.taskId === taskId &&
        authorization?.create.appId === appId &&
        authorization.accountDigest === http.accountDigest &&
        same(authorization.processInput ?? null, capability)
      const held = previous && codec.cleanTurnMediaSnapshot(previous)
      if (!isOwn || (held && held.taskId !== taskId)) failEvidence('TASK_ID')
      // With revision 7 held, the query ends in `&afterRevision=7`; with nothing held, the whole
      // snapshot is asked for.
      const after = held ? `&afterRevision=${held.revision}` : ''
      const path = `${codec.tasksPath}/${taskId}/media${ofApp}${after}`
      const answer = await http.json({ path, maxBytes: MAX_SNAPSHOT_BYTES, signal, allowNotModified: held !== null })
      // The held snapshot still stands, but its sources are verified again because records and
      // session are those of this call.
      if (answer.status === 304) {
        return verifySnapshotSources(held ?? failEvidence('MISSING_SNAPSHOT'), records, session, capability)
      }
      const found =
        answer.status === 200 ? codec.cleanTurnMediaSnapshot(answer.body) : refuse(answer.body, answer.status)
      // With revision 7 held, 8 is accepted, 7 is accepted when its content is equal, and 6 is
      // refused.
      const isForward =
        !held || found.revision > held.revision || (found.revision === held.revision && same(found, held))
      if (found.taskId !== taskId || !isForward) failEvidence('REVISION')
      return freeze(verifySnapshotSources(found, records, session, capability))
    },
  })
}
