import type { DesktopBridge } from '#shared/bridge/index.ts'
import type { UpdateOffer } from '#shared/bridge/updates.ts'
import { createStore, type ReadableStore } from '#shared/kit/store.ts'
import { isOneOf, trimmedText } from '#shared/kit/values.ts'
import { TERMINAL_UPDATE_PHASES, type UpdateSnapshot } from '#shared/updates/attempt.ts'
import type { Toast, Toasts } from '#pages/ui/toasts.tsx'
import { userSentence } from '#pages/ui/user-sentence.ts'

export interface OfferedVersion {
  readonly version: string
  readonly notes: string
  readonly sizeBytes?: number
}

export interface UpdateProblem {
  readonly error: string
  readonly nextAction?: string
  readonly retryable: boolean
}

export interface UpdatesState {
  readonly attempt: UpdateSnapshot
  readonly offer: OfferedVersion | null
  /** Why the last installation was not begun, or did not go on, where the attempt itself does not say it. */
  readonly problem: UpdateProblem | null
  readonly check: 'none' | 'running' | 'up-to-date' | 'failed'
  readonly checkError: string
  /** This page's request to install has not been answered. */
  readonly isRunning: boolean
  readonly isCancelling: boolean
  /** What the user does now would be lost: everything is saved, and the application is about to end. */
  readonly isHeld: boolean
  /** The user has put the notice about this version aside. */
  readonly quietVersion: string
}

export interface Updates extends ReadableStore<UpdatesState> {
  /** Reads the current attempt, and hears of it from then on. */
  readonly start: () => Promise<void>
  /** A failed look is told only to a user who has asked for it. */
  readonly look: (asked?: 'by-user') => Promise<void>
  readonly install: (version: string) => Promise<void>
  readonly cancel: () => Promise<void>
  /** Puts the notice aside; in the settings the version stays on offer. */
  readonly dismiss: () => void
}

export interface UpdatesNeeds {
  readonly bridge: Pick<
    DesktopBridge,
    'getUpdateOffer' | 'getUpdateState' | 'installUpdate' | 'cancelUpdate' | 'onUpdateProgress'
  >
  readonly toasts: Pick<Toasts, 'show' | 'dismiss'>
  readonly isEditingPicture: () => boolean
}

export const UPDATE_FAILED = '更新没有完成，当前版本保持不变。'
export const PICTURE_UNSAVED: Toast = Object.freeze({
  tone: 'warning',
  text: '正在编辑的图片还没有保存，更新已停止。请先保存或放弃图片的修改，再重新更新。',
})
const CHECK_FAILED = '暂时无法检查更新，请稍后重试。'

const IDLE: UpdateSnapshot = Object.freeze({ schemaVersion: 1, phase: 'idle', cancellable: false, retryable: false })
const NOTHING: UpdatesState = Object.freeze({
  attempt: IDLE,
  offer: null,
  problem: null,
  check: 'none',
  checkError: '',
  isRunning: false,
  isCancelling: false,
  isHeld: false,
  quietVersion: '',
})

const PHASES_BEFORE_SAVING = ['discovered', 'downloading', 'verifying', 'helper_preparing', 'helper_ready'] as const
const LAST_PHASES_HERE = ['saving', 'exiting'] as const

function readOffer({ latestVersion, releaseNotes, sizeBytes }: UpdateOffer): OfferedVersion | null {
  const version = trimmedText(latestVersion)
  const notes = Array.isArray(releaseNotes) ? releaseNotes.map(trimmedText).join('\n') : trimmedText(releaseNotes)
  return version ? { version, notes, sizeBytes } : null
}

