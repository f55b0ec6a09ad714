/*
 * Opens the medium behind one activity of a run, so that it can be shown. The activity is looked
 * up among the references collected from the run, and its origin decides whether a source kept by
 * the run or a file on disk is opened. Both give the same kind of object, which is then wrapped so
 * that its bytes are checked against size and hash on each read. The storage owner captured for
 * the run stays held until the preview is closed, or until opening fails.
 */
import { type FileHandle, open } from 'node:fs/promises'
import { extname, isAbsolute } from 'node:path'
import { sha256 } from '#primitives'
import type { MediaKind } from '#shared/canvas/types.ts'
import type { ActivityReference } from '#shared/assistant/presentation/activity-references.ts'
import { mimeTypesOf } from '#shared/media/media-types.ts'
import { MAIN_HARNESS_PROTOCOL } from '#shared/assistant/runtime/run-terms.ts'
import { snapshotExact } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { HEX64_PATTERN, matches } from '#shared/kit/records.ts'
import { type RunScope, runScope, type ThreadScope } from '#shared/kit/runtime-scopes.ts'
import { asText, type UnknownRecord } from '#shared/kit/values.ts'
import type { MediaSourceMethods, OpenedSource } from '../../records/harness/media-methods.ts'
import { cleanSource } from '../../records/media/media-sources.ts'
import { assetsOf, collect } from '../../records/presentation/activity-references.ts'
import type { CoreRunStore } from '../../store/types.ts'
import { type CapturingRuntime, captureAssistantRunStorageV1 } from '../../store/router/run-storage.ts'
import type { PresentationStore } from './presentation-reader.ts'

/**
 * The largest file accepted, 64 MiB; a file of exactly this size still passes.
 */
const MAX_BYTES = 67_108_864
const MIME_TYPES = mimeTypesOf(['png', 'jpg', 'jpeg', 'webp', 'mp4', 'webm', 'wav', 'mp3'])

/** An open medium: whoever opened it closes it. */
export interface ActivityPreview {
  readonly type: MediaKind
  readonly sha256: string
  readonly sizeBytes: number
  readonly mimeType: string
  readonly label: string
  readonly readBytes: () => Promise<Uint8Array>
  readonly close: () => Promise<void>
}

type Medium = Omit<ActivityPreview, 'label'>

export interface PreviewStore extends CapturingRuntime {
  readonly runStore: PresentationStore &
    Pick<CoreRunStore, 'getRun'> &
    Partial<Pick<MediaSourceMethods, 'openHarnessMediaSource'>>
}

export interface ActivityPreviewSource {
  readonly open: (input: {
    readonly scope: ThreadScope
    readonly runId: string
    readonly activityRef: string
  }) => Promise<ActivityPreview>
}

/**
 * One code for each refusal made here, so the caller cannot tell a missing run from a bad path or
 * changed bytes.
 */
function fail(): never {
  throw codedError('HARNESS_ACTIVITY_PREVIEW_UNAVAILABLE')
}

/** A medium that a run keeps. */
export function keptMedium({ sourceJson, readBytes, close }: OpenedSource): Medium {
  const { type, mimeType, sha256: hash, sizeBytes } = cleanSource(JSON.parse(sourceJson))
  const facts = { type, mimeType, sha256: hash, sizeBytes }
  return { ...facts, readBytes: async () => readBytes(), close: async () => close() }
}

/** Exactly the file as it was when it was opened. */
async function readWhole(file: FileHandle, sizeBytes: number): Promise<Uint8Array> {
  // A read may return fewer bytes than asked for. For 10 bytes, a first read of 6 is followed by
  // one for 4 at position 6. Zero bytes before the end means that the file has shrunk.
  const bytes = Buffer.alloc(sizeBytes)
  for (let position = 0; position < sizeBytes;) {
    const { bytesRead } = await file.read(bytes, position, sizeBytes - position, position)
    if (bytesRead === 0) fail()
    position += bytesRead
  }
  // Catches a file that has grown since it was opened. A change that keeps the size shows up in
  // the hash comparison of the opened preview.
  const { size } = await file.stat()
  return size === sizeBytes ? bytes : fail()
}

