/*
 * Fetches the cloud service's record of ended model turns and writes the outcome as an event of
 * the run. The observer picks the end of a turn or task out of the store calls, finds the ids in
 * the session, and claims a look before it fetches. The claims are the shared state: they prevent
 * repeated looks and set the second one apart from the first. A fetch that fails is recorded too,
 * as unavailable.
 */
import type { DesktopSettings } from '#shared/settings/desktop-settings.ts'
import { normalizeCloudSettings } from '#shared/models/cloud/cloud-settings.ts'
import { asRecord, asText } from '#shared/kit/values.ts'
import { createModelTurnHttp } from '#main/account/cloud/model-http/model-turn-http.ts'
import { asAppended } from './appended.ts'
import type { AssistantStoreObservation } from './observers.ts'
import { cleanCloudDiagnostic } from './schema.ts'
import type { CloudDiagnostic, TimelineInput, TimelineLocation } from './types.ts'

const MAX_ANSWER_BYTES = 16_384
/**
 * Bounds the turns that are remembered, not the requests under way.
 */
const MAX_FETCHES = 128
/** Between the two looks at one turn. */
const APART_MS = 5_000

export interface CloudDiagnosticQuery {
  readonly readSettings: () => Pick<DesktopSettings, 'cloud'>
  /** The account whose turn it was. Another one's connection is not used. */
  readonly accountDigest: string
  readonly appId: string
  readonly turnId: string
  readonly allowLoopback?: boolean
}

/** The service's own record of a turn; null when it has none. The session is never renewed for it. */
export async function fetchCloudDiagnostic(query: CloudDiagnosticQuery): Promise<CloudDiagnostic | null> {
  const { readSettings, accountDigest, appId, turnId, allowLoopback } = query
  const http = createModelTurnHttp({
    expectedAccountDigest: accountDigest,
    allowLoopback,
    readConnection() {
      const { baseUrl, appId: ownAppId, accessToken, user } = normalizeCloudSettings(readSettings().cloud)
      return { baseUrl, appId: ownAppId, accessToken, accountId: user?.id ?? '' }
    },
  })
  const path = `/runtime/v2/model-turns/${encodeURIComponent(turnId)}/diagnostics?appId=${encodeURIComponent(appId)}`
  const { status, body } = await http.json({ path, maxBytes: MAX_ANSWER_BYTES })
  // Any status but 200 counts as having no record. Errors of the request itself are left to the
  // caller.
  return status === 200 ? cleanCloudDiagnostic(asRecord(body).diagnostic) : null
}

export interface CloudObserverNeeds extends Pick<CloudDiagnosticQuery, 'readSettings' | 'allowLoopback'> {
  readonly record: (location: TimelineLocation, input: TimelineInput) => unknown
  readonly now?: () => number
  readonly fetchDiagnostic?: typeof fetchCloudDiagnostic
}

/**
 * The local id goes into the recorded event, the other one into the request to the service.
 */
interface EndedTurn {
  readonly localTurnId: string
  readonly turnId: string
}

/** Asks the service about each turn that has ended: once at its end, and once more when its task is closed. */
export function createCloudDiagnosticObserver(needs: CloudObserverNeeds) {
  const { readSettings, allowLoopback, record, now = Date.now, fetchDiagnostic = fetchCloudDiagnostic } = needs
  const fetches = new Map<string, { readonly due: number; readonly isClosing: boolean }>()

  /** How long to wait with the fetch; nothing when there is none to make. */
  function claim(turnId: string, isClosing: boolean): number | undefined {
    const known = fetches.get(turnId)
    // A known turn gets another look only for a closing, and only if no closing has claimed it
    // yet.
    if (known && (!isClosing || known.isClosing)) return undefined
    // With a first look due at 10,000 and a closing at 12,000, the wait is 5,000 - 2,000 = 3,000
    // ms. From 15,000 on it is 0.
    const delay = known ? Math.max(0, APART_MS - (now() - known.due)) : 0
    fetches.set(turnId, { due: now() + delay, isClosing })
    // A map keeps insertion order, and setting a known key again does not move it, so the turn
    // claimed first is forgotten.
    if (fetches.size > MAX_FETCHES) fetches.delete(fetches.keys().next().value!)
    return delay
  }

  return Object.freeze({
    observe(observation: AssistantStoreObservation): void {
      const appended = asAppended(observation)
      if (!appended) return
      const { event, isClosing, session } = appended
      const { authorization, ack, turns } = session
      const accountDigest = authorization?.accountDigest
      const appId = authorization?.create?.appId
      const taskId = ack?.taskId
      if (!accountDigest || !appId || !taskId) return
      // For a closing, the last of the session's turn keys in string order is taken; otherwise the
      // entry names its turn.
      const localTurnId = isClosing ? Object.keys(turns).sort().at(-1) : asText(event.localTurnId)
      const turnId = turns[localTurnId ?? '']?.ack?.turnId
      if (!localTurnId || !turnId) return
      // Claimed only after all ids are found, so an incomplete entry does not use up the turn's
      // look.
      const delay = claim(turnId, isClosing)
      if (delay === undefined) return
      const { ownerRootPath: rootPath, canvasId: workflowId } = observation.binding
      const runId = asText(asRecord(asRecord(observation.input).scope).runId)

      async function look({ localTurnId: local, turnId: remote }: EndedTurn): Promise<void> {
        const query = { readSettings, accountDigest: accountDigest!, appId: appId!, turnId: remote, allowLoopback }
        // A rejected fetch and an absent record both give an event with status unknown.
        const cloud = await fetchDiagnostic(query).catch(() => null)
        const facts = cloud
          ? ({ status: 'completed', cloud, cloudAvailable: true } as const)
          : ({ status: 'unknown', cloudAvailable: false } as const)
        record(
          { rootPath, workflowId },
          { runId, turnId: local, taskId, stage: 'cloud-diagnostics', source: 'cloud', ...facts },
        )
      }
      // Nobody awaits the look, so an error while recording would otherwise become an unhandled
      // rejection.
      const start = () => void look({ localTurnId, turnId }).catch(() => {})
      if (delay === 0) start()
      else setTimeout(start, delay).unref()
    },
  })
}
