/*
 * Turns a run's media source into an uploaded asset that a model turn can name. Each step is
 * journaled as an event in the run store: the request before the bytes go out, then the
 * acknowledgement or an unknown outcome, then the asset's metadata. What the journal says decides
 * what happens next, so an upload with an uncertain outcome is reported and not repeated. Calls
 * for the same source and mode share one promise, and sources of equal content take turns so that
 * the later one can reuse the earlier asset. Between the waits the run, its session and the
 * account are checked again.
 */
import type { ModelTurnHttp } from '#main/account/cloud/model-http/model-turn-http.ts'
import { cleanModelTurnMediaCapability } from '#shared/assistant/model/process-media.ts'
import type { MediaMode, MediaReference } from '#shared/assistant/model/wire-records.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { codedError, errorCode, errorMessage } from '#shared/kit/errors.ts'
import { type RunScope, runScope } from '#shared/kit/runtime-scopes.ts'
import { createKeyedLock, withRetries } from '#shared/kit/waiting.ts'
import type { ModelSessionMethods } from '../../records/harness/run-methods.ts'
import { matchingUploads, reuseEnabled, resolveUpload } from '../../records/media/media-uploads.ts'
import type { HarnessMediaSource, HarnessMediaUploadEntry, MediaUploadEvent } from '../../records/media/types.ts'
import type { CoreRunStore } from '../../store/types.ts'
import type { MediaSourceMethods } from '../../records/harness/media-methods.ts'
import type { MediaUploadMethods } from '../../records/harness/media-methods.ts'
import { createMediaEvidenceReader, type MediaSelection } from './evidence-reader.ts'

const MAX_ATTEMPTS = 4
/**
 * Matches the errors that mean another writer appended first. These alone lead to a new attempt;
 * other failures pass straight to the caller.
 */
const STALE = /CURSOR_CONFLICT|HARNESS_MEDIA_UPLOAD_VERSION/

export type UploadRunStore = Pick<CoreRunStore, 'getRun'> &
  Pick<ModelSessionMethods, 'readHarnessModelSession'> &
  Pick<MediaSourceMethods, 'readHarnessMediaSources' | 'openHarnessMediaSource'> &
  MediaUploadMethods

export interface UploadSelection extends MediaSelection {
  readonly http: MediaSelection['http'] & Pick<ModelTurnHttp, 'uploadMedia'>
}

export interface MediaUploadOwnerOptions {
  readonly runtimeStore: { readonly runStore: UploadRunStore }
  readonly scope: RunScope
  readonly selection: UploadSelection
  readonly clock?: () => number
  readonly notify?: () => unknown
}

interface Wanted {
  readonly sourceId: string
  readonly mode: MediaMode
  readonly signal?: AbortSignal
}

export interface MediaUploadOwner {
  /** The source as an asset that a turn may name. It is sent at most once. */
  readonly ensure: (wanted: Wanted) => Promise<MediaReference>
}

function fail(reason: string): never {
  throw codedError(`HARNESS_MEDIA_${reason}`)
}

