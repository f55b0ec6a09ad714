/*
 * Reduces the loosely typed data of one cloud run to a bounded, redacted record and stores it with
 * a project's diagnostics. Control starts in saveCloudRuntimeGenerationTrace, which builds the
 * trace, picks the project folder and passes both to saveGenerationTraceForProject; that in turn
 * prepares the metadata folder before the store writes. The snapshot helpers take unknown values
 * and leave out what has the wrong type, so a malformed payload still gives a usable trace.
 * Nothing is kept between calls, and the trace is complete before the disk is touched.
 */
import { existsSync } from 'node:fs'
import { isAbsolute, join } from 'node:path'
import { asList, asRecord, isFiniteNumber, isRecord, type UnknownRecord, withoutAbsent } from '#shared/kit/values.ts'
import { publicRuntimeBilling } from '#main/generation/runs/task/results/public-projections.ts'
import { runtimePayloadAssets } from '#main/generation/runs/task/results/result-envelopes.ts'
import { DEFAULT_RUN_ENDPOINT } from '#main/generation/runs/task/runtime-request.ts'
import { ensureScopedDirectory } from '#main/platform/files/scoped-directories.ts'
import { hasManagedCanvasMarker } from '#main/storage/grants/identity/personal-marker.ts'
import { METADATA_FOLDER } from '#main/storage/projects/layout.ts'
import { assertLifecycleManagedLayout } from '#main/storage/projects/managed-paths.ts'
import { ensureProjectMemory } from '#main/storage/projects/metadata-folder.ts'
import { sha256 } from '#primitives'
import { DIAGNOSTICS_FOLDER, saveGenerationTraceDiagnostic, timeStamp } from './developer-store.ts'
import { isSensitiveKey, REDACTED, redactText } from './redaction.ts'

// What became of one generation at the cloud, for finding out why it failed or brought the wrong media. It holds no
// credential, no signed address and no inline media.

export const DEFAULT_GENERATION_TRACE_RETAIN_COUNT = 100

/**
 * These limits count characters after redaction. The truncation note is added on top, so a stored
 * text can be slightly longer than its limit.
 */
const MAX_TEXT_LENGTH = 20_000
const MAX_OUTPUT_LENGTH = 4_000
const MAX_FIELD_LENGTH = 2_000

/**
 * The pattern is anchored at the start, so it is tested on trimmed text; a leading space would
 * otherwise let inline media through. Case is ignored, so "DATA:image/png" counts as well.
 */
const INLINE_DATA = /^data:/i

/** Any member may be absent. */
export interface CloudRuntimeTraceInput {
  readonly traceId?: string
  readonly startedAt?: number
  readonly completedAt?: number
  readonly durationMs?: number
  readonly clientRunId?: string
  readonly item?: unknown
  readonly binding?: unknown
  readonly cloud?: unknown
  readonly request?: unknown
  readonly preparedRequest?: unknown
  readonly referenceAssets?: unknown
  readonly prompt?: unknown
  readonly inputPayload?: unknown
  readonly aspectRatio?: string
  readonly specId?: string
  readonly taskType?: string
  readonly runtimePayload?: unknown
  readonly completedPayload?: unknown
  readonly materializedAssets?: unknown
  readonly result?: unknown
  /** By which the records of a deleted canvas are found. */
  readonly workflowId?: string
}

/**
 * Derived from the builder, so a member added there reaches this type without a second edit.
 */
export type CloudRuntimeGenerationTrace = ReturnType<typeof createCloudRuntimeGenerationTrace>

/**
 * Falsy values, 0 and false among them, become empty text, while a number such as 42 becomes "42".
 * Numbers that matter as numbers go through optionalNumber instead.
 */
const cleanText = (value: unknown): string => (value ? String(value as string).trim() : '')

const safeText = (value: unknown): string => redactText(cleanText(value))

/**
 * Redaction comes before the cut, because a secret cut in half might no longer match its pattern.
 * With a limit of 2,000, a redacted text of 2,500 characters keeps its first 2,000 and the note
 * reports 500.
 */
function compactText(value: unknown, limit = MAX_TEXT_LENGTH): string {
  const text = safeText(value)
  return text.length > limit ? `${text.slice(0, limit)}\n...[truncated ${text.length - limit} chars]` : text
}

