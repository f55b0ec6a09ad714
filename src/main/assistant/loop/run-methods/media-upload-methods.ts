/*
 * Keeps a run's upload events and its media evidence, each under a version of its own. An append
 * compares the caller's expected version with the one in the loaded state, then writes the next
 * version at that state's cursor. The two treat a repeated call differently: an upload is
 * recognised at its old version, while evidence must name the current one.
 */
import { canonicalJson, snapshotExact } from '#shared/kit/canonical-json.ts'
import type { MediaEvidenceMethods, MediaUploadMethods } from '../../records/harness/media-methods.ts'
import { harnessRuns } from '../../records/harness/owned-run.ts'
import { snapshotOf } from '../../records/harness/snapshot.ts'
import { evidenceOf, failEvidence } from '../../records/media/media-evidence.ts'
import { uploadsOf } from '../../records/media/media-uploads.ts'
import { MEDIA_EVIDENCE_KIND, MEDIA_UPLOAD_KIND } from '../../records/media/types.ts'
import type { RunStorePorts } from '../../store/types.ts'

// The run store's operations on what the service has and says of a run's media.

function refuse(reason: 'OWNER' | 'VERSION'): never {
  throw new Error(`HARNESS_MEDIA_UPLOAD_${reason}`)
}

type Ports = Pick<RunStorePorts, 'load' | 'appendMutation'>

export function createHarnessMediaUploadMethods({ load, appendMutation }: Ports): MediaUploadMethods {
  const owned = harnessRuns(load, () => refuse('OWNER'))
  return Object.freeze<MediaUploadMethods>({
    readHarnessMediaUploads: async (input) => snapshotOf(uploadsOf(await owned(snapshotExact(input, ['scope']).scope))),
    async appendHarnessMediaUpload(input) {
      const keys = ['scope', 'expectedVersion', 'eventJson', 'now'] as const
      const { scope, expectedVersion, eventJson, now } = snapshotExact(input, keys) as unknown as typeof input
      const state = await owned(scope)
      const uploads = uploadsOf(state)
      // Refuses values such as -1 or 1.5 before they are used as an index into the events.
      if (!Number.isSafeInteger(expectedVersion) || expectedVersion < 0) refuse('VERSION')
      // With version 3 and expectedVersion 1, events[1] is the event that made version 2. The same
      // text is answered as a duplicate; other text falls through to the next check, where 1 is
      // not 3, and is refused.
      const isRepeat = expectedVersion < uploads.version && uploads.events[expectedVersion] === eventJson
      if (isRepeat) return snapshotOf(uploads, { duplicate: true })
      if (expectedVersion !== uploads.version) refuse('VERSION')
      const payload = { version: expectedVersion + 1, eventJson, now }
      const appended = await appendMutation(state, state.record.cursor, MEDIA_UPLOAD_KIND, payload, now)
      // Read from the state that came back, since uploads still lacks the new event.
      return snapshotOf(uploadsOf(appended.state), { duplicate: appended.duplicate })
    },
  })
}

export function createMediaEvidenceMethods({ load, appendMutation }: Ports): MediaEvidenceMethods {
  // Serves both as the ownership failure and as the answer to a wrong version, so callers see one
  // reason for either.
  const unconfirmed = () => failEvidence('RECORD_UNCONFIRMED')
  const owned = harnessRuns(load, unconfirmed)
  return Object.freeze<MediaEvidenceMethods>({
    readHarnessMediaEvidence: async (input) =>
      snapshotOf(evidenceOf(await owned(snapshotExact(input, ['scope']).scope))),
    async appendHarnessMediaEvidence(input) {
      const keys = ['scope', 'expectedVersion', 'snapshotJson', 'now'] as const
      const { scope, expectedVersion, snapshotJson, now } = snapshotExact(input, keys) as unknown as typeof input
      const state = await owned(scope)
      const held = evidenceOf(state)
      // Comes before the comparison of snapshots, so an old version is refused even when the
      // content is the same.
      if (expectedVersion !== held.version) return unconfirmed()
      // An unchanged snapshot adds no record and leaves the version as it is. The comparison is by
      // text, so snapshotJson has to be canonical to count as equal.
      if (held.snapshot && canonicalJson(held.snapshot) === snapshotJson) return snapshotOf(held)
      const payload = { version: held.version + 1, snapshotJson, now }
      const appended = await appendMutation(state, state.record.cursor, MEDIA_EVIDENCE_KIND, payload, now)
      return snapshotOf(evidenceOf(appended.state))
    },
  })
}