export function createHarnessMediaUploadOwner(options: MediaUploadOwnerOptions): MediaUploadOwner {
  const { selection, clock = Date.now, notify = () => {} } = options
  const { runStore } = options.runtimeStore
  const { http, appId, processInput } = selection
  const scope = runScope(options.scope)
  const capability = cleanModelTurnMediaCapability(processInput, selection.capability)
  // Checked once at creation, so an owner that exists has a capability, an account and a way to
  // upload.
  if (!capability || !http?.accountDigest || typeof http.uploadMedia !== 'function') return fail('NOT_QUALIFIED')
  const { accountDigest } = http
  const reader = createMediaEvidenceReader(selection)
  const running = new Map<string, Promise<MediaReference>>()
  const inContentTurn = createKeyedLock()

  async function assertActive(signal: AbortSignal | undefined) {
    // Called again after waits, since a stop, the end of the run or a change of account can fall
    // into any of them. It returns the session, which provide needs to decide on reuse.
    if (signal?.aborted) fail('STOPPED')
    const run = await runStore.getRun({ scope })
    const { state: session } = await runStore.readHarnessModelSession({ scope })
    const { authorization, ack } = session
    if (!run || run.stopIntent || run.terminal || !authorization || !ack) return fail('STOPPED')
    const isSame =
      authorization.accountDigest === accountDigest &&
      authorization.create.appId === appId &&
      canonicalJson(authorization.processInput ?? null) === canonicalJson(capability)
    return isSame ? session : fail('ACCOUNT_CHANGED')
  }

  const readUploads = async () => (await runStore.readHarnessMediaUploads({ scope })).state
  const readSources = async () => (await runStore.readHarnessMediaSources({ scope })).state.sources

  /** True when the very same event stood there already. */
  async function write(event: MediaUploadEvent): Promise<boolean> {
    const eventJson = canonicalJson(event)
    const isRepeat = await withRetries({
      async attempt() {
        // Read anew in each attempt, so the expected version is current. If version 7 was read and
        // another writer appended, the append conflicts and the next attempt starts from the newer
        // state. The same reading finds an event that an earlier attempt did manage to write.
        const uploads = await readUploads()
        if (uploads.events.includes(eventJson)) return true
        const next = { scope, expectedVersion: uploads.version, eventJson, now: clock() }
        return (await runStore.appendHarnessMediaUpload(next)).duplicate
      },
      // Zero means to try again without a pause, undefined to stop. Conflicts need no waiting
      // because the next attempt reads the new version itself.
      pauseAfter: (outcome, count) =>
        outcome.status === 'rejected' &&
        count < MAX_ATTEMPTS &&
        STALE.test(errorCode(outcome.reason) ?? errorMessage(outcome.reason))
          ? 0
          : undefined,
    })
    // Listeners hear about new events, not repeats. The call sits inside a promise chain, so a
    // listener that throws or rejects cannot spoil an event that is already written.
    if (!isRepeat) {
      await Promise.resolve()
        .then(notify)
        .catch(() => {})
    }
    return isRepeat
  }

  async function send(source: HarnessMediaSource, { mode, signal }: Wanted): Promise<void> {
    const { sourceId } = source
    const opened = await runStore.openHarnessMediaSource({ scope, sourceId })
    let bytes: Uint8Array
    try {
      // The bytes are read before the request is journaled. If the source cannot be opened or
      // read, no entry exists yet and a later call may start afresh.
      bytes = opened.readBytes()
    } finally {
      opened.close()
    }
    // Written before the network call, so a crash in between leaves a trace. If the event stood
    // there already, somebody else may have sent the bytes, and sending them again could create a
    // second asset.
    if (await write({ type: 'requested', sourceId, accountDigest, mode })) fail('UPLOAD_UNCONFIRMED')
    let assetId: string
    try {
      await assertActive(signal)
      ;({ assetId } = await http.uploadMedia({ appId, type: source.type, mimeType: source.mimeType, bytes, signal }))
    } catch (failure) {
      // The service may have stored the asset although the call failed. The entry stays as
      // unknown, which verified refuses and which keeps provide from sending again.
      await write({ type: 'unknown', sourceId })
      throw failure
    }
    await write({ type: 'acknowledged', sourceId, assetId })
  }

  // The expiry must lie strictly ahead: with a clock at 1000, an asset expiring at 1000 is no
  // longer valid. A date that cannot be parsed compares as false and so counts as expired.
  const isValid = (entry: HarnessMediaUploadEntry | undefined): boolean =>
    entry?.state === 'metadata-verified' && Date.parse(entry.metadata!.asset.expiresAt) > clock()

  async function verified(source: HarnessMediaSource, signal: AbortSignal | undefined): Promise<MediaReference> {
    const { sourceId, type, sha256 } = source
    let entry = (await readUploads()).entries[sourceId]
    if (!entry || entry.state === 'requested' || entry.state === 'unknown') return fail('UPLOAD_UNCONFIRMED')
    await assertActive(signal)
    // Metadata that was verified and has not expired is used without asking the service. Otherwise
    // it is fetched and journaled, and the entry is read back from the store, not patched here.
    if (!isValid(entry)) {
      const metadata = await reader.metadata(entry.assetId!, signal)
      await write({ type: 'metadata', sourceId, metadata })
      entry = (await readUploads()).entries[sourceId]
    }
    await assertActive(signal)
    // Asked again because the clock moved on during the waits, and because fresh metadata may
    // itself show an expired asset.
    if (!isValid(entry)) return fail('SOURCE_EXPIRED')
    return Object.freeze({ id: entry!.assetId!, type, sha256, mode: entry!.mode })
  }

  /** Takes the asset of the same content that was sent before, if there is one. */
  async function reuse(source: HarnessMediaSource, wanted: Wanted): Promise<MediaReference | null> {
    const { mode, signal } = wanted
    const matching = matchingUploads(await readSources(), await readUploads(), source, { mode, accountDigest })
    const [original] = matching
    if (!original) return null
    if (matching.length > 1) return fail('SOURCE_CONFLICT')
    // The earlier upload of this content may or may not have arrived. Neither reusing it nor
    // sending a further copy would be sure, so the call fails.
    if (original.state === 'requested' || original.state === 'unknown') return fail('UPLOAD_UNCONFIRMED')
    // Joins work on the original that is already running. The original has an upload entry, so its
    // provide passes by the content lock that this call is holding and cannot wait for it.
    const reference = await shared({ ...wanted, sourceId: original.sourceId })
    await assertActive(signal)
    const { sourceId } = source
    // Written after the original has proved usable and the run still active, so a reused entry
    // does not point to an asset that had failed at that moment.
    await write({ type: 'reused', sourceId, accountDigest, mode, originalSourceId: original.sourceId })
    return reference
  }

  async function provide(wanted: Wanted, isInTurn = false): Promise<MediaReference> {
    const { sourceId, mode, signal } = wanted
    const session = await assertActive(signal)
    const sources = await readSources()
    const source = sources[sourceId] ?? fail('SOURCE_MISSING')
    const { type, mimeType, sha256, sizeBytes } = source
    const offered = capability!.modes.find((one) => one.type === type && one.mode === mode)
    // The size limit is inclusive: a source of exactly maxSourceBytes is accepted.
    if (!offered?.mimeTypes.includes(mimeType) || offered.maxSourceBytes < sizeBytes) fail('MODE_UNAVAILABLE')
    const uploads = await readUploads()
    const entry = uploads.entries[sourceId]
    // An entry is bound to the mode and account it was made with. Asking for another mode fails
    // and does not lead to a second upload.
    if (entry && (entry.mode !== mode || entry.accountDigest !== accountDigest)) fail('SOURCE_MODE_CHANGED')
    if (entry?.state === 'reused') {
      // Follows the entry to the source whose asset it took and asks for that one. Its key differs
      // from the one running now, so the call does not wait for itself.
      return shared({ ...wanted, sourceId: resolveUpload({ sources, uploads, sourceId }).sourceId })
    }
    if (!entry && reuseEnabled(session, source)) {
      const content = [type, mimeType, sha256, sizeBytes, mode].join(':')
      // Starts over inside the turn, because what was read before the wait may be outdated. If two
      // sources with the same content arrive together, the first is sent and verified within its
      // turn; the second then reads the journal again, finds that upload and reuses it.
      if (!isInTurn) return inContentTurn(content, () => provide(wanted, true))
      const reference = await reuse(source, wanted)
      if (reference) return reference
    }
    if (!entry) await send(source, wanted)
    // Any existing entry that is not a reuse comes here without sending, so an acknowledged upload
    // resumes at its metadata and an uncertain one is refused.
    return verified(source, signal)
  }

  /** Whoever asks for the same while it is on its way gets the same answer. */
  function shared(wanted: Wanted): Promise<MediaReference> {
    const key = `${wanted.sourceId}:${wanted.mode}`
    const known = running.get(key)
    if (known) return known
    // Nothing is awaited between the lookup and the set, so two callers cannot both start. The
    // work runs with the signal of whoever asked first. The key is removed on failure too, so a
    // later call begins anew from the journal.
    const work = provide(wanted).finally(() => running.delete(key))
    running.set(key, work)
    return work
  }

  return Object.freeze<MediaUploadOwner>({ ensure: shared })
}
