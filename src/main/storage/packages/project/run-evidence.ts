/*
 * Holds in memory what a page last said about work running on a project's canvas, and turns it
 * into a run status for the export. A report is checked, bound to the digests of the canvas file
 * and of the project's record, kept as a snapshot and answered with a token. The export later
 * brings the tokens back, and the snapshot of the canvas is compared with token, digests, root
 * identity and clock. The reported states count only if all of these agree. Reports have to come
 * before the source capability is consumed, because a consumed one is refused.
 */
import { join } from 'node:path'
import { sha256 } from '#primitives'
import { errorMessage } from '#shared/kit/errors.ts'
import { matches, orNull } from '#shared/kit/records.ts'
import { asRecord, asText, isOneOf } from '#shared/kit/values.ts'
import { WORKFLOW_FILE_SUFFIX } from '#shared/bridge/workflow-payload.ts'
import { isSingleName } from '#main/platform/files/paths.ts'
import { stableFileIdentity } from '#main/platform/files/stable-reads.ts'
import { getProjectMemoryLayout } from '../../projects/layout.ts'
import { combinePortableRunPreflight, type RunPreflightResult, type RunState } from '../../references/run-preflight.ts'
import { type CapabilityStore, sameIdentity, statIdentity } from '../capabilities.ts'

// What the page says of the runs on the canvases of a project that is about to be exported. Each report answers once,
// for the very file that it was made about.

export const DEFAULT_FRESHNESS_MS = 15_000
const SOURCES = ['renderer', 'removal', 'assistant'] as const

export interface ProjectEvidenceNeeds {
  readonly assertVerifiedProjectRoot: (path: string) => string
  readonly capabilities: CapabilityStore
  readonly isAssistantAtWork?: (rootPath: string, workflowFileName: string) => boolean
  readonly now?: () => number
}

interface Snapshot {
  readonly sourceCapabilityId: string
  readonly primaryDigest: string
  /** Of the project's own record: any save in the project changes it. */
  readonly markerDigest: string
  readonly rendererSessionId: string
  readonly revisions: Readonly<Record<(typeof SOURCES)[number], number>>
  readonly states: Readonly<Record<(typeof SOURCES)[number], RunState>>
  readonly reportedAt: number
  readonly evidenceToken: string
}

/**
 * Being an assertion, it also narrows the type for the lines after it. The thrown sentence reaches
 * the page as the error of `report`.
 */
function demand(condition: unknown, sentence: string): asserts condition {
  if (!condition) throw new Error(sentence)
}

