/*
 * Finds the one canvas file of a verified project that a locator means, and keeps what the page
 * last reported about work on it. A report resolves its canvas, is checked and is stored under the
 * locator's key; a later preflight takes it out and returns a function that weighs it against the
 * state on disk. Both share the map inside one closure, so they must be called on the same created
 * object. The digest and the folder's identity tie a report to the canvas it was made for.
 */
import { readdirSync } from 'node:fs'
import { join, resolve } from 'node:path'
import type { RunObservation } from '#shared/bridge/personal-canvases.ts'
import { isCanvasFileName } from '#shared/bridge/workflow-payload.ts'
import { errorMessage } from '#shared/kit/errors.ts'
import { DECIMAL_INTEGER_PATTERN, exactRecord, matches, oneOf, orNull, safeInteger, text } from '#shared/kit/records.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { fileError } from '#main/platform/files/failures.ts'
import { type DirectoryEvidence, directoryEvidence, isSameDirectory } from '#main/platform/files/scoped-directories.ts'
import { createReadMemory } from '../../grants/identity/read-memory.ts'
import { combinePortableRunPreflight, type RunPreflightResult, type RunState } from '../../references/run-preflight.ts'
import type { StartPackageWork } from '../work/package-work.ts'
import type { CanvasHead } from '../work/project-canvases.ts'
import { locatorKey, readProjectLocator } from './canvas-locator.ts'

// A canvas of a project as the page names it, and what the page last said about the work on it.

export interface ProjectSourceNeeds {
  /** Throws for a folder that the main process has not verified as a project. */
  readonly assertVerifiedProjectRoot: (path: string) => string
  readonly isAssistantAtWork?: (rootPath: string, workflowFileName: string) => boolean
  readonly startWork: StartPackageWork
  readonly now?: () => number
}

interface Report {
  readonly revisions: readonly number[]
  readonly states: Readonly<Record<(typeof SOURCES)[number], RunState>>
  readonly primaryDigest: string
  readonly root: DirectoryEvidence
  readonly updatedAt: number
}

/**
 * The order matters: revisions are compared by their index here, and `report` takes the states
 * apart as renderer, removal, assistant.
 */
const SOURCES = ['renderer', 'removal', 'assistant'] as const
const STATES = ['terminal', 'active', 'contradictory'] as const
const EVIDENCE_FRESHNESS_MS = 8_000
const MAX_EPOCH_LENGTH = 512
const REMEMBERED_HEADS = 1_000

const refuseWith = (sentence: string) => (): never => {
  throw new Error(sentence)
}
const badFormat = refuseWith('画布运行状态证据格式无效。')
const badEvidence = refuseWith('画布运行状态证据无效。')

/** A missing key is found by the check of its value. */
function withOnly(value: unknown, keys: readonly string[]): UnknownRecord {
  return exactRecord(value, [], badFormat, keys)
}

function readObservation(value: unknown): RunObservation {
  const { state, revision } = withOnly(value, ['state', 'revision'])
  // A revision may arrive as decimal text, so "7" becomes 7. Either form must then be a safe
  // integer of at least 1.
  const counted = matches(revision, DECIMAL_INTEGER_PATTERN) ? Number(revision) : revision
  return { state: oneOf(state, STATES, badEvidence), revision: safeInteger(counted, { min: 1 }, badEvidence) }
}

function assertOwnerEpoch(value: unknown): void {
  // A number is turned into text so that both forms pass the same check of length.
  const epoch = typeof value === 'number' ? String(value) : value
  text(epoch, { maxLength: MAX_EPOCH_LENGTH }, refuseWith('画布运行状态 owner epoch 无效。'))
}

