/*
 * Turns the path of a canvas file into a checked source with its references, digests and summary,
 * and can later tell whether that source is still the same. Loading goes from cheap to costly:
 * path, file status, content, draft, number of references, and last the digests of the media.
 * Verifying loads the path kept in an earlier result once more and compares the integrity fields.
 * Refusals on the way carry a code from `failSource`.
 */
import { readFile, stat } from 'node:fs/promises'
import { isAbsolute, resolve } from 'node:path'
import { sha256 } from '#primitives'
import { asRecord, isRecord, trimmedText } from '#shared/kit/values.ts'
import type { LocalWorkflowSummary } from '#shared/measuring/context.ts'
import { canonicalText, checkDraft, type StoredDraft, summarize } from './canvas-draft.ts'
import { failSource, orFailSource } from './failure.ts'
import { collectReferences, digestReferences, localReferencesOf } from './references.ts'

// A user's canvas under measurement. The file and its media are only read; measured again, they show any change.

export const DEFAULT_REAL_WORKFLOW_MAX_BYTES = 32 * 1024 * 1024
export const DEFAULT_REAL_WORKFLOW_MIN_NODE_COUNT = 2

const DEFAULT_LIMITS = {
  /** Of the canvas file. */
  maxBytes: DEFAULT_REAL_WORKFLOW_MAX_BYTES,
  minNodeCount: DEFAULT_REAL_WORKFLOW_MIN_NODE_COUNT,
  minReferenceCount: 1,
  maxReferenceCount: 512,
}
/** A value that is no whole number above 0 takes the default. */
export type LocalWorkflowLimits = { readonly [Limit in keyof typeof DEFAULT_LIMITS]?: unknown }

/**
 * Verification compares just these names, so a field added to `LocalWorkflowIntegrity` goes
 * unnoticed until it is listed here too.
 */
const INTEGRITY_FIELDS = [
  'draftSha256',
  'mediaManifestSha256',
  'missingReferenceCount',
  'referenceCount',
  'totalReferenceBytes',
  'workflowSha256',
] as const

export interface LocalWorkflowIntegrity {
  /** Without the time of its last change. */
  readonly draftSha256: string
  readonly mediaManifestSha256: string
  /**
   * Comes out as 0 from a load, because a reference that cannot be read makes the load fail
   * instead of being counted.
   */
  readonly missingReferenceCount: number
  readonly referenceCount: number
  readonly totalReferenceBytes: number
  /**
   * Taken over the raw bytes, so saving the same canvas with other blanks changes this digest
   * while `draftSha256` stays.
   */
  readonly workflowSha256: string
}

export interface LocalWorkflowSource {
  readonly draft: StoredDraft
  readonly integrity: LocalWorkflowIntegrity
  readonly references: readonly string[]
  readonly resolvedPath: string
  readonly summary: LocalWorkflowSummary
}

function settleLimits(limits: LocalWorkflowLimits): typeof DEFAULT_LIMITS {
  const settle = (name: keyof typeof DEFAULT_LIMITS) => {
    const value = limits[name]
    // No text is converted: "100" falls back to the default just as 0, -1 and 2.5 do.
    return Number.isInteger(value) && Number(value) > 0 ? Number(value) : DEFAULT_LIMITS[name]
  }
  return {
    maxBytes: settle('maxBytes'),
    minNodeCount: settle('minNodeCount'),
    minReferenceCount: settle('minReferenceCount'),
    maxReferenceCount: settle('maxReferenceCount'),
  }
}

export function validateLocalWorkflowSourcePath(path: unknown): string {
  const text = trimmedText(path)
  const isAccepted = text !== '' && !text.includes('\0') && isAbsolute(text)
  // The ending is compared without regard to case, so `Mine.KelpFlow.json` is accepted. `resolve`
  // removes `.` and `..` parts, and the result keeps the spelling of the name.
  return isAccepted && text.toLowerCase().endsWith('.kelpflow.json') ? resolve(text) : failSource('INVALID_SOURCE_PATH')
}

export async function loadLocalWorkflowPerformanceSource(
  path: unknown,
  limits: LocalWorkflowLimits = {},
): Promise<LocalWorkflowSource> {
  const { maxBytes, minNodeCount, minReferenceCount, maxReferenceCount } = settleLimits(asRecord(limits))
  const resolvedPath = validateLocalWorkflowSourcePath(path)
  const status = await orFailSource('SOURCE_UNREADABLE', () => stat(resolvedPath))
  if (!status.isFile()) failSource('SOURCE_NOT_FILE')
  // Checked on the status, before the read, so that a file over the limit is not brought into
  // memory.
  if (status.size < 1 || status.size > maxBytes) failSource('SOURCE_SIZE')
  const bytes = await orFailSource('SOURCE_UNREADABLE', () => readFile(resolvedPath))
  // A leading byte order mark survives the decoding and makes `JSON.parse` throw, so such a file
  // is refused as SOURCE_JSON.
  const workflow = await orFailSource('SOURCE_JSON', (): unknown => JSON.parse(bytes.toString('utf8')))
  const draft = checkDraft(asRecord(asRecord(workflow)['draft'])['v2Canvas'], minNodeCount)
  const references = collectReferences(draft.nodes, resolvedPath)
  // Both counts are checked before the digests, which read each referenced file in full.
  if (references.length < minReferenceCount) failSource('NO_REAL_REFERENCES')
  if (references.length > maxReferenceCount) failSource('TOO_MANY_REFERENCES')
  const manifest = await digestReferences(references)
  // `updatedAt` is set to undefined in a copy, which drops it from the canonical text; the
  // returned draft still has it.
  return {
    draft,
    integrity: {
      draftSha256: sha256(canonicalText({ ...draft, updatedAt: undefined })),
      ...manifest,
      workflowSha256: sha256(bytes),
    },
    references: references.map((reference) => reference.resolvedPath),
    resolvedPath,
    summary: summarize(draft, (node) => localReferencesOf(node, resolvedPath).length > 0),
  }
}

/**
 * A snapshot is a whole loaded source under another name, and can be handed to the verification
 * below as `previous`.
 */
export const buildLocalWorkflowIntegritySnapshot = loadLocalWorkflowPerformanceSource

/** Reads everything again. A source that cannot be read any more throws. */
export async function verifyLocalWorkflowPerformanceSource(
  previous: unknown,
  limits: LocalWorkflowLimits = {},
): Promise<{ readonly current: LocalWorkflowSource; readonly unchanged: boolean }> {
  const { resolvedPath, integrity } = asRecord(previous)
  if (typeof resolvedPath !== 'string') failSource('INVALID_SNAPSHOT')
  // The limits are not kept in the source. One loaded with wider limits needs them again here: 600
  // references accepted under a raised maximum would throw TOO_MANY_REFERENCES under the default.
  const current = await loadLocalWorkflowPerformanceSource(resolvedPath, limits)
  // A missing integrity record counts as changed, whereas a missing path throws above.
  const unchanged =
    isRecord(integrity) && INTEGRITY_FIELDS.every((field) => integrity[field] === current.integrity[field])
  return { current, unchanged }
}
