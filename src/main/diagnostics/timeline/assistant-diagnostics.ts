/*
 * Joins the store of timelines with those who write in it. Calls to the assistant's stores are
 * projected into events and recorded, then passed on to the cloud observer, which records its own
 * findings in the same store. Pages' canvas events come in through recordCanvas and are checked
 * first, and failed sends are recorded through the watch. Archives read a timeline together with
 * its summary.
 */
import { cloudHasDeveloperPermission } from '#shared/models/cloud/cloud-settings.ts'
import { orNull } from '#shared/kit/records.ts'
import { asRecord } from '#shared/kit/values.ts'
import type { SettingsStore } from '#main/account/settings/store-interface.ts'
import type { AssistantWatch } from '#main/assistant/watch.ts'
import type { CanvasStorageRuntime } from '#main/storage/grants/runtime.ts'
import type { CanvasAuthority } from '../captures/canvas-authority.ts'
import type { AssistantMaterial } from '../canvas-exports/safe-archive.ts'
import { createCloudDiagnosticObserver } from './cloud-diagnostics.ts'
import { detailIdentity } from './details.ts'
import {
  type AssistantStoreObservation,
  createModelFailureObserver,
  observeOwnedOperation,
  type StoreObserver,
} from './observers.ts'
import { createStoreProjection } from './projection.ts'
import { fail, validateEvent } from './schema.ts'
import { createAssistantDiagnosticsStore, type TimelineStoreNeeds } from './store.ts'
import { describeAssistantTimeline } from './summary.ts'
import { MAX_NODE_REFS, type TimelineInput, type TimelineLocation } from './types.ts'

export interface AssistantDiagnosticsNeeds extends Pick<TimelineStoreNeeds, 'openLedger' | 'turns'> {
  readonly settings: Pick<SettingsStore, 'readStoredSettingsFromDisk' | 'readSettingsFromDisk'>
  readonly allowLoopback: boolean
  readonly storage: Pick<CanvasStorageRuntime, 'currentContextForSender'>
}

export type AssistantDiagnostics = ReturnType<typeof createAssistantDiagnosticsMain>

/**
 * The expected root identity goes along to the store, as the folder at a path may have become
 * another one since the page began.
 */
type PageAuthority = Pick<CanvasAuthority, 'rootPath' | 'workflowId'> & { readonly expectedRootIdentity: string }

const MAX_ID_LENGTH = 1_024
const SETTINGS_HOLD_MS = 1_000

/** Refuses what could not be written later. */
function checkedInput(value: unknown): TimelineInput {
  // The node ids are taken out and checked by themselves below; the rest is held to the event
  // schema.
  const { nodeIds = [], ...facts } = asRecord(value)
  // The zeros stand in for the time and sequence number, which an event does not have yet at this
  // point.
  validateEvent({ ...facts, at: 0, sequence: 0 })
  // An id of 1,024 characters passes; an empty one or one of 1,025 does not.
  const isNamed = (id: unknown) => typeof id === 'string' && id !== '' && id.length <= MAX_ID_LENGTH
  if (!Array.isArray(nodeIds) || nodeIds.length > MAX_NODE_REFS || !nodeIds.every(isNamed)) fail()
  // The value as given, node ids included, not the stripped copy that was validated.
  return value as TimelineInput
}

/** The timelines of all canvases, and those who write in them. */
export function createAssistantDiagnosticsMain(needs: AssistantDiagnosticsNeeds) {
  const { settings, storage } = needs
  const store = createAssistantDiagnosticsStore({
    ...needs,
    // Read through a function, so a changed setting can take effect without making a new store.
    readRetainCount: () => settings.readStoredSettingsFromDisk().developerDiagnosticsRetainCount,
  })
  const project = createStoreProjection()
  const cloud = createCloudDiagnosticObserver({
    ...needs,
    readSettings: settings.readSettingsFromDisk,
    record: (location, input) => store.record(location, [input]),
  })

  const locationOf = ({ ownerRootPath, canvasId }: AssistantStoreObservation['binding']): TimelineLocation => ({
    rootPath: ownerRootPath,
    workflowId: canvasId,
  })

  // The start at minus infinity makes the first call read the settings.
  let details = { areKept: false, readAt: -Infinity }
  /** A task makes many calls in a second, and the settings file is read afresh each time. */
  function keepsDetails(): boolean {
    // A monotonic clock, so a change of the system time neither stretches nor cuts the hold. A
    // switched setting may go unnoticed for about a second.
    const now = performance.now()
    if (now - details.readAt > SETTINGS_HOLD_MS) {
      const { developerDiagnosticsEnabled, cloud: account } = settings.readStoredSettingsFromDisk()
      // Both the setting and the account's developer permission are needed.
      details = { areKept: developerDiagnosticsEnabled && cloudHasDeveloperPermission(account), readAt: now }
    }
    return details.areKept
  }

  const observe: StoreObserver = (observation) => {
    const events = project(observation)
    // A call that projects to no events writes nothing. The first event also supplies the run id
    // for the detail.
    const [first] = events
    if (first) {
      const stages = events.map(({ stage }) => stage)
      // If no identity can be made, only the detail is lost; the events are still recorded.
      const identity = keepsDetails() ? orNull(() => detailIdentity(observation)) : null
      const detail = identity && { runId: first.runId!, at: Date.now(), ...identity, stages }
      store.record(locationOf(observation.binding), events, detail ? { detail } : {})
    }
    // Outside the condition, since the end of a turn matters to the cloud observer even when the
    // call gave no events.
    cloud.observe(observation)
  }

  const watch: AssistantWatch = {
    observeStore: ({ store: storeName, ...call }, operation) =>
      observeOwnedOperation({ observer: observe, storeName, ...call, operation }),
    followModelFailures: (routeContext) => createModelFailureObserver({ routeContext, observer: observe }),
    captureSendDiagnostic({ sender }) {
      // Taken when the capture is made, not when the send fails, so the failure lands on the
      // canvas from which it was sent. Without a context there is no reporter.
      const context = storage.currentContextForSender(sender)
      if (!context) return undefined
      const location = { rootPath: context.rootPath, workflowId: context.canvasId }
      return ({ phase: sendPhase, code, referenceCount, elapsedMs }) =>
        void store.record(location, [
          {
            stage: 'assistant-send-failed',
            status: 'failed',
            source: 'main',
            sendPhase,
            code,
            referenceCount,
            elapsedMs,
          },
        ])
    },
  }

  return Object.freeze({
    watch,
    /** All events, or none when one of them is unsound or the canvas has another folder by now. */
    recordCanvas(authority: PageAuthority, events: readonly unknown[]): boolean {
      // One unsound event turns the whole list into null, so nothing of it reaches the store.
      const inputs = orNull(() => events.map(checkedInput))
      return inputs !== null && store.record(authority, inputs, { expectedRoot: authority.expectedRootIdentity })
    },
    /** For an archive, whose maker holds the canvas's folder. */
    readMaterial(location: TimelineLocation): AssistantMaterial {
      const timeline = store.read(location)
      const { availability, evidenceTruncated } = timeline
      return { availability, evidenceTruncated, timeline, summary: describeAssistantTimeline(timeline) }
    },
    end: store.end,
    flush: store.flush,
  })
}
