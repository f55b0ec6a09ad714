import { createStore, type ReadableStore } from '#shared/kit/store.ts'
import { userSentence } from '#pages/ui/user-sentence.ts'

export type SaveState =
  | { readonly status: 'saved' | 'unsaved' | 'saving' }
  | { readonly status: 'failed'; readonly error: string }

export interface Autosave extends ReadableStore<SaveState> {
  readonly markChanged: () => void
  /** True once everything changed before this call is on disk. */
  readonly save: () => Promise<boolean>
  /** Runs `work` while no save is under way, for steps that change the file or the page's grant. */
  readonly exclusively: <Outcome>(work: () => Promise<Outcome>) => Promise<Outcome>
  /** Nothing is written from now on: the page's grant belongs to another canvas, or the file is gone. */
  readonly retire: () => void
}

export const QUIET_MS = 1000
export const LONGEST_UNSAVED_MS = 10_000
const NOT_SAVED = '画布未保存，请重试。'

/** `write` saves the canvas as it is at that moment, and throws when the file does not hold it afterwards. */
export function createAutosave(write: () => Promise<void>): Autosave {
  const { getSnapshot, subscribe, set } = createStore<SaveState>({ status: 'saved' })
  let changes = 0
  let savedChanges = 0
  let retired = false
  let lastTurn: Promise<unknown> = Promise.resolve()
  let quietTimer: ReturnType<typeof setTimeout> | undefined
  let deadlineTimer: ReturnType<typeof setTimeout> | undefined

  function exclusively<Outcome>(work: () => Promise<Outcome>): Promise<Outcome> {
    const turn = lastTurn.then(work)
    lastTurn = turn.catch(() => {})
    return turn
  }

  function clearTimers(): void {
    clearTimeout(quietTimer)
    clearTimeout(deadlineTimer)
    deadlineTimer = undefined
  }

  function setDeadline(): void {
    if (!retired) deadlineTimer ??= setTimeout(() => void save(), LONGEST_UNSAVED_MS)
  }

  function markChanged(): void {
    changes += 1
    if (retired) return
    if (getSnapshot().status === 'saved') set({ status: 'unsaved' })
    clearTimeout(quietTimer)
    quietTimer = setTimeout(() => void save(), QUIET_MS)
    setDeadline()
  }

  async function writeChanges(): Promise<boolean> {
    if (retired) return false
    clearTimers()
    if (savedChanges === changes) return true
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
    set({ status: savedChanges === changes ? 'saved' : 'unsaved' })
    return true
  }

  const save = () => exclusively(writeChanges)

  return Object.freeze<Autosave>({
    getSnapshot,
    subscribe,
    markChanged,
    save,
    exclusively,
    retire() {
      retired = true
      clearTimers()
    },
  })
}
