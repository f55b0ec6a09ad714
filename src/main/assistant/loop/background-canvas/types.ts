import type { CanvasScope, RunScope } from '#shared/kit/runtime-scopes.ts'
import type { WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import type { HostPage, MessageEvent } from '#desktop/host.ts'
import type { CanvasEnvironment } from '../canvas-tools/broker.ts'
import type { BackgroundBootstrap, PreparedStorageActivation } from '#shared/bridge/background-canvas.ts'

/** With what a window opens the very canvas that a run works on. */
export interface CanvasSurfacePreparation {
  readonly activation: PreparedStorageActivation
  readonly payload: WorkflowPayload
  /** As the page itself would name the canvas. */
  readonly scope: CanvasScope
  readonly rootPath: string
}

/** A live run's right to prepare windows for its canvas. It stays in the main process. */
export interface CanvasExecutionSurface {
  readonly canvasKey: string
  readonly environment: () => CanvasEnvironment
  readonly prepare: (destination: MessageEvent) => Promise<CanvasSurfacePreparation>
  readonly release: () => void
}

/** What the manager gives each window. */
export interface SurfaceOwnerPorts {
  readonly bootstrap: BackgroundBootstrap
  readonly attach: (event: MessageEvent) => Promise<void>
  readonly beginRetirement: () => void
  readonly drain: () => Promise<void>
  readonly release: () => void
}

export interface SurfaceHandle {
  readonly surfaceId: string
  readonly sender: HostPage
  readonly isCurrent: () => boolean
  readonly close: () => Promise<void>
}

export interface OpenSurface {
  readonly canvasKey: string
  /** Called once the page has loaded: loading withdraws every storage ticket that it held. */
  readonly prepare: (window: { readonly surfaceId: string; readonly sender: HostPage }) => Promise<SurfaceOwnerPorts>
}

export interface BackgroundCanvasSurfaces {
  readonly open: (order: OpenSurface) => Promise<SurfaceHandle>
  readonly dispose: () => Promise<void>
}

export interface BackgroundCanvasManager {
  /** The broker's acquirer: opens at most one window for a canvas that no page shows. */
  readonly ensure: (scope: RunScope) => Promise<null | { readonly kind: 'visible' } | SurfaceHandle>
  readonly close: (canvas: CanvasScope) => Promise<void>
  /** Does work during which no hidden window holds the canvas or is opened for it. */
  readonly withoutWindow: <Result>(
    canvas: CanvasScope,
    work: () => Result | Promise<Result>,
    whenBusy: () => Result,
  ) => Promise<Result>
  readonly hasAny: () => boolean
  readonly has: (canvas: CanvasScope) => boolean
  readonly releaseIdle: () => Promise<void>
  readonly dispose: () => Promise<void>
}

/** What a canvas load holds while it changes canvas. */
export interface LoadHandoff {
  readonly prepared: (activationId: string) => void
  readonly cancel: () => Promise<void>
}
