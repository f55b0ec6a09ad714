import type { DesktopBridge } from '#shared/bridge/index.ts'
import type { CanvasSceneSession } from '#shared/canvas/scene/session/scene-session.ts'
import type { Release } from '#shared/kit/disposal.ts'
import type { MeasuringContext } from '#shared/measuring/context.ts'
import type { MeasuringHooks } from '#shared/measuring/hooks.ts'
import type { App } from '#pages/app/app.ts'
import type { Workspace } from '#pages/canvas/features/use-workspace.ts'

/** Commits of the component tree since the page was opened. The parts count those that rendered anything of theirs. */
export interface CommitCounts {
  readonly total: number
  readonly shell: number
  readonly workspace: number
  readonly chat: number
}

/** The real application with one canvas on its stage, which whoever measures may use as a person does. */
export interface MeasuredCanvas {
  readonly context: MeasuringContext
  /** The main process. It answers the measuring requests and those of the shell. */
  readonly main: Pick<DesktopBridge, 'runCanvasPerformanceInputSegment' | 'readCanvasPerformanceMemory'>
  /** Everything else that the application asks is answered in memory. */
  readonly app: App
  readonly session: CanvasSceneSession
  readonly workspace: Workspace
  /** Takes the pointer and key events of the canvas. */
  readonly root: HTMLElement
  /** From the page's start to the first whole frame of the canvas. */
  readonly timeToInteractiveMs: number
  /** The canvas tells its work to all who listen. */
  readonly listen: (hooks: MeasuringHooks) => Release
  readonly getCommits: () => CommitCounts
  /** Those whose display is built and not yet given up. */
  readonly mountedNodeIds: ReadonlySet<string>
  /** An answer of the assistant beside the canvas begins, or grows by this text, as it does while the model writes. */
  readonly streamAnswer: (text: string) => void
  /** The conversation is again as it was opened. */
  readonly endAnswer: () => void
  /** How often the conversation was told to have changed, and how often the page has asked for it. */
  readonly getProjections: () => { readonly published: number; readonly read: number }
}
