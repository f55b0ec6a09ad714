/*
 * Takes batches of canvas events from pages and adds the mount, unmount and save events that the
 * main process sees itself. A page first begins an activity and gets a token, then sends batches
 * with it. The activity ties the page to the canvas it showed at that moment, and a batch is
 * recorded only while that tie still holds. The map of activities, keyed by page id, is shared by
 * both handlers and by the listeners for revocations, saves and destroyed pages.
 */
import { randomBytes } from 'node:crypto'
import { setTimeout as sleep } from 'node:timers/promises'
import { DIAGNOSTICS_CHANNELS } from '#shared/bridge/diagnostics.ts'
import { isPlainObject } from '#shared/kit/records.ts'
import { asRecord, isOneOf, pickMembers, type UnknownRecord } from '#shared/kit/values.ts'
import { samePath } from '#main/platform/files/paths.ts'
import type { PageEvent, Registrar } from '#main/platform/requests/trusted-ipc.ts'
import type { CanvasStorageRuntime } from '#main/storage/grants/runtime.ts'
import type { CanvasAuthority } from '../captures/canvas-authority.ts'
import type { AssistantDiagnostics } from './assistant-diagnostics.ts'
import { CANVAS_REFUSALS } from './types.ts'

// What pages tell of the canvas that they show. It is evidence, and gives the page no right to anything.

const MAX_EVENTS = 32

/**
 * A key outside this list refuses the event, and with it the whole batch. There is no runId here,
 * so a page cannot place an event in a run.
 */
const ACTIVITY_KEYS = [
  'stage',
  'source',
  'status',
  'code',
  'contentChanged',
  'geometryChanged',
  'selectionChanged',
  'sceneRevisionBefore',
  'sceneRevisionAfter',
  'nodeIds',
  'rendererAt',
  'monotonicMs',
  'eventCount',
  'elapsedMs',
  'droppedEventCount',
  'rendererPhase',
  'errorKind',
  'scriptPositions',
] as const

const ACTIVITY_CODES = [
  'NONE',
  'UNKNOWN',
  'CANVAS_BUSY',
  'CANVAS_REVISION_CHANGED',
  'RENDERER_ERROR',
  'UNHANDLED_REJECTION',
  ...CANVAS_REFUSALS,
] as const

/**
 * What must be unchanged between the beginning and a batch. One differing field, such as a new
 * grantId, refuses the batch.
 */
const BINDING_KEYS = ['grantId', 'authorityEpoch', 'rootIdentity', 'rootPath', 'workflowFileName'] as const
type Binding = Readonly<Pick<CanvasAuthority, (typeof BINDING_KEYS)[number]>>

interface Activity {
  readonly token: string
  readonly authority: CanvasAuthority
  readonly binding: Binding
  /**
   * Kept so that each batch can resolve the same canvas request again.
   */
  readonly request: UnknownRecord
}

type Page = PageEvent['sender']

export interface ActivityNeeds {
  readonly diagnostics: Pick<AssistantDiagnostics, 'recordCanvas'>
  readonly resolveAuthority: (page: Page, request: UnknownRecord) => CanvasAuthority
  /**
   * Without it, resolveAuthority supplies the binding as well.
   */
  readonly resolveActivityContext?: (page: Page, request: UnknownRecord) => Binding
  readonly canvasStorageRuntime: Partial<
    Pick<CanvasStorageRuntime, 'registerContextRevocationListener' | 'registerSaveObservationListener'>
  >
}

/**
 * Pages may report two stages, changes and their own errors. Mounts, unmounts and saves are
 * refused from them, since those are recorded here with main as the source.
 */
function isAdmitted(event: unknown): boolean {
  if (!isPlainObject(event) || !Object.keys(event).every((key) => isOneOf(key, ACTIVITY_KEYS))) return false
  const { stage, source, code } = event
  if (code !== undefined && !isOneOf(code, ACTIVITY_CODES)) return false
  if (stage === 'canvas-change') return isOneOf(source, ['user', 'assistant', 'system'])
  return stage === 'client-error' && source === 'renderer'
}