/**
 * Hashes the trimmed but unredacted text, so prompts can be compared even where their stored text
 * was redacted or cut. Empty text gives an empty string, not the digest of nothing.
 */
const hashText = (value: unknown): string => (cleanText(value) ? sha256(cleanText(value)) : '')
/**
 * Empty text becomes undefined, so the snapshots treat a blank member as absent.
 */
const optionalText = (value: unknown): string | undefined => safeText(value) || undefined
/**
 * The test is for a finite number, not for truthiness, so a duration of 0 is kept.
 */
const optionalNumber = (value: unknown): number | undefined => (isFiniteNumber(value) ? value : undefined)

/** Length and digest are those of the prompt as it was written. */
const promptSnapshot = (prompt: unknown) => ({
  charCount: cleanText(prompt).length,
  sha256: hashText(prompt),
  text: compactText(prompt),
})

/**
 * Keeps only the top level: nested records and lists are dropped whole, so nothing inside them
 * needs redacting. A string that holds inline data is dropped under any key. An empty string under
 * a sensitive key stays empty, which shows that it was not set.
 */
function safePrimitiveObject(value: unknown): UnknownRecord {
  const members = Object.entries(asRecord(value)).flatMap(([key, member]): [string, unknown][] => {
    if (typeof member === 'string') {
      if (INLINE_DATA.test(member.trim())) return []
      return [[key, member && isSensitiveKey(key) ? REDACTED : compactText(member, MAX_FIELD_LENGTH)]]
    }
    // Numbers and booleans stay even under a sensitive key, so `maxTokens: 4096` remains readable.
    // A null is kept as a recorded value, but undefined is dropped.
    return member === null || typeof member === 'boolean' || typeof member === 'number' ? [[key, member]] : []
  })
  return Object.fromEntries(members)
}

/**
 * Stands in for the media itself. The size is that of the encoded text, not of the decoded media:
 * "data:,abc" counts 9 bytes. The digest shows whether two traces carried the same data.
 */
const inlineFacts = (name: 'dataUrl' | 'b64Json', data: string) =>
  data ? { [`${name}Bytes`]: Buffer.byteLength(data), [`${name}Sha256`]: hashText(data) } : {}

/**
 * Builds the snapshot from a fixed list of members, so an unknown member of an asset never reaches
 * the trace. A new one has to be added here by name.
 */
function assetSnapshot(asset: UnknownRecord) {
  const places = ['cloudUrl', 'path', 'thumbnailPath', 'url'].map((key) => cleanText(asset[key]))
  // Inline media may also stand where an address belongs. The asset's own dataUrl goes first, then
  // the first of the four places that holds a data address; only that one is measured.
  const dataUrl = cleanText(asset.dataUrl) || (places.find((place) => INLINE_DATA.test(place)) ?? '')
  const b64Json = cleanText(asset.b64Json)
  // Leaves out an address that is really inline data, which would otherwise be copied into the
  // trace as text. Real addresses are redacted like other text.
  const place = (value: unknown) => (INLINE_DATA.test(cleanText(value)) ? undefined : optionalText(value))
  return withoutAbsent({
    asyncTaskId: optionalText(asset.asyncTaskId),
    cloudUrl: place(asset.cloudUrl),
    durationMs: optionalNumber(asset.durationMs),
    hasB64Json: b64Json ? true : undefined,
    hasDataUrl: dataUrl ? true : undefined,
    height: optionalNumber(asset.height),
    id: optionalText(asset.id),
    isMidjourneyGrid: asset.isMidjourneyGrid === true ? true : undefined,
    mimeType: optionalText(asset.mimeType),
    parentTaskId: optionalText(asset.parentTaskId),
    path: place(asset.path),
    referenceLabel: optionalText(asset.referenceLabel),
    sizeBytes: optionalNumber(asset.sizeBytes),
    sourceNodeId: optionalText(asset.sourceNodeId),
    thumbnailPath: place(asset.thumbnailPath),
    title: optionalText(asset.title),
    type: optionalText(asset.type),
    url: place(asset.url),
    width: optionalNumber(asset.width),
    ...inlineFacts('dataUrl', dataUrl),
    ...inlineFacts('b64Json', b64Json),
  })
}

