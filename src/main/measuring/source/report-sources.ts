/*
 * Turns a loaded local workflow source, or a report about one, into values for the page and for
 * reports. For the page, the draft is cloned and its relative media references are resolved
 * against the folder of the source's resolved path. For a report's input section, digests become
 * prefixed tokens beside the counts, and the draft stays out. A submitted report is cut down level
 * by level through one table of names, has its reasons redacted, and goes through the sanitizer
 * last. The builders keep no state between calls.
 */
import { dirname, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import { NODE_TYPES } from '#shared/canvas/constants.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { asRecord, isRecord, trimmedText, type UnknownRecord } from '#shared/kit/values.ts'
import type { LocalWorkflowRendererSnapshot, MeasuringOptions } from '#shared/measuring/context.ts'
import { type MeasuredScenarioId, REAL_WORKFLOW_LOCAL_SCENARIO_ID } from '#shared/measuring/ids.ts'
import type { LocalWorkflowSource } from './local-source.ts'
import { redactText, sanitizeLocalWorkflowReportValue } from './redaction.ts'
import { isFileAddress, isForeignAddress } from './references.ts'

// A user's canvas leaves the main process in three forms: whole, for the page that draws it; as digests and counts, for
// a report; and as what a report of the page may keep.

export const isLocalWorkflowPerformance = (options: Pick<MeasuringOptions, 'scenarioId'>): boolean =>
  options.scenarioId === REAL_WORKFLOW_LOCAL_SCENARIO_ID

/** The form of a digest in reports; empty for anything else. */
export function sha256Token(value: unknown): string {
  // Lowercasing comes before the test, so 64 hex digits in capitals pass. 63 digits, or a digest
  // that already has its prefix, give the empty string.
  const digest = trimmedText(value).toLowerCase()
  return /^[0-9a-f]{64}$/.test(digest) ? `sha256-${digest}` : ''
}

type Resolve = (text: string) => string

/** Only these members, and only where the record has them. */
function mapMembers(record: UnknownRecord, change: Readonly<Record<string, Resolve>>): UnknownRecord {
  const changed = Object.entries(change).flatMap(([name, resolveText]) => {
    const value = record[name]
    const text = trimmedText(value)
    // Blank text and complete addresses keep the stored value exactly as it is; the rest is taken
    // for a path and resolved.
    const stays = text === '' || isForeignAddress(text) || isFileAddress(text)
    // Without the own-member check, a record that lacks a member would gain it as a new key.
    return Object.hasOwn(record, name) ? [[name, stays ? value : resolveText(text)]] : []
  })
  return { ...record, ...Object.fromEntries(changed) }
}

/** Every medium by an absolute path or address, so that the page can load the files where they are. */
function rendererDraft({ draft, resolvedPath }: LocalWorkflowSource): unknown {
  const copy: unknown = draft ? structuredClone(draft) : null
  if (!isRecord(copy) || !Array.isArray(copy['nodes']) || typeof resolvedPath !== 'string') return copy
  // With a resolved path of /w/a.json, img/b.png becomes /w/img/b.png. An absolute path stays
  // where it points, because resolve starts over at an absolute segment.
  const toPath = (text: string) => resolve(dirname(resolvedPath), text)
  // pathToFileURL also escapes characters such as spaces and #, which would break an address put
  // together by hand.
  const toAddress = (text: string) => pathToFileURL(toPath(text)).href

  const asset = (value: unknown) =>
    isRecord(value) ? mapMembers(value, { path: toPath, thumbnailPath: toPath, url: toAddress }) : value

  function nodeData(type: unknown, stored: UnknownRecord): UnknownRecord {
    // Mapping comes first, so the path looked at below is already absolute or an address.
    const data = mapMembers(stored, { filePath: toPath, thumbnailPath: toPath, objectUrl: toAddress })
    const { filePath, objectUrl, generatedAsset, generatedAssets } = data
    const path = trimmedText(filePath)
    const needsAddress = type === NODE_TYPES.material && path !== '' && trimmedText(objectUrl) === ''
    return {
      ...data,
      ...(needsAddress && { objectUrl: isFileAddress(path) ? filePath : toAddress(path) }),
      ...(isRecord(generatedAsset) && { generatedAsset: asset(generatedAsset) }),
      ...(Array.isArray(generatedAssets) && { generatedAssets: generatedAssets.map(asset) }),
    }
  }

  // Nodes that are not records, or have no data record, pass through unchanged, so the number and
  // order of nodes stay the same.
  const nodes = copy['nodes'].map((node: unknown) =>
    isRecord(node) && isRecord(node['data']) ? { ...node, data: nodeData(node['type'], node['data']) } : node,
  )
  return { ...copy, nodes }
}

export function buildLocalWorkflowRendererSnapshot(
  source: LocalWorkflowSource | null | undefined,
  scenarioId: MeasuredScenarioId = REAL_WORKFLOW_LOCAL_SCENARIO_ID,
): LocalWorkflowRendererSnapshot | null {
  if (!source) return null
  const { mediaManifestSha256, draftSha256 } = source.integrity ?? {}
  const [assetManifestHash, hash] = [sha256Token(mediaManifestSha256), sha256Token(draftSha256)]
  // Both digests must be well formed, or there is no snapshot at all. The check stands before the
  // seed, which slices draftSha256 and would throw if it were missing.
  if (!assetManifestHash || !hash) return null
  return {
    assetManifestHash,
    assetMode: 'external-real-readonly',
    // The page repairs it like any stored canvas.
    draft: rendererDraft(source) as CanvasDraft,
    hash,
    revision: 1,
    scenarioId,
    seed: `local-${draftSha256.slice(0, 16)}`,
    summary: source.summary,
  }
}

/**
 * Derived from the builder's return type, so a member added there appears here too; null, the
 * answer for no source, is taken out.
 */
export type LocalWorkflowInputSource = NonNullable<ReturnType<typeof buildLocalWorkflowInputSource>>

/** `unchanged`: whether the source was read again after the measurement, and was the same. */
export function buildLocalWorkflowInputSource(source: LocalWorkflowSource | null | undefined, unchanged: unknown) {
  if (!source) return null
  // Partial, because integrity may be absent at run time. The tokens are then empty and the counts
  // undefined, but the object is still returned, where the snapshot builder would answer null.
  const integrity: Partial<LocalWorkflowSource['integrity']> = source.integrity ?? {}
  return {
    draftFingerprint: sha256Token(integrity.draftSha256),
    fingerprint: sha256Token(integrity.workflowSha256),
    kind: 'explicit-local-workflow',
    mediaManifestFingerprint: sha256Token(integrity.mediaManifestSha256),
    missingReferenceCount: integrity.missingReferenceCount,
    referenceCount: integrity.referenceCount,
    totalReferenceBytes: integrity.totalReferenceBytes,
    unchanged: unchanged === true,
  } as const
}

/**
 * Names that may pass, by level. A member that is not listed is dropped, so a new one that reports
 * need has to be added at its level. A listed value is copied whole; runs, capture, session and
 * failure therefore have lists of their own, which the report builder applies in a second step.
 */
const KEPT = {
  report: [
    'exitCode',
    'failure',
    'longMemory',
    'observationKind',
    'overallVerdict',
    'requiredChecks',
    'runs',
    'status',
    'verdicts',
  ],
  run: ['capture', 'connectionPreviewPerformance', 'interactionScript', 'mediaLifecycle', 'session'],
  capture: [
    'activity',
    'captureId',
    'declaredCounts',
    'dom',
    'durationMs',
    'endedAt',
    'mediaPlayback',
    'memorySamples',
    'metrics',
    'renderTrace',
    'runIndex',
    'scenarioId',
    'schemaVersion',
    'startedAt',
    'timeToInteractiveMs',
    'visibility',
  ],
  session: ['benchmarkDraftSignature', 'endedAt', 'outcome', 'reason', 'sessionId', 'sourceIntegrity'],
  failure: ['at', 'code', 'reason', 'submittedRuns', 'submittedScenarioId'],
} as const

function keep(value: unknown, level: keyof typeof KEPT): UnknownRecord {
  const record = asRecord(value)
  return Object.fromEntries(KEPT[level].flatMap((name) => (Object.hasOwn(record, name) ? [[name, record[name]]] : [])))
}

/** What may be kept of a report that the page has submitted. */
export function buildLocalWorkflowRendererReportSource(
  submitted: unknown,
  source: LocalWorkflowSource | null,
): UnknownRecord {
  // A reason is free text and may quote the user's files, so it is redacted with the source at
  // hand; a reason of another type is left to the sanitizer.
  const withReason = (record: UnknownRecord): UnknownRecord => {
    const { reason } = record
    return typeof reason === 'string' ? { ...record, reason: redactText(reason, source) } : record
  }
  const report = keep(submitted, 'report')
  const { runs, failure } = report
  const reduced = {
    ...report,
    ...(Array.isArray(runs) && {
      runs: runs.map((run) => {
        // The nested members are set after the spread, so the narrowed capture and session replace
        // the whole ones that the run level let through.
        const kept = keep(run, 'run')
        return {
          ...kept,
          capture: keep(kept['capture'], 'capture'),
          session: withReason(keep(kept['session'], 'session')),
        }
      }),
    }),
    ...(isRecord(failure) && { failure: withReason(keep(failure, 'failure')) }),
  }
  // Sanitizing comes last, because values such as metrics or verdicts have so far been checked by
  // name alone and not by content.
  return asRecord(sanitizeLocalWorkflowReportValue(reduced))
}