/** What the page knows of a new version: the offer, and the attempt to install it. */
export function createUpdates({ bridge, toasts, isEditingPicture }: UpdatesNeeds): Updates {
  const { getSnapshot, subscribe, set } = createStore(NOTHING)
  const patch = (change: Partial<UpdatesState>) => set({ ...getSnapshot(), ...change })
  /** After a restart the same phases are told of an attempt that no longer ends this process. */
  let attemptRunningHere: string | undefined

  function adopt(attempt: UpdateSnapshot): void {
    if (isOneOf(attempt.phase, PHASES_BEFORE_SAVING)) attemptRunningHere = attempt.attemptId
    const isHeld =
      isOneOf(attempt.phase, LAST_PHASES_HERE) &&
      attemptRunningHere !== undefined &&
      attemptRunningHere === attempt.attemptId
    patch({ attempt, isHeld, problem: null })
  }

  async function start(): Promise<void> {
    const answer = await bridge.getUpdateState().catch(() => null)
    if (answer?.ok) adopt(answer)
  }

  async function look(asked?: 'by-user'): Promise<void> {
    const before = getSnapshot()
    if (before.check === 'running') return
    patch({ check: 'running', checkError: '' })
    const answer = await bridge.getUpdateOffer().catch(() => null)
    const offer = answer?.ok && answer.updateAvailable ? readOffer(answer) : null
    if (!answer?.ok) {
      const checkError = userSentence(answer, CHECK_FAILED)
      return patch(asked ? { check: 'failed', checkError } : { check: 'none' })
    }
    patch({ offer, check: offer ? 'none' : 'up-to-date' })
    // Whoever asks again has read how the last attempt ended.
    if (asked) forgetEnded()
  }

  function forgetEnded(): void {
    const { attempt } = getSnapshot()
    patch({ problem: null, ...(isOneOf(attempt.phase, TERMINAL_UPDATE_PHASES) && { attempt: IDLE }) })
  }

  async function install(version: string): Promise<void> {
    const { isRunning, attempt: before } = getSnapshot()
    if (isRunning) return
    patch({ isRunning: true, quietVersion: '' })
    toasts.dismiss(PICTURE_UNSAVED)
    // A newer version has come out since that download was interrupted.
    if (before.phase === 'paused' && before.toVersion !== version) {
      await bridge.cancelUpdate({ attemptId: before.attemptId }).catch(() => null)
    }
    forgetEnded()
    patch({ check: 'none' })
    const answer = await bridge.installUpdate({ latestVersion: version }).catch(() => null)
    // The process is about to end, and until then the page stays held.
    if (answer?.ok) return
    attemptRunningHere = undefined
    const { attempt } = getSnapshot()
    const problem = {
      error: userSentence(answer, UPDATE_FAILED),
      nextAction: answer && 'nextAction' in answer ? answer.nextAction : undefined,
      retryable: answer?.retryable ?? true,
    }
    // It may have been cancelled before there was an attempt.
    const isToldByAttempt =
      isOneOf(attempt.phase, TERMINAL_UPDATE_PHASES) || answer?.code === 'UPDATE_DOWNLOAD_CANCELLED'
    patch({ isRunning: false, isHeld: false, problem: isToldByAttempt ? null : problem })
    if (!isToldByAttempt && !problem.retryable) {
      // Perhaps another version has come out since: then that one is what there is to decide about.
      await look()
      const { offer } = getSnapshot()
      if (offer && offer.version !== version) patch({ problem: null })
    }
    // The editor covers the place where the rest is told.
    if (answer?.code === 'UPDATE_SAVE_FAILED' && isEditingPicture()) {
      toasts.show(PICTURE_UNSAVED)
    }
  }

  async function cancel(): Promise<void> {
    const { attempt, isCancelling } = getSnapshot()
    if (isCancelling) return
    patch({ isCancelling: true })
    const answer = await bridge.cancelUpdate({ attemptId: attempt.attemptId }).catch(() => null)
    patch({ isCancelling: false })
    if (!answer?.ok) toasts.show({ tone: 'warning', text: userSentence(answer, '更新没有取消，请重试。') })
  }

  function dismiss(): void {
    const { attempt, offer } = getSnapshot()
    patch({ quietVersion: offer?.version ?? attempt.toVersion ?? '' })
    forgetEnded()
  }

  bridge.onUpdateProgress(adopt)
  return Object.freeze<Updates>({ getSnapshot, subscribe, start, look, install, cancel, dismiss })
}