/**
 * Elements that are not records are dropped, so a position here can differ from the position in
 * the source list.
 */
const assetSnapshots = (assets: unknown) => asList(assets).filter(isRecord).map(assetSnapshot)

/**
 * Gives undefined for anything but a record, so the whole member is absent from the payload
 * snapshot instead of being an empty record.
 */
function textMembers(value: unknown, keys: readonly string[]) {
  return isRecord(value)
    ? withoutAbsent(Object.fromEntries(keys.map((key) => [key, optionalText(value[key])])))
    : undefined
}

/**
 * Null records that there was no payload record at all, which differs from a payload without known
 * members. Where a member has several spellings the first truthy one wins: with `errorCode` empty
 * and `code` set, the trace shows `code`.
 */
function payloadSnapshot(payload: unknown) {
  if (!isRecord(payload)) return null
  return withoutAbsent({
    asyncTask: textMembers(payload.asyncTask, ['id', 'routeLineId', 'routeLineName', 'status', 'type']),
    billing: publicRuntimeBilling(payload.billing),
    errorCode: optionalText(payload.errorCode || payload.code),
    failureHint: optionalText(payload.failureHint),
    failureType: optionalText(payload.failureType),
    message: optionalText(payload.message || payload.errorMessage || payload.error),
    model: textMembers(payload.model, ['id', 'title']),
    output: compactText(payload.output, MAX_OUTPUT_LENGTH) || undefined,
    routeLineId: optionalText(payload.routeLineId),
    routeLineName: optionalText(payload.routeLineName),
    runId: optionalText(payload.runId),
    status: optionalText(payload.status),
    taskId: optionalText(payload.taskId || payload.id),
    assets: assetSnapshots(runtimePayloadAssets(payload)),
  })
}

/**
 * An array gives an empty record, and anything else that is not a record gives null. The array
 * test has to come first to keep the two apart.
 */
function inputSnapshot(payload: unknown) {
  if (Array.isArray(payload)) return {}
  if (!isRecord(payload)) return null
  const members = safePrimitiveObject(payload)
  // The prompt snapshot is spread in last to replace the plain copy, which was cut at 2,000
  // characters. The snapshot allows 20,000 and adds the full length and digest.
  return 'prompt' in payload ? { ...members, prompt: promptSnapshot(payload.prompt) } : members
}

const traceStamp = (moment: number): string => timeStamp(new Date(moment))

/**
 * Makes a value fit for a file name. Each run of characters other than ASCII letters, digits,
 * underscore and hyphen becomes one hyphen, so "a / b" gives "a-b". The cut comes after that, so
 * the limit counts the final characters.
 */
function namePart(value: unknown, fallback: string, limit: number): string {
  const text = (cleanText(value) || fallback).replace(/[^\w-]+/g, '-').slice(0, limit)
  return text || fallback
}

/**
 * Puts the start time first, then the node and the capability: a node "shot 3" with capability
 * "image" ends the id in "-shot-3-image". Nothing random is added, so calls with the same three
 * values are not told apart.
 */
export function cloudRuntimeTraceId(startedAt: number, request: unknown, item: unknown): string {
  const node = namePart(asRecord(asRecord(request).node).id, 'node', 60)
  return `${traceStamp(startedAt)}-${node}-${namePart(asRecord(item).capability, 'runtime', 30)}`
}