export function registerAssistantDiagnosticActivity(registrar: Registrar, needs: ActivityNeeds) {
  const { diagnostics, resolveAuthority, canvasStorageRuntime } = needs
  const { resolveActivityContext = resolveAuthority } = needs
  const activities = new Map<number, Activity>()
  // Apart from the activities, since a page may begin many times but should get one destroyed
  // listener.
  const watched = new Set<number>()

  const record = ({ authority, binding }: Activity, events: readonly unknown[]): boolean =>
    diagnostics.recordCanvas({ ...authority, expectedRootIdentity: binding.rootIdentity }, events)

  function detach(pageId: number): void {
    const activity = activities.get(pageId)
    // Removed before the unmount is recorded, so a second call finds nothing and each activity
    // gets one unmount at most.
    activities.delete(pageId)
    if (activity) record(activity, [{ stage: 'canvas-unmount', source: 'main', status: 'completed' }])
  }

  function watch(page: Page): void {
    if (watched.has(page.id)) return
    watched.add(page.id)
    page.on('destroyed', () => {
      watched.delete(page.id)
      detach(page.id)
    })
  }

  function begin({ sender }: PageEvent, given: unknown) {
    const request = pickMembers(asRecord(given), ['rootGrantId'])
    const authority = resolveAuthority(sender, request)
    const binding = pickMembers(resolveActivityContext(sender, request), BINDING_KEYS)
    // Follows both resolvers on purpose: if one throws, the page's earlier activity stays as it
    // was.
    detach(sender.id)
    const activity = { token: randomBytes(24).toString('hex'), authority, binding, request }
    activities.set(sender.id, activity)
    record(activity, [{ stage: 'canvas-mount', source: 'main', status: 'completed' }])
    watch(sender)
    return { ok: true, activityToken: activity.token }
  }

  async function recordBatch({ sender }: PageEvent, given: unknown): Promise<boolean> {
    const { activityToken, events } = asRecord(given)
    const activity = activities.get(sender.id)
    if (!activity || activityToken !== activity.token || !Array.isArray(events)) return false
    if (events.length > MAX_EVENTS || !events.every(isAdmitted)) return false
    // What the user has done meanwhile goes first.
    await sleep(1)
    // Compares the object itself, so a new beginning during the pause refuses the batch even when
    // it is for the same canvas.
    if (activities.get(sender.id) !== activity) return false
    const current = resolveActivityContext(sender, activity.request)
    // The binding is checked right before recording, with no await between, so the canvas cannot
    // change in the gap.
    return BINDING_KEYS.every((key) => current[key] === activity.binding[key]) && record(activity, events)
  }

  registrar.handle(DIAGNOSTICS_CHANNELS.beginDiagnosticActivity, async (event, request) => {
    try {
      // A thrown refusal becomes a plain ok: false, and the page is not told the reason.
      return begin(event, request)
    } catch {
      return { ok: false }
    }
  })
  registrar.handle(DIAGNOSTICS_CHANNELS.recordDiagnosticActivity, (event, request) =>
    recordBatch(event, request).then(
      (ok) => ({ ok }),
      () => ({ ok: false }),
    ),
  )

  canvasStorageRuntime.registerContextRevocationListener?.(({ ownerId }) => detach(ownerId))
  canvasStorageRuntime.registerSaveObservationListener?.((saved) => {
    const activity = activities.get(saved.ownerId)
    if (!activity || !samePath(saved.rootPath, activity.authority.rootPath)) return
    const { authorityEpoch, workflowFileName } = activity.binding
    // An observation without an epoch takes the activity's own and passes. With an activity at
    // epoch 1, undefined passes and 2 is ignored. The file name below works alike.
    if ((saved.authorityEpoch ?? authorityEpoch) !== authorityEpoch) return
    if ((saved.workflowFileName ?? workflowFileName) !== workflowFileName) return
    const outcome =
      'verified' in saved
        ? { status: 'completed', saved: true }
        : { status: saved.status, ...('code' in saved && { code: saved.code }) }
    record(activity, [{ stage: 'canvas-save', source: 'main', ...outcome }])
  })
  return Object.freeze({ detach })
}
