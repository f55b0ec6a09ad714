import { createStore, type ReadableStore } from '#shared/kit/store.ts'
import { createQueue } from '#shared/kit/waiting.ts'
import { userSentence } from '#pages/ui/user-sentence.ts'

export type SaveState =
  | { readonly status: 'saved' | 'unsaved' | 'saving' }
  | { readonly status: 'failed'; readonly error: string }

export interface Autosave extends ReadableStore<SaveState> {
  readonly markChanged: () => void
  /** An open editor holds something that the canvas does not have yet. */
  readonly markTyped: () => void
  /** True once everything changed before this call is on disk, but for a text that is being composed. */
  readonly save: () => Promise<boolean>
  /** Runs `work` while no save is under way, for steps that change the file or the page's grant. */
  readonly exclusively: <Outcome>(work: () => Promise<Outcome>) => Promise<Outcome>
  /** Nothing is written from now on: the page's grant belongs to another canvas, or the file is gone. */
  readonly retire: () => void
  readonly isRetired: () => boolean
}

export const QUIET_MS = 1000
export const LONGEST_UNSAVED_MS = 10_000
/** What the deadline gives a gesture that is under way to come to its end. */
export const GESTURE_GRACE_MS = 2000
const GESTURE_CHECK_MS = 100
const NOT_SAVED = '画布未保存，请重试。'

/**
 * `write` saves the canvas as it is at that moment, and throws when the file does not hold it afterwards. `takeTyped`
 * brings the texts of the open editors into it first, and answers false when one could not give up its own.
 */
export function createAutosave(
  write: () => Promise<void>,
  takeTyped = () => true,
  isGestureActive = () => false,
): Autosave {
  const { getSnapshot, subscribe, set } = createStore<SaveState>({ status: 'saved' })
  let changes = 0
  let savedChanges = 0
  let editorsAhead = false
  let retired = false
  const exclusively: Autosave['exclusively'] = createQueue()
  let quietTimer: ReturnType<typeof setTimeout> | undefined
  let deadlineTimer: ReturnType<typeof setTimeout> | undefined

  function clearTimers(): void {
    clearTimeout(quietTimer)
    clearTimeout(deadlineTimer)
    deadlineTimer = undefined
  }

  function saveAtDeadline(graceMs = GESTURE_GRACE_MS): void {
    if (graceMs > 0 && isGestureActive())
      deadlineTimer = setTimeout(() => saveAtDeadline(graceMs - GESTURE_CHECK_MS), GESTURE_CHECK_MS)
    else void save()
  }

  function setDeadline(): void {
    if (!retired) deadlineTimer ??= setTimeout(saveAtDeadline, LONGEST_UNSAVED_MS)
  }

  function saveSoon(): void {
    if (retired) return
    if (getSnapshot().status === 'saved') set({ status: 'unsaved' })
    clearTimeout(quietTimer)
    quietTimer = setTimeout(() => void save(), QUIET_MS)
    setDeadline()
  }

  const settle = () => set({ status: savedChanges === changes && !editorsAhead ? 'saved' : 'unsaved' })

  async function writeChanges(): Promise<boolean> {
    if (retired) return false
    if (editorsAhead) editorsAhead = !takeTyped()
    clearTimers()
    if (savedChanges === changes) {
      settle()
      return true
    }
    const written = changes
    if (getSnapshot().status !== 'failed') set({ status: 'saving' })
    try {
      await write()
    } catch (error) {
      set({ status: 'failed', error: userSentence(error, NOT_SAVED) })
      setDeadline()
      return false
    }
    savedChanges = written
    settle()
    return true
  }

  const save = () => exclusively(writeChanges)

  return Object.freeze<Autosave>({
    getSnapshot,
    subscribe,
    markChanged() {
      changes += 1
      saveSoon()
    },
    markTyped() {
      editorsAhead = true
      saveSoon()
    },
    save,
    exclusively,
    isRetired: () => retired,
    retire() {
      retired = true
      clearTimers()
    },
  })
}