export function createProjectSources(needs: ProjectSourceNeeds) {
  const { assertVerifiedProjectRoot, isAssistantAtWork, startWork, now = Date.now } = needs
  const reports = new Map<string, Report>()
  const heads = createReadMemory<CanvasHead>(REMEMBERED_HEADS)

  /** A project's id is the very path of its verified root. */
  function resolveProjectRoot(projectId: string): string {
    const rootPath = assertVerifiedProjectRoot(projectId)
    // Both sides are resolved first, so a mere difference in spelling, such as a trailing slash,
    // is no mismatch.
    if (resolve(rootPath) !== resolve(projectId)) throw new Error('PORTABLE_COPY_PROJECT_GRANT_MISMATCH')
    return rootPath
  }

  /** Of the canvases that stand as they were, nothing is read again. */
  async function readHeads(rootPath: string): Promise<CanvasHead[]> {
    const names = readdirSync(rootPath, { withFileTypes: true })
      .filter((entry) => entry.isFile() && isCanvasFileName(entry.name))
      .map(({ name }) => name)
    // A name that is not remembered yields an empty array, which `flatMap` drops. With two
    // canvases listed and one remembered, `known` holds one head and `unread` the other name.
    const known = names.flatMap((name) => heads.recall(join(rootPath, name)) ?? [])
    const unread = names.filter((name) => !known.some(({ workflowFileName }) => workflowFileName === name))
    // This also covers a folder without canvas files, and spares starting a worker for nothing.
    if (unread.length === 0) return known
    const work = startWork()
    try {
      const read = await work.run('readCanvasHeads', rootPath, unread)
      for (const head of read) heads.remember(join(rootPath, head.workflowFileName), head.identity, head)
      return [...known, ...read]
    } finally {
      await work.end()
    }
  }

  async function resolveSource(sent: unknown) {
    const locator = readProjectLocator(sent)
    const rootPath = resolveProjectRoot(locator.projectId)
    // Taking two matches tells a missing canvas from an ambiguous one. Two files in one folder can
    // hold the same canvas id, for example after a file was duplicated, and the locator cannot say
    // which is meant.
    const [found, another] = (await readHeads(rootPath)).filter(({ canvasId }) => canvasId === locator.canvasId)
    if (!found) throw fileError('PORTABLE_COPY_SOURCE_NOT_FOUND')
    if (another) throw fileError('PORTABLE_COPY_SOURCE_AMBIGUOUS')
    const { workflowFileName, primaryDigest } = found
    return { locator, rootPath, workflowFileName, primaryDigest }
  }

  return Object.freeze({
    resolveSource,
    resolveProjectRoot,
    // The map is written only after all checks have passed, so a refused report leaves the earlier
    // one in place. Errors come back as an answer instead of a throw.
    async report(sent: unknown) {
      try {
        const report = withOnly(sent, ['locator', 'ownerEpoch', 'rendererSessionId', ...SOURCES])
        const { locator, rootPath, primaryDigest } = await resolveSource(report.locator)
        const observed = SOURCES.map((source) => readObservation(report[source]))
        assertOwnerEpoch(report.ownerEpoch)
        const root = directoryEvidence(rootPath)
        const revisions = observed.map(({ revision }) => revision)
        const earlier = reports.get(locatorKey(locator))
        // All three revisions have to grow. After 4, 7, 2 a report with 5, 7, 3 is refused,
        // because the second one stood still.
        if (earlier?.revisions.some((revision, index) => revisions[index]! <= revision)) {
          throw new Error('画布运行状态修订号已经过期。')
        }
        const [renderer, removal, assistant] = observed.map(({ state }) => state) as [RunState, RunState, RunState]
        const states = { renderer, removal, assistant }
        reports.set(locatorKey(locator), { revisions, states, primaryDigest, root, updatedAt: now() })
        return { ok: true, status: 'registered', primaryDigest } as const
      } catch (error) {
        return { ok: false, status: 'state-unverified', error: errorMessage(error, '画布来源无法确认。') } as const
      }
    },
    /** One report serves one export or copy. */
    preflight(sent: unknown, source: { readonly rootPath: string; readonly workflowFileName: string }) {
      const key = locatorKey(readProjectLocator(sent))
      const report = reports.get(key)
      // Removed before the returned function runs, so another preflight finds nothing until the
      // page reports again.
      reports.delete(key)
      // The age is fixed here, so time spent reading the canvas before the returned function is
      // called does not make the report stale. Without a report it is infinite and fails the
      // freshness check.
      const age = report ? now() - report.updatedAt : Infinity
      return async (disk: RunState, digest: string): Promise<RunPreflightResult['status']> => {
        // The digest must be that of the canvas as reported. An age of 8,000 ms still counts and
        // 8,001 does not; a negative age, as after the clock was set back, is turned down too.
        const isFresh = report?.primaryDigest === digest && age >= 0 && age <= EVIDENCE_FRESHNESS_MS
        // If the folder cannot be compared, `orNull` makes that a no, and the page's states are
        // left out rather than the call failing.
        const states = isFresh && orNull(() => isSameDirectory(report.root)) ? report.states : {}
        // The loop leaves no mark in the canvas file, and a page knows nothing of a canvas in the background.
        const isAtWork = isAssistantAtWork?.(source.rootPath, source.workflowFileName)
        // The assistant's state is spread last so that work seen in the main process overrides
        // what the page said about it.
        return combinePortableRunPreflight({ ...states, disk, ...(isAtWork && { assistant: 'active' }) }).status
      }
    },
  })
}