export function createPortableProjectRunEvidenceBroker(needs: ProjectEvidenceNeeds) {
  const { assertVerifiedProjectRoot, capabilities, isAssistantAtWork, now = Date.now } = needs
  const snapshots = new Map<string, Snapshot>()
  // The separator is a null character, which no file name can hold, so two different pairs cannot
  // run together into one key.
  const keyOf = (capabilityId: string, fileName: string) => `${capabilityId}\0${fileName}`
  const markerDigestOf = (root: string) => stableFileIdentity(getProjectMemoryLayout(root).projectFilePath).sha256

  function readReport(sent: unknown): Snapshot & { readonly key: string } {
    const report = asRecord(sent)
    const sourceCapabilityId = asText(report.sourceCapabilityId)
    const source = capabilities.records.get(sourceCapabilityId)
    const isOpen = source?.kind === 'project-source' && !source.consumed
    demand(isOpen, '项目来源能力无法绑定运行状态。')
    const root = source.canonicalPath
    // The verified root must be the very path that the capability holds; a root that resolves
    // elsewhere is refused.
    demand(assertVerifiedProjectRoot(root) === root, '项目来源身份与运行状态不匹配。')
    const fileName = asText(report.workflowFileName)
    // Checked before the name is joined to the root, so that the digest is taken of a canvas
    // directly inside the project.
    demand(isSingleName(fileName) && fileName.endsWith(WORKFLOW_FILE_SUFFIX), '项目画布文件身份无效。')
    const { rendererSessionId, ownerEpoch } = report
    const revisions = {
      renderer: Number(report.rendererRevision),
      removal: Number(report.removalRevision),
      assistant: Number(report.assistantRevision),
    }
    // A missing revision becomes NaN and fails here, as do 0 and 1.5; counting starts at 1.
    const areCounted = Object.values(revisions).every((revision) => Number.isSafeInteger(revision) && revision >= 1)
    demand(matches(rendererSessionId, /^[0-9a-f-]{36}$/i) && areCounted, '项目运行状态修订身份无效。')
    const states = Object.fromEntries(SOURCES.map((name) => [name, report[name]])) as Snapshot['states']
    const areStates = Object.values(states).every((state) => isOneOf(state, ['terminal', 'active', 'contradictory']))
    demand(areStates, '项目运行状态证据无效。')
    const isEpoch = typeof ownerEpoch === 'string' && ownerEpoch !== '' && ownerEpoch.length <= 512
    demand(isEpoch, '项目运行状态 owner epoch 无效。')
    const primaryDigest = stableFileIdentity(join(root, fileName)).sha256
    const markerDigest = markerDigestOf(root)
    const body = { sourceCapabilityId, primaryDigest, markerDigest, rendererSessionId, revisions, states }
    // The token covers the revisions, so a report with unchanged states but a revision raised from
    // 4 to 5 gets a new token and the old one no longer fits.
    const evidenceToken = sha256(JSON.stringify([body, ownerEpoch, fileName, source.identity]))
    return { ...body, reportedAt: now(), evidenceToken, key: keyOf(sourceCapabilityId, fileName) }
  }

  function assertLater(earlier: Snapshot, next: Snapshot): void {
    demand(earlier.rendererSessionId === next.rendererSessionId, '同一项目证据周期的渲染会话发生变化。')
    const steps = SOURCES.map((source) => next.revisions[source] - earlier.revisions[source])
    // No source may go back and at least one must advance. From 3, 1, 2 to 3, 2, 2 is later; 4, 0,
    // 2 is refused, and so is the same report sent twice.
    const isLater = steps.every((step) => step >= 0) && steps.some((step) => step > 0)
    demand(isLater, '项目运行状态单源修订号已经过期。')
  }

  function forget(isForgotten: (snapshot: Snapshot) => boolean): void {
    for (const [key, snapshot] of snapshots) if (isForgotten(snapshot)) snapshots.delete(key)
  }

  return Object.freeze({
    report(sent: unknown) {
      // A page that went away has taken its capabilities along.
      forget((snapshot) => !capabilities.records.has(snapshot.sourceCapabilityId))
      try {
        const { key, ...snapshot } = readReport(sent)
        const earlier = snapshots.get(key)
        // Removed before the comparison, so a report that is refused as outdated leaves no
        // snapshot for this canvas.
        snapshots.delete(key)
        if (earlier) assertLater(earlier, snapshot)
        snapshots.set(key, snapshot)
        const { evidenceToken, primaryDigest, revisions } = snapshot
        return { ok: true, status: 'registered', evidenceToken, primaryDigest, revisions } as const
      } catch (error) {
        return { ok: false, status: 'state-unverified', error: errorMessage(error, '项目运行状态无法确认。') } as const
      }
    },
    /** `source` is the consumed capability of the export. Reading hundreds of canvases makes no report too old. */
    preflight(source: ReturnType<CapabilityStore['consume']>, tokens: unknown) {
      // Taken once for the whole export. A report made 12 seconds before this moment still counts
      // when its canvas is reached a minute later; one made after it has a negative age and does
      // not.
      const askedAt = now()
      return async (disk: RunState, digest: string, fileName: string): Promise<RunPreflightResult['status']> => {
        const key = keyOf(source.capabilityId, fileName)
        const snapshot = snapshots.get(key)
        // Taken out whatever the outcome, so asking a second time about the same canvas finds no
        // report.
        snapshots.delete(key)
        const age = snapshot ? askedAt - snapshot.reportedAt : 0
        // Without a snapshot the age is 0, but the missing digest cannot equal the given one, so
        // the result is false.
        const isTrue =
          snapshot?.evidenceToken === asRecord(tokens)[fileName] &&
          snapshot?.primaryDigest === digest &&
          snapshot?.markerDigest === orNull(() => markerDigestOf(source.canonicalPath)) &&
          age >= 0 &&
          age <= DEFAULT_FRESHNESS_MS &&
          sameIdentity(statIdentity(source.canonicalPath), source.identity)
        const isAtWork = isAssistantAtWork?.(source.canonicalPath, fileName)
        const states = isTrue ? snapshot.states : {}
        // Later entries win: an assistant known here to be at work overrides the page's state for
        // it, even when the page reported it as terminal.
        return combinePortableRunPreflight({ ...states, disk, ...(isAtWork && { assistant: 'active' }) }).status
      }
    },
    forgetCapability: (capabilityId: string) => forget((snapshot) => snapshot.sourceCapabilityId === capabilityId),
    snapshotCount: () => snapshots.size,
  })
}
