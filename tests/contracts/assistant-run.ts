/*
 * Sets up an assistant run for contract tests, with a scripted service at one end and an in-memory
 * journal at the other. connectModel signs in and negotiates a model under the given terms;
 * createRun then makes the run, its one tool and the request counters. Each startProcess builds a
 * new budget owner, model port and kernel over that same run, so a test can end one process and
 * let another carry on from the records. Within a process, offer settles the budget and the media
 * state, and drive runs the kernel.
 */
import { expect } from 'vitest'
import { sha256 } from '#primitives'
import { createMainOwnedHarness, type GoalPort } from '#main/assistant/loop/kernel/kernel.ts'
import { createOwnedHarnessJournalPort } from '#main/assistant/loop/kernel/journal-port.ts'
import { type BudgetOwnerOptions, createHarnessModelBudgetOwner } from '#main/assistant/loop/model/budget-owner.ts'
import {
  createHarnessCloudModelSelection,
  type EligibleSelection,
  modelHttpOf,
  type NegotiationOptions,
} from '#main/assistant/loop/model/model-selection.ts'
import type { ModelTurnPortOptions } from '#main/assistant/loop/model/port-context.ts'
import { createMemoryStore } from '#main/assistant/loop/model/testing.ts'
import { createHarnessModelTurnPort } from '#main/assistant/loop/model/turn-port.ts'
import { createMemoryRun, SCOPE } from '#main/assistant/loop/run-methods/testing.ts'
import {
  harnessRegistryPolicy,
  harnessUsesModelWaitRecovery,
  harnessUsesPreparationProgress,
} from '#main/assistant/records/registry/revisions.ts'
import { createHarnessTools } from '#main/assistant/records/tools/tool-table.ts'
import type { HarnessToolDefinition } from '#main/assistant/records/tools/types.ts'
import type { TaskBudget } from '#shared/assistant/model/wire-records.ts'
import type { ScriptedTurn } from '#service/model-turns/scripted-driver.ts'
import type { DesktopSettings } from '#shared/settings/desktop-settings.ts'
import { DEFAULT_LIMITS } from '#shared/settings/task-spending.ts'
import { connectSignedIn } from './connection.ts'

const MODEL = 'tessary-text-writer'

/** What a row of the registry asks of the service, and what its task may cost. */
export interface Terms {
  /**
   * Reaches the budget owner and the model port, and also selects the kernel's wait recovery,
   * charge confirmation and progress behaviour, so changing it alters several parts at once.
   */
  readonly revision: string
  readonly negotiation: NegotiationOptions
  readonly budget: TaskBudget
  /**
   * When present, it also switches the budget owner to the generation-confirm mode; when absent,
   * neither option is passed.
   */
  readonly generationBudget?: BudgetOwnerOptions['generationBudget']
}

export const WALLET: TaskBudget = { currency: 'points', maxTurns: 16, funding: 'per-turn-wallet-v1' }
export const CEILING: TaskBudget = { currency: 'points', maxTurns: 16, maxChargePoints: '1' }
export const V4: NegotiationOptions = { modelTurnProtocol: 'model-turn-v2', modelTaskProtocol: 'model-task-v4' }
export const LIMITED = { currency: 'points', limits: DEFAULT_LIMITS, maxRequests: 8 } as const
export const CAPPED = { currency: 'points', maxChargePoints: '5', maxRequests: 8 } as const
export const CURRENT: Terms = {
  revision: 'main-canvas-tools-v60',
  negotiation: { ...V4, contextProjection: true },
  budget: WALLET,
  generationBudget: LIMITED,
}

/**
 * Holds just the pool entry that model selection needs, hence the cast. The appId has to come from
 * the signed-in session.
 */
const assistantModel = (appId: string) =>
  ({
    pool: { items: [{ id: 'pool-1', capability: 'assistant', accessType: 'cloud', cloud: { appId, modelId: MODEL } }] },
  }) as unknown as DesktopSettings['model']

/**
 * Returned by both execute and recover, so the model sees the same outcome either way. Only
 * execute adds to looked, which shows whether the tool really ran again.
 */
const SEEN = { status: 'completed', effects: 'none', content: 'It is green.', receiptRef: 'look-1' } as const

/** A signed-in application and the model that its assistant uses. */
export async function connectModel(terms = CURRENT) {
  const connection = await connectSignedIn()
  const { settings, session, cloud } = connection
  const selection = (await createHarnessCloudModelSelection({
    // Settings are read when the selection asks for them, so the cloud part reflects what is on
    // disk at that moment.
    readSettings: () => ({ cloud: settings.readSettingsFromDisk().cloud, model: assistantModel(session().appId) }),
    createHttp: modelHttpOf(cloud),
  }).negotiate(terms.negotiation)) as EligibleSelection
  // The cast above would hide a refused negotiation. Checking here makes the setup fail at once,
  // not later in a test that uses the selection.
  expect(selection).toMatchObject({ status: 'eligible' })
  return { ...connection, selection, terms }
}

type Connection = Awaited<ReturnType<typeof connectModel>>

