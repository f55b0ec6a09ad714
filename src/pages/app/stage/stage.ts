import type { DesktopBridge } from '#shared/bridge/index.ts'
import { describeRefusedNodes } from '#shared/canvas/draft/canvas-draft.ts'
import { createStore, type ReadableStore } from '#shared/kit/store.ts'
import { within } from '#shared/kit/waiting.ts'
import type { Toasts } from '#pages/ui/toasts.tsx'
import { userSentence } from '#pages/ui/user-sentence.ts'
import { succeeded } from '../state/succeeded.ts'
import type { HandedCanvas, ShownCanvas } from './shown-canvas.ts'
import { type GrantBridge, receiptOf, takeStorage } from './storage-grant.ts'

export interface StageState {
  readonly shown: ShownCanvas | null
  /** The name of what is being opened. */
  readonly entering: string | null
  /** When the user last asked for a canvas, in the page's time. */
  readonly askedAt: number
}

/** Throws the sentence of its failure, or answers null when the user backed out. */
type FetchCanvas = () => Promise<HandedCanvas | null>

/** The one canvas that the page shows, and every change from one to another. */
export interface Stage extends ReadableStore<StageState> {
  readonly enter: (name: string, fetchCanvas: FetchCanvas) => Promise<boolean>
  /** Saves and goes back to the welcome view, once work on the canvas can go on behind it; false when it has to stay. */
  readonly leave: () => Promise<boolean>
  /** Leaves without saving: the canvas was deleted, or the user gave its changes up. */
  readonly abandon: () => void
}

export interface StageNeeds {
  readonly bridge: GrantBridge & Pick<DesktopBridge, 'completeManagedCanvasSwitch' | 'leaveCanvas'>
  readonly toasts: Pick<Toasts, 'show' | 'during'>
  readonly createCanvas: (handed: HandedCanvas) => ShownCanvas | Promise<ShownCanvas>
  readonly onEntered: (canvas: ShownCanvas) => void
  /** Called while the saved canvas is still shown. */
  readonly beforeLeaving?: () => Promise<void>
}

function failToLeave(): never {
  throw new Error('助手还没有完成这张画布上的一步，已留在原画布。请稍后重试，或先停止任务。')
}

/** A canvas whose pictures load slowly, or whose renderer fails, is shown all the same. */
const LONGEST_WAIT_FOR_SURFACE_MS = 2500
const MOST_FETCHES = 5

export function createStage({ bridge, toasts, createCanvas, onEntered, beforeLeaving }: StageNeeds): Stage {
  const { getSnapshot, subscribe, set } = createStore<StageState>({ shown: null, entering: null, askedAt: 0 })
  const patch = (change: Partial<StageState>) => set({ ...getSnapshot(), ...change })
  let leaving: Promise<unknown> = Promise.resolve()

  async function saveShown(): Promise<void> {
    const { shown } = getSnapshot()
    if (!shown) return
    do {
      if (!(await shown.saveAll())) throw new Error('当前画布还没有保存，已留在原画布。请重试保存。')
    } while (shown.autosave.getSnapshot().status !== 'saved')
  }

  /** Answers false when the user backed out. */
  async function fetchAndSwitch(fetchCanvas: FetchCanvas, fetches = 1): Promise<boolean> {
    const { shown } = getSnapshot()
    let isChanged = false
    const stopWatching = shown?.autosave.subscribe(
      () => (isChanged ||= shown.autosave.getSnapshot().status !== 'saved'),
    )
    try {
      const handed = await fetchCanvas()
      if (!handed) return false
      const next = await createCanvas(handed)
      // A result may have reached the earlier canvas while this one was fetched.
      await saveShown()
      // When both are one canvas, whose folder was renamed, what was fetched is then older than its file.
      const isOutdated = isChanged && !handed.awaited && handed.identity.canvasId === shown?.identity.canvasId
      if (isOutdated && fetches < MOST_FETCHES) return await fetchAndSwitch(fetchCanvas, fetches + 1)
      await switchTo(handed, next)
      return true
    } finally {
      stopWatching?.()
    }
  }

  async function switchTo(handed: HandedCanvas, next: ShownCanvas): Promise<void> {
    const previous = getSnapshot().shown
    const receipt = receiptOf(handed)
    await (previous ?? next).autosave.exclusively(async () => {
      await takeStorage(bridge, handed, next.refusedNodeCount > 0)
      previous?.autosave.retire()
    })
    // Until its transaction is acknowledged, a new canvas takes no save.
    await next.autosave.exclusively(async () => {
      patch({ shown: next })
      onEntered(next)
      if (!previous || receipt) await within(LONGEST_WAIT_FOR_SURFACE_MS, next.surfaceReady)
      if (receipt) succeeded(await bridge.completeManagedCanvasSwitch(receipt))
    })
    if (next.refusedNodeCount > 0) toasts.show({ tone: 'failure', text: describeRefusedNodes(next.refusedNodeCount) })
  }

  async function reported(fallback: string, work: () => Promise<boolean>): Promise<boolean> {
    try {
      return await work()
    } catch (error) {
      toasts.show({ tone: 'failure', text: userSentence(error, fallback) })
      return false
    }
  }

  function abandon(): void {
    getSnapshot().shown?.autosave.retire()
    patch({ shown: null })
  }

  async function leave(): Promise<boolean> {
    if (getSnapshot().entering !== null) return false
    await saveShown()
    await beforeLeaving?.()
    // The canvas stays until the page has answered the last command about it: nobody else could.
    await toasts.during('助手正在完成这张画布上的一步，随后回到首页…', bridge.leaveCanvas()).catch(failToLeave)
    abandon()
    return true
  }

  return Object.freeze<Stage>({
    getSnapshot,
    subscribe,
    async enter(name, fetchCanvas) {
      if (getSnapshot().entering !== null) return false
      patch({ entering: name, askedAt: performance.now() })
      const entered = await reported('画布没有打开，请重试。', async () => {
        await leaving
        await saveShown()
        if (getSnapshot().shown) await beforeLeaving?.()
        return fetchAndSwitch(fetchCanvas)
      })
      patch({ entering: null })
      return entered
    },
    leave() {
      const left = reported('画布未保存，请重试。', leave)
      leaving = left
      return left
    },
    abandon,
  })
}
