import { createRoot } from 'react-dom/client'
import type { DesktopBridge } from '#shared/bridge/index.ts'
import { expectedScope } from '#shared/assistant/scopes/canvas-scope.ts'
import { localFilePath } from '#shared/canvas/draft/media-paths.ts'
import type { CanvasDraft } from '#shared/canvas/types.ts'
import { codedError } from '#shared/kit/errors.ts'
import { defer, within } from '#shared/kit/waiting.ts'
import type { MeasuringContext } from '#shared/measuring/context.ts'
import { createHookHub } from '#shared/measuring/hook-hub.ts'
import { isV3Scenario } from '#shared/measuring/ids.ts'
import { MEDIA_FOLDER } from '#shared/measuring/shipped-media.ts'
import { AppContext } from '#pages/app/app-context.ts'
import { createApp } from '#pages/app/app.ts'
import { Root } from '#pages/app/root.tsx'
import { scopeKeyOf } from '#pages/app/stage/shown-canvas.ts'
import type { Workspace } from '#pages/canvas/features/use-workspace.ts'
import { makeCanvas } from '../canvases/made-canvas.ts'
import type { CommitCounts, MeasuredCanvas } from '../measured-canvas.ts'
import { createMadeAssistant } from './made-assistant.ts'
import { madeSettings } from './made-settings.ts'
import { handedCanvas, LISTED, MEASURED } from './measured-file.ts'
import { createMemoryStorage } from './memory-storage.ts'
import { createStandInBridge } from './stand-in-bridge.ts'

const LONGEST_OPENING_MS = 120_000

function draftOf({ request, snapshot }: MeasuringContext): CanvasDraft {
  // Resolved against the page's base address, then turned into the form in which drafts name local
  // files.
  const addressOf = (name: string) => localFilePath(new URL(`${MEDIA_FOLDER}/${name}`, document.baseURI).href)
  // A draft from the snapshot goes first. `makeCanvas` answers null for a scenario that needs the
  // user's canvas, so without a snapshot such a scenario ends in the error below.
  const draft = snapshot?.draft ?? makeCanvas(request.scenarioId, addressOf)
  if (!draft) throw codedError('CANVAS_NOT_READY')
  return draft
}

/** Shows the application with the scenario's canvas, and answers once that is really on the screen. */
export async function openMeasuredCanvas(main: DesktopBridge, context: MeasuringContext): Promise<MeasuredCanvas> {
  const { layoutProfile, scenarioId } = context.request
  const handed = handedCanvas(draftOf(context))
  const scope = expectedScope({
    ...handed.identity,
    workflowScopeKey: scopeKeyOf(handed.identity),
    projectIdentityKey: '',
  })
  const assistant = createMadeAssistant(scope)
  const settings = madeSettings(
    context.request,
    isV3Scenario(scenarioId) || layoutProfile === 'normal-sidebar-assistant-reserved',
  )
  const bridge = createStandInBridge({
    main,
    settings,
    canvases: LISTED,
    assistant: assistant.port,
  })
  // Features of the canvas reach for the page's own bridge.
  Object.defineProperty(globalThis, 'tessaryDesktop', { value: bridge })

  const hub = createHookHub()
  // Holds the nodes displayed at the moment: building adds an id and evicting removes it. The
  // result carries this same set, so it keeps changing after the opening.
  const mountedNodeIds = new Set<string>()
  hub.listen({
    onNodeDisplay(step, nodeId) {
      if (step === 'build') mountedNodeIds.add(nodeId)
      if (step === 'evict') mountedNodeIds.delete(nodeId)
    },
  })
  const firstFrame = defer<number>()
  // Listens before the canvas is entered, so that a surface that is ready early is not missed.
  // `performance.now()` counts from the page's time origin, so the result includes loading the
  // page and not just this call.
  const stopWaiting = hub.listen({ onSurfaceReady: () => firstFrame.resolve(performance.now()) })
  let workspace: Workspace | undefined
  const storage = createMemoryStorage({
    'tessary.shell.sidebar-collapsed.v1': JSON.stringify(layoutProfile === 'canvas-only'),
  })
  const app = createApp(bridge, storage, settings, {
    measuring: hub.hooks,
    registerMeasured: (core) => void (workspace = core as Workspace),
  })
  createRoot(document.getElementById('root')!).render(
    <AppContext value={app}>
      <Root />
    </AppContext>,
  )
  // If the stage refuses the canvas, nothing is waited for and the time stays undefined.
  const isEntered = await app.stage.enter(MEASURED.title, async () => handed)
  const timeToInteractiveMs = isEntered ? await within(LONGEST_OPENING_MS, firstFrame.promise) : undefined
  stopWaiting()
  const root = workspace?.rootRef.current
  // A refused entry, a workspace that was not registered and an absent root element all end in the
  // same error, so a caller gets a complete canvas or none.
  if (timeToInteractiveMs === undefined || !workspace || !root) throw codedError('CANVAS_NOT_READY')
  return Object.freeze({
    context,
    main,
    app,
    session: workspace.session,
    workspace,
    root,
    timeToInteractiveMs,
    listen: hub.listen,
    getCommits: (globalThis as unknown as { readonly measuredCommits: () => CommitCounts }).measuredCommits,
    mountedNodeIds,
    streamAnswer: assistant.streamAnswer,
    endAnswer: assistant.endAnswer,
    getProjections: assistant.getProjections,
  })
}
