import { resolve } from 'node:path'
import type { RunObservation } from '#shared/bridge/personal-canvases.ts'
import { exactRecord, oneOf, refuse, safeInteger, text } from '#shared/kit/records.ts'
import { errorMessage } from '#shared/kit/errors.ts'
import { combinePortableRunPreflight, type RunPreflightResult, type RunState } from '../../references/run-preflight.ts'
import type { StartPackageWork } from '../work/package-work.ts'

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
  readonly updatedAt: number
}

const SOURCES = ['renderer', 'removal', 'assistant'] as const
const STATES = ['terminal', 'active', 'contradictory'] as const
const EVIDENCE_FRESHNESS_MS = 8_000

const badLocator = refuse('PORTABLE_COPY_LOCATOR_INVALID')
const badReport = (): never => {
  throw new Error('画布运行状态证据格式无效。')
}

interface ProjectLocator {
  readonly canvasId: string
  readonly projectId: string
}

function readProjectLocator(value: unknown): ProjectLocator {
  const { storageKind, canvasId, projectId } = exactRecord(value, ['storageKind', 'canvasId', 'projectId'], badLocator)
  oneOf(storageKind, ['project'], badLocator)
  return { canvasId: text(canvasId, {}, badLocator), projectId: text(projectId, {}, badLocator) }
}

function readObservation(value: unknown): RunObservation {
  const { state, revision } = exactRecord(value, ['state', 'revision'], badReport)
  return { state: oneOf(state, STATES, badReport), revision: safeInteger(revision, { min: 1 }, badReport) }
}

const keyOf = ({ projectId, canvasId }: ProjectLocator) => JSON.stringify([projectId, canvasId])

export function createProjectSources(needs: ProjectSourceNeeds) {
  const { assertVerifiedProjectRoot, isAssistantAtWork, startWork, now = Date.now } = needs
  const reports = new Map<string, Report>()

  async function resolveSource(sent: unknown) {
    const locator = readProjectLocator(sent)
    const rootPath = assertVerifiedProjectRoot(locator.projectId)
    if (resolve(rootPath) !== resolve(locator.projectId)) throw new Error('PORTABLE_COPY_PROJECT_GRANT_MISMATCH')
    const work = startWork()
    try {
      return { locator, rootPath, ...(await work.run('findProjectCanvas', rootPath, locator.canvasId)) }
    } finally {
      await work.end()
    }
  }

  return Object.freeze({
    resolveSource,
    async report(sent: unknown) {
      try {
        const report = exactRecord(sent, ['locator', 'ownerEpoch', ...SOURCES], badReport, ['rendererSessionId'])
        const observed = SOURCES.map((source) => readObservation(report[source]))
        const { ownerEpoch } = report
        text(typeof ownerEpoch === 'number' ? String(ownerEpoch) : ownerEpoch, { maxLength: 512 }, badReport)
        const { locator, primaryDigest } = await resolveSource(report.locator)
        const revisions = observed.map(({ revision }) => revision)
        const earlier = reports.get(keyOf(locator))
        if (earlier?.revisions.some((revision, index) => revisions[index]! <= revision)) {
          throw new Error('画布运行状态修订号已经过期。')
        }
        const [renderer, removal, assistant] = observed.map(({ state }) => state) as [RunState, RunState, RunState]
        const states = { renderer, removal, assistant }
        reports.set(keyOf(locator), { revisions, states, primaryDigest, updatedAt: now() })
        return { ok: true, status: 'registered', primaryDigest } as const
      } catch (error) {
        return { ok: false, status: 'state-unverified', error: errorMessage(error, '画布来源无法确认。') } as const
      }
    },
    /** One report serves one export. */
    preflight(sent: unknown, source: { readonly rootPath: string; readonly workflowFileName: string }) {
      const key = keyOf(readProjectLocator(sent))
      const report = reports.get(key)
      reports.delete(key)
      return async (disk: RunState, digest: string): Promise<RunPreflightResult['status']> => {
        const age = report ? now() - report.updatedAt : Infinity
        const isCurrent = report?.primaryDigest === digest && age >= 0 && age <= EVIDENCE_FRESHNESS_MS
        const states = isCurrent ? report.states : {}
        // The loop leaves no mark in the canvas file, and a page knows nothing of a canvas in the background.
        const isAtWork = isAssistantAtWork?.(source.rootPath, source.workflowFileName)
        return combinePortableRunPreflight({ ...states, disk, ...(isAtWork && { assistant: 'active' }) }).status
      }
    },
  })
}
