import type { ToolDeclaration, TurnMessage } from '#shared/assistant/model/wire-records.ts'
import type { Assets } from '../assets/assets.ts'
import type { Billing } from '../accounts/billing.ts'
import type { Sessions } from '../accounts/sessions.ts'
import type { Route } from '../http/route.ts'
import type { NextId } from '../ids.ts'
import type { Store } from '../store.ts'
import { codecOf, questionOf } from './inspection.ts'
import { rehearsalDriver } from './rehearsal/rehearsal-driver.ts'
import { modelTurnRoutes } from './routes.ts'
import { createScript, type Script, type ScriptedTurn } from './scripted-driver.ts'
import { createModelTaskStore, type TurnRow } from './tasks.ts'
import { type ModelTerms, USUAL_TERMS } from './terms.ts'
import { createTurnFiles } from './turn-files.ts'
import { createTurnRuns } from './turn-runs.ts'

/** A turn as the model was told of it. */
export interface SeenTurn extends Pick<TurnRow, 'id' | 'taskId' | 'turnIndex' | 'state'> {
  readonly messages: readonly TurnMessage[]
  readonly tools: readonly ToolDeclaration[]
}

export interface ModelTurnControl {
  /** Prepares the next turns' answers. */
  readonly script: (turns: readonly ScriptedTurn[]) => void
  readonly clearScript: () => void
  /** For tasks that are created from now on; without terms, the usual ones. */
  readonly setModelTerms: (terms: Partial<ModelTerms>) => void
  /** In the order of their start. */
  readonly turns: () => readonly SeenTurn[]
}

export interface ModelTurns {
  readonly routes: readonly Route[]
  readonly control: ModelTurnControl
  readonly terms: () => ModelTerms
  /** Answers with what is prepared for the next turns, else with `otherwise`. */
  readonly scriptedOr: Script['or']
  /** Whether this task of the account may pay for a generation now. */
  readonly fundingOf: (accountId: string, taskId: string) => 'open' | 'closed' | 'unknown'
  /** Ends what the last stop interrupted, and forgets what has expired. */
  readonly resume: () => void
}

export interface ModelTurnsNeeds {
  readonly dataFolder: string
  readonly store: Store
  readonly nextId: NextId
  readonly now: () => number
  readonly sessions: Sessions
  readonly billing: Billing
  readonly assets: Pick<Assets, 'ownedBy'>
  readonly released: () => Promise<void>
  readonly stopped: AbortSignal
}

export function createModelTurns(needs: ModelTurnsNeeds): ModelTurns {
  const { store, now } = needs
  const rows = createModelTaskStore(store, now)
  const files = createTurnFiles(needs.dataFolder)
  const script = createScript()
  let terms = USUAL_TERMS
  const runs = createTurnRuns({ ...needs, rows, files, driver: script.or(rehearsalDriver) })

  const seen = ({ id, taskId, turnIndex, state }: TurnRow): SeenTurn => ({
    id,
    taskId,
    turnIndex,
    state,
    ...questionOf(codecOf(rows.task(taskId)!), files.input(id)),
  })

  return Object.freeze<ModelTurns>({
    routes: modelTurnRoutes({ ...needs, rows, files, runs, terms: () => terms }),
    control: {
      script: script.add,
      clearScript: script.clear,
      setModelTerms: (changes) => void (terms = { ...USUAL_TERMS, ...changes }),
      turns: () => rows.turns().map(seen),
    },
    terms: () => terms,
    scriptedOr: script.or,
    fundingOf(accountId, taskId) {
      const task = rows.task(taskId)
      if (task?.accountId !== accountId) return 'unknown'
      return task.state === 'open' && task.expiresAt > now() ? 'open' : 'closed'
    },
    resume() {
      runs.recover(rows.turns())
      for (const turnId of rows.prune(now())) files.remove(turnId)
    },
  })
}