export function createCloudRuntimeGenerationTrace(input: CloudRuntimeTraceInput) {
  // Each source becomes a record first, so the member reads below need no checks of their own. The
  // cast restores the five places that `map` widens to a plain array.
  const [item, binding, cloud, request, prepared] = [
    input.item,
    input.binding,
    input.cloud,
    input.request,
    input.preparedRequest,
  ].map(asRecord) as [UnknownRecord, UnknownRecord, UnknownRecord, UnknownRecord, UnknownRecord]
  const node = asRecord(request.node)
  // The clock is read once, so the stored start and the id derived from it name the same moment. A
  // start of 0 is kept, since only null and undefined fall through.
  const startedAt = optionalNumber(input.startedAt) ?? Date.now()
  // References are recorded at three stages, as requested, as prepared and as passed to the
  // runtime; comparing the lists shows where one was lost or changed. The two payload snapshots do
  // the same for the answer.
  return withoutAbsent({
    capability: optionalText(item.capability),
    clientRunId: optionalText(input.clientRunId),
    cloud: withoutAbsent({ appId: optionalText(cloud.appId), baseUrl: optionalText(cloud.baseUrl) }),
    completedAt: optionalNumber(input.completedAt) ?? Date.now(),
    durationMs: optionalNumber(input.durationMs),
    finalPrompt: promptSnapshot(input.prompt),
    inputPayload: inputSnapshot(input.inputPayload),
    materializedAssets: assetSnapshots(input.materializedAssets),
    model: withoutAbsent({
      appId: optionalText(binding.appId),
      capability: optionalText(item.capability),
      endpoint: optionalText(binding.endpoint || DEFAULT_RUN_ENDPOINT),
      id: optionalText(item.id),
      model: optionalText(item.model),
      modelId: optionalText(binding.modelId),
      title: optionalText(item.title),
    }),
    node: withoutAbsent({
      generationSettings: safePrimitiveObject(node.generationSettings),
      id: optionalText(node.id),
      kind: optionalText(node.kind),
      nodeView: optionalText(node.nodeView),
      title: optionalText(node.title),
    }),
    preparedReferences: assetSnapshots(prepared.referenceAssets),
    projectFolderPath: optionalText(request.projectFolderPath || prepared.projectFolderPath),
    referenceAssets: assetSnapshots(request.referenceAssets),
    result: safePrimitiveObject(input.result),
    runtimeReferences: assetSnapshots(input.referenceAssets),
    runtimePayload: payloadSnapshot(input.runtimePayload),
    completedPayload: payloadSnapshot(input.completedPayload),
    sourcePrompt: promptSnapshot(request.source || node.input),
    spec: withoutAbsent({
      aspectRatio: optionalText(input.aspectRatio),
      specId: optionalText(input.specId),
      taskType: optionalText(input.taskType),
    }),
    startedAt,
    traceId: cleanText(input.traceId) || `${traceStamp(startedAt)}-${cleanText(node.id) || 'unknown-node'}`,
    version: 1,
    workflowId: optionalText(input.workflowId),
  })
}

/** A personal canvas has no project's files, and gets none for a trace. */
function prepareDiagnosticsFolder(folder: string): string {
  // The layout is checked before either branch creates anything in the folder.
  assertLifecycleManagedLayout(folder)
  if (!hasManagedCanvasMarker(folder)) return ensureProjectMemory(folder).metaPath
  ensureScopedDirectory(folder, join(folder, METADATA_FOLDER, DIAGNOSTICS_FOLDER))
  // Returns the metadata folder, not the diagnostics folder just ensured, to match the `metaPath`
  // of the other branch.
  return join(folder, METADATA_FOLDER)
}

/** Null when there is no such folder. */
export function saveGenerationTraceForProject(
  folderPath: unknown,
  trace: CloudRuntimeGenerationTrace,
  retainCount = DEFAULT_GENERATION_TRACE_RETAIN_COUNT,
) {
  const folder = cleanText(folderPath)
  // Both tests come before any folder is prepared, so a trace never brings back a project folder
  // that is gone. A missing path cleans to empty text, which is not absolute, and a relative one
  // would depend on the working directory.
  if (!isAbsolute(folder) || !existsSync(folder)) return null
  return saveGenerationTraceDiagnostic(prepareDiagnosticsFolder(folder), trace, retainCount)
}

/** Never throws: null when anything failed, and an empty path when there was no folder for it. */
export function saveCloudRuntimeGenerationTrace(input: CloudRuntimeTraceInput) {
  // Building the trace is inside the block too, so a malformed input cannot turn a finished
  // generation into a failed one.
  try {
    const trace = createCloudRuntimeGenerationTrace(input)
    const { projectFolderPath } = asRecord(input.preparedRequest)
    // The folder is read from the inputs, since the trace holds only a redacted copy of the path.
    // The prepared request's folder goes before that of the original request.
    const saved = saveGenerationTraceForProject(projectFolderPath || asRecord(input.request).projectFolderPath, trace)
    return { traceId: trace.traceId, tracePath: saved?.tracePath ?? '' }
  } catch {
    return null
  }
}