async function openAsset(kind: MediaKind, asset: UnknownRecord): Promise<Medium> {
  const { contentSha256: hash, path } = asset
  if (!matches(hash, HEX64_PATTERN) || typeof path !== 'string' || !isAbsolute(path)) return fail()
  // The recorded type goes first, then the extension: '/a/B.PNG' is looked up as 'png'. The result
  // must belong to the kind of the reference, and an unknown extension gives an empty string,
  // which never does.
  const mimeType = asText(asset.mimeType) || MIME_TYPES.get(extname(path).slice(1).toLowerCase()) || ''
  if (!mimeType.startsWith(`${kind}/`)) return fail()
  // The checks below use the open handle and not the path, so they concern the same file that is
  // read later. On success the handle stays open for the caller to close.
  const file = await open(path, 'r')
  try {
    const status = await file.stat()
    if (!status.isFile() || status.size < 1 || status.size > MAX_BYTES) return fail()
    return {
      type: kind,
      sha256: hash,
      sizeBytes: status.size,
      mimeType,
      readBytes: () => readWhole(file, status.size),
      close: () => file.close(),
    }
  } catch (failure) {
    // The refusals inside the try arrive here too, because fail throws; without this each of them
    // would leave a handle open.
    await file.close()
    throw failure
  }
}

/** Opens what an activity of a run used or made. */
export function createActivityPreviewSource({
  runtimeStore,
}: {
  readonly runtimeStore: PreviewStore
}): ActivityPreviewSource {
  const { runStore } = runtimeStore

  async function find(scope: RunScope, activityRef: string): Promise<{ medium: Medium; reference: ActivityReference }> {
    const run = await runStore.getRun({ scope })
    if (run?.runtimeProtocol !== MAIN_HARNESS_PROTOCOL) return fail()
    const { operations = {} } = (await runStore.readHarnessGenerations?.({ scope }))?.state ?? {}
    const sources = (await runStore.readHarnessMediaPresentationSources?.({ scope }))?.state ?? []
    // The activity must be among the references collected from this run, so an id from elsewhere
    // opens nothing.
    const found = collect(run, { operations }, sources).find(({ reference }) => reference.id === activityRef) ?? fail()
    const { reference, origin } = found
    // A source is opened through the store by its id. Any other origin points to an asset by call,
    // list and index in the run's generation operations.
    if (origin.type === 'source') {
      const openSource = runStore.openHarnessMediaSource ?? fail()
      return { medium: keptMedium(await openSource({ scope, sourceId: origin.sourceId })), reference }
    }
    const asset = assetsOf(operations[origin.callId]!, origin.type)[origin.index] ?? fail()
    return { medium: await openAsset(reference.kind, asset), reference }
  }

  return Object.freeze<ActivityPreviewSource>({
    async open(input) {
      // Takes the three named fields from the input once, so the steps after the awaits do not
      // depend on the caller's object.
      const fields = snapshotExact(input, ['scope', 'runId', 'activityRef']) as unknown as typeof input
      const scope = runScope({ ...fields.scope, runId: fields.runId })
      const owner = captureAssistantRunStorageV1(runtimeStore, scope)
      // Shared by the two methods below: reading fails once it is false, and closing acts just
      // once.
      let isOpen = true
      try {
        const { medium, reference } = await owner.run(() => find(scope, fields.activityRef))
        return Object.freeze<ActivityPreview>({
          ...medium,
          label: reference.title,
          async readBytes() {
            const bytes = isOpen ? await medium.readBytes() : fail()
            // Checked on each read and not at opening, so a file that was altered in between is
            // refused here.
            return bytes.length === medium.sizeBytes && sha256(bytes) === medium.sha256 ? bytes : fail()
          },
          async close() {
            if (!isOpen) return
            // Set before the await, so a second close during the first returns at once and the
            // owner is not released twice.
            isOpen = false
            try {
              await medium.close()
            } finally {
              // Runs even if closing the medium fails, since nothing else would release the owner
              // after a successful open.
              owner.release()
            }
          },
        })
      } catch (failure) {
        owner.release()
        throw failure
      }
    },
  })
}
