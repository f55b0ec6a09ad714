/*
 * Keeps the live entries of runs in memory, keyed by the digest of their scope, and drives them
 * one drive at a time. An entry is attached with given terms, or recovered from the offer stored
 * with the run when none is live. A drive waits for the message's media, resumes generation edits
 * and then hands over to the driver; its outcome decides whether the entry drives again, stays for
 * the user or is released once idle. Release drops the entry from the map before it ends captures,
 * tools and storage.
 */
import { type RunScope, runScope, scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { replayHarnessJournal } from '../../records/journal/replay.ts'
import { revisionOf } from '../../records/policy/budget-offer.ts'
import type { HarnessSettlementResult } from '../driver/run-driver.ts'
import type { CloudModelSelection } from '../model/model-selection.ts'
import { resumeGenerationEdits } from '../generation/edit-continuation.ts'
import { failTask } from './failure.ts'
import {
  abortCaptures,
  createTaskEntry,
  type EntryNeeds,
  type EntryTerms,
  type HarnessTaskEntry,
} from './task-entry.ts'

export interface EntriesNeeds extends EntryNeeds {
  readonly modelSelection: Pick<CloudModelSelection, 'restore' | 'nameSettings'>
}

export interface TaskEntries {
  readonly get: (scope: RunScope) => HarnessTaskEntry | undefined
  readonly attach: (terms: EntryTerms) => Promise<HarnessTaskEntry>
  /** With exactly what the run was offered, whatever new tasks get by now. */
  readonly recover: (scope: RunScope) => Promise<HarnessTaskEntry>
  /** A drive that is asked for during another one follows it. */
  readonly drive: (entry: HarnessTaskEntry) => Promise<HarnessSettlementResult>
  readonly release: (entry: HarnessTaskEntry) => void
  readonly releaseWhenIdle: (entry: HarnessTaskEntry) => void
}

/** The runs that somebody works on or waits for, one entry each. */
export function createTaskEntries(needs: EntriesNeeds): TaskEntries {
  const { runtimeStore, modelSelection, clock, notify } = needs
  const entries = new Map<string, HarnessTaskEntry>()
  // Creations still under way. Two callers that attach the same scope during one creation get the
  // same promise, so they do not build two entries for one run.
  const attaching = new Map<string, Promise<HarnessTaskEntry>>()

  async function attach(terms: EntryTerms): Promise<HarnessTaskEntry> {
    const key = scopeDigest(terms.scope)
    const known = entries.get(key) ?? attaching.get(key)
    if (known) return known
    // The key is removed on failure too, so a later attach can try again instead of receiving the
    // old rejection.
    const creation = createTaskEntry(needs, terms).finally(() => attaching.delete(key))
    attaching.set(key, creation)
    const entry = await creation
    entries.set(key, entry)
    return entry
  }

  async function recover(given: RunScope): Promise<HarnessTaskEntry> {
    const scope = runScope(given)
    const known = entries.get(scopeDigest(scope))
    if (known) return known
    // This claim covers only the recovery itself. The new entry captures its own owner while it is
    // created, so releasing this one in the finally block does not take the storage from the
    // entry.
    const owner = runtimeStore.captureRunStorageOwner(scope)
    try {
      const { state } = await owner.run(() => runtimeStore.runStore.readHarnessModelSession({ scope }))
      const offer = state.budgetOffer
      if (!offer || !modelSelection.restore) return failTask('RECOVERY_REQUIRED')
      // An offer without an execution policy gives undefined for both values, and the spreads
      // below then leave the keys out of the terms.
      const { mode, generationBudget } = offer.executionPolicy ?? {}
      return await attach({
        scope,
        selection: modelSelection.restore(offer),
        initialContext: offer.initialContext,
        budget: offer.create.budget,
        revision: revisionOf(offer),
        ...(mode && { executionMode: mode }),
        ...(generationBudget && { generationBudget }),
      })
    } finally {
      owner.release()
    }
  }

  function release(entry: HarnessTaskEntry): void {
    const key = scopeDigest(entry.scope)
    // Compares the entry itself, not just the key: a second release, or a late one after another
    // entry took the key, does nothing and cannot end the newer entry.
    if (entries.get(key) !== entry) return
    entries.delete(key)
    abortCaptures(entry)
    entry.runTools.release()
    entry.owner.release()
    // A run without an end, such as one that met a full disk, counts as interrupted only from now on.
    notify(entry.scope)
  }

  function releaseWhenIdle(entry: HarnessTaskEntry): void {
    // A recovery that has begun meanwhile keeps the entry, and releases it when it has ended.
    const end = () => (entry.reconciling ? undefined : release(entry))
    // Passing end twice releases the entry whether waiting for idle succeeds or fails.
    void entry.driver.waitForIdle({ scope: entry.scope }).then(end, end)
  }

  /** A message came while the run waited for the user, and the last turn has its answer: the message goes first. */
  async function hasNews({ continuation, owner, scope }: HarnessTaskEntry): Promise<boolean> {
    if (!continuation || !(await owner.run(() => continuation.pending()))) return false
    const { state } = await owner.run(() => runtimeStore.runStore.readHarnessJournal({ scope }))
    // A journal without turns gives undefined here, which counts as no news. The same holds while
    // the last turn has no response yet.
    return replayHarnessJournal(state, scope.runId).turns.at(-1)?.response !== undefined
  }

  async function driveOnce(entry: HarnessTaskEntry): Promise<HarnessSettlementResult> {
    const { scope, driver, owner } = entry
    const work = owner.run(async () => {
      const { sourcePreparation } = entry
      // An entry without a source preparation gives undefined and goes straight on. An aborted or
      // stopped preparation stops the run through the driver, and one that is not ready returns
      // its own result without a drive.
      const prepared = await sourcePreparation?.completion
      if (sourcePreparation?.signal.aborted || (prepared && 'stopped' in prepared)) return driver.stop({ scope })
      if (prepared && !prepared.ready) return prepared.result
      await resumeGenerationEdits({ runtimeStore, scope, clock })
      return driver.drive({ scope, initialMessages: [] })
    })
    // Set in the same step that starts the work, with no await between, so a drive asked for from
    // now on sees that one is in progress.
    entry.completion = work
    try {
      return await work
    } finally {
      // Cleared before the notification, so a listener that reacts by asking for a drive starts a
      // new one rather than joining the finished one.
      entry.completion = undefined
      notify(scope)
    }
  }

  async function drive(entry: HarnessTaskEntry): Promise<HarnessSettlementResult> {
    if (entry.completion) {
      // The second caller receives the result of the drive in progress, not of the one that
      // follows. Say drive A runs and B is asked for: B gets A's promise and leaves the flag; if A
      // ends in waiting-confirmation, the flag is cleared and a new drive starts. If A ends in a
      // status that is not waiting, the flag starts nothing.
      entry.resumeRequested = true
      return entry.completion as Promise<HarnessSettlementResult>
    }
    try {
      const result = await driveOnce(entry)
      const isWaiting = result.status === 'waiting-confirmation' || result.status === 'waiting-recovery'
      if (isWaiting && entry.resumeRequested) {
        entry.resumeRequested = false
        return await drive(entry)
      }
      // A run waiting for confirmation keeps its entry in memory for the user's answer. Other
      // results, waiting-recovery among them, let it go once the driver is idle.
      if (result.status !== 'waiting-confirmation') releaseWhenIdle(entry)
      else if (await hasNews(entry)) return await drive(entry)
      return result
    } catch (error) {
      releaseWhenIdle(entry)
      throw error
    }
  }

  return Object.freeze<TaskEntries>({
    get: (scope) => entries.get(scopeDigest(scope)),
    attach,
    recover,
    drive,
    release,
    releaseWhenIdle,
  })
}