/** One run of the assistant, whose journal outlives the processes that work on it. */
export function createRun({ service, selection, terms }: Connection, name = 'run') {
  const run = createMemoryRun()
  run.change({ runDigest: sha256(name) })
  // The service belongs to the connection, not to the run. Creating a second run on the same
  // connection therefore also resets the counts that an earlier run reports through asked.
  service.clearRequests()
  const looked: unknown[] = []
  const tool: HarnessToolDefinition = {
    name: 'look',
    description: 'Looks.',
    parameters: { type: 'object' },
    risk: 'read',
    validateArguments: ({ at }) => typeof at === 'string',
    prepare: async () => ({ status: 'ready', executionRef: 'look-1' }),
    async execute({ call }) {
      looked.push(call.args.at)
      return SEEN
    },
    recover: async () => SEEN,
  }
  const tools = createHarnessTools([tool])

  // Marks media preparation as ready with no sources, tied to the current budget offer and run
  // digest. It reads the offer's confirmationId from the run's state, so it fails if no offer has
  // been recorded yet.
  async function withoutMedia(): Promise<void> {
    const budgetOfferId = run.state.modelSession!.budgetOffer!.confirmationId
    const intent = { budgetOfferId, runDigest: run.state.record.runDigest, sources: [] }
    run.state = { ...run.state, mainMessageMediaPreparation: { phase: 'ready', intent } as never }
  }

  /** The application as it is after a start. `killAfter` ends it once it has written so many records. */
  function startProcess({
    killAfter = Infinity,
    continuation,
    ...changes
  }: Partial<ModelTurnPortOptions> & { killAfter?: number; continuation?: GoalPort } = {}) {
    // Counted per process: a new startProcess begins at zero, while the records already written
    // stay in the run.
    let written = 0
    const appendMutation: typeof run.ports.appendMutation = async (...given) => {
      // With killAfter at 2, two appends go through and the third throws before it reaches the
      // journal, as does each one after it. The count rises before the write is awaited, so
      // overlapping appends cannot slip past the limit.
      if (written >= killAfter) throw new Error('KILLED')
      written += 1
      return run.ports.appendMutation(...given)
    }
    // Budget owner, model port and kernel share this store, so their appends draw on one killAfter
    // allowance.
    const { runtimeStore, published } = createMemoryStore(run, { ...run.ports, appendMutation })
    const common = { scope: SCOPE, runtimeStore, clock: Date.now }
    const budget = createHarnessModelBudgetOwner({
      ...common,
      selection,
      budget: terms.budget,
      registryRevision: terms.revision,
      ...(terms.generationBudget && { executionMode: 'generation-confirm', generationBudget: terms.generationBudget }),
    })
    const port = createHarnessModelTurnPort({
      ...common,
      http: selection.http,
      appId: selection.appId,
      modelId: selection.modelId,
      capability: selection.capability,
      registry: {
        revision: terms.revision,
        declarations: tools.declarations.map(({ parameters, ...rest }) => ({ ...rest, inputSchema: parameters })),
        // Any result other than true counts as a refusal, so a validator that returns something
        // merely truthy does not pass.
        validate: (_, args) => tool.validateArguments(args as never) === true,
      },
      readAuthorization: budget.readAuthorization,
      buildInitialMessages: async () => [{ role: 'user', content: [{ type: 'text', text: 'Hello' }] }],
      verifyToolOutcome: async () => true,
      ...changes,
    })
    // The kernel gets the same tool object that the declarations were made from, so what the model
    // is offered and what is executed agree. The policy hooks do nothing and thus never block a
    // turn or a call.
    const kernel = createMainOwnedHarness({
      store: createOwnedHarnessJournalPort(runtimeStore, SCOPE, Date.now),
      model: port,
      policy: { beforeTurn: () => {}, beforeExecute: () => {} },
      tools: [tool],
      continuation,
      modelWaitRecovery: harnessUsesModelWaitRecovery(terms.revision),
      modelConfirmation: harnessRegistryPolicy(terms.revision).confirmModelCharges,
      preparationProgress: harnessUsesPreparationProgress(terms.revision),
    })
    /** Where the task mode does not approve what the model may cost, the user does. */
    async function offer(prepareMedia = withoutMedia) {
      // A decision that already comes with the offer is kept, and the user's approval is added
      // only when there is none. Media is prepared last because its intent needs the offer's id.
      const { confirmation, decision } = await budget.offer()
      if (!decision) await budget.decide({ ...confirmation!, decision: 'approve', source: 'user' })
      await prepareMedia()
    }
    const drive = () => kernel.run(SCOPE.runId, [])
    return { port, kernel, offer, drive, published }
  }

  const script = (...turns: ScriptedTurn[]) => service.script(turns)
  /** How often something that may cost points was asked for. */
  const asked = () => ({
    created: service.requests({ method: 'POST', path: '/runtime/v2/model-tasks' }).length,
    started: service.requests({ method: 'POST', path: '/runtime/v2/model-turns' }).length,
  })
  return { run, looked, script, asked, startProcess }
}
