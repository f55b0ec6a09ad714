import { describe, expect, it } from 'vitest'
import { sha256 } from '#primitives'
import { createMainOwnedHarness } from '#main/assistant/loop/kernel/kernel.ts'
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
import { project as projectReply } from '#main/assistant/records/presentation/public-reply.ts'
import { project as projectThoughts } from '#main/assistant/records/presentation/user-thoughts.ts'
import {
  harnessRegistryPolicy,
  harnessUsesModelWaitRecovery,
  harnessUsesPreparationProgress,
} from '#main/assistant/records/registry/revisions.ts'
import { createHarnessTools } from '#main/assistant/records/tools/tool-table.ts'
import type { HarnessToolDefinition } from '#main/assistant/records/tools/types.ts'
import type { TaskBudget } from '#shared/assistant/model/wire-records.ts'
import type { FaultKind } from '#service/control/faults.ts'
import type { ScriptedTurn } from '#service/model-turns/scripted-driver.ts'
import type { DesktopSettings } from '#shared/settings/desktop-settings.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { defer } from '#shared/kit/waiting.ts'
import { DEFAULT_LIMITS } from '#shared/settings/task-spending.ts'
import { connectSignedIn } from './connection.ts'

const MODEL = 'tessary-text-writer'

/** What a row of the registry asks of the service, and what its task may cost. */
interface Terms {
  readonly revision: string
  readonly negotiation: NegotiationOptions
  readonly budget: TaskBudget
  readonly generationBudget?: BudgetOwnerOptions['generationBudget']
}

const WALLET: TaskBudget = { currency: 'points', maxTurns: 16, funding: 'per-turn-wallet-v1' }
const CEILING: TaskBudget = { currency: 'points', maxTurns: 16, maxChargePoints: '1' }
const V4: NegotiationOptions = { modelTurnProtocol: 'model-turn-v2', modelTaskProtocol: 'model-task-v4' }
const LIMITED = { currency: 'points', limits: DEFAULT_LIMITS, maxRequests: 8 } as const
const CAPPED = { currency: 'points', maxChargePoints: '5', maxRequests: 8 } as const
const CURRENT: Terms = {
  revision: 'main-canvas-tools-v60',
  negotiation: { ...V4, contextProjection: true },
  budget: WALLET,
  generationBudget: LIMITED,
}

const assistantModel = (appId: string) =>
  ({
    pool: { items: [{ id: 'pool-1', capability: 'assistant', accessType: 'cloud', cloud: { appId, modelId: MODEL } }] },
  }) as unknown as DesktopSettings['model']

const SEEN = { status: 'completed', effects: 'none', content: 'It is green.', receiptRef: 'look-1' } as const

async function connectModel(terms = CURRENT) {
  const connection = await connectSignedIn()
  const { settings, session, cloud } = connection
  const selection = (await createHarnessCloudModelSelection({
    readSettings: () => ({ cloud: settings.readSettingsFromDisk().cloud, model: assistantModel(session().appId) }),
    createHttp: modelHttpOf(cloud),
  }).negotiate(terms.negotiation)) as EligibleSelection
  expect(selection).toMatchObject({ status: 'eligible' })
  return { ...connection, selection, terms }
}

type Connection = Awaited<ReturnType<typeof connectModel>>

/** One run of the assistant, whose journal outlives the processes that work on it. */
function createRun({ service, selection, terms }: Connection, name = 'run') {
  const run = createMemoryRun()
  run.change({ runDigest: sha256(name) })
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

  /** The application as it is after a start. `killAfter` ends it once it has written so many records. */
  function startProcess({
    killAfter = Infinity,
    ...changes
  }: Partial<ModelTurnPortOptions> & { killAfter?: number } = {}) {
    let written = 0
    const appendMutation: typeof run.ports.appendMutation = async (...given) => {
      if (written >= killAfter) throw new Error('KILLED')
      written += 1
      return run.ports.appendMutation(...given)
    }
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
        validate: (_, args) => tool.validateArguments(args as never) === true,
      },
      readAuthorization: budget.readAuthorization,
      buildInitialMessages: async () => [{ role: 'user', content: [{ type: 'text', text: 'Hello' }] }],
      verifyToolOutcome: async () => true,
      ...changes,
    })
    const kernel = createMainOwnedHarness({
      store: createOwnedHarnessJournalPort(runtimeStore, SCOPE, Date.now),
      model: port,
      policy: { beforeTurn: () => {}, beforeExecute: () => {} },
      tools: [tool],
      modelWaitRecovery: harnessUsesModelWaitRecovery(terms.revision),
      modelConfirmation: harnessRegistryPolicy(terms.revision).confirmModelCharges,
      preparationProgress: harnessUsesPreparationProgress(terms.revision),
    })
    /** Where the task mode does not approve what the model may cost, the user does. The message has no media. */
    async function offer() {
      const { confirmation, decision } = await budget.offer()
      const budgetOfferId = run.state.modelSession!.budgetOffer!.confirmationId
      if (!decision) await budget.decide({ ...confirmation!, decision: 'approve', source: 'user' })
      const intent = { budgetOfferId, runDigest: run.state.record.runDigest, sources: [] }
      run.state = { ...run.state, mainMessageMediaPreparation: { phase: 'ready', intent } as never }
    }
    const drive = () => kernel.run(SCOPE.runId, [])
    return { port, kernel, budget, offer, drive, published }
  }

  const script = (...turns: ScriptedTurn[]) => service.script(turns)
  /** How often something that may cost points was asked for. */
  const asked = () => ({
    created: service.requests({ method: 'POST', path: '/runtime/v2/model-tasks' }).length,
    started: service.requests({ method: 'POST', path: '/runtime/v2/model-turns' }).length,
  })
  return { run, looked, script, asked, startProcess }
}

const CALL = (at: unknown) => ({ calls: [{ name: 'look', arguments: { at } }] })

it('takes a task through its turns, and tells of each piece as it comes', async () => {
  const { startProcess, script, looked, asked, run } = createRun(await connectModel())
  script({ thought: '先看看画布。', ...CALL('the door') }, { answer: 'A door.', pieceLength: 1 })
  const notices: string[] = []
  const { offer, drive, port } = startProcess({
    notify: (notice) => void notices.push('event' in notice ? notice.event.type : notice.type),
  })
  await offer()
  const { terminal, turns } = await drive()
  expect(terminal).toMatchObject({ status: 'completed' })
  expect(turns.at(-1)!.response!.text).toBe('A door.')
  expect(looked).toEqual(['the door'])
  expect(asked()).toEqual({ created: 1, started: 2 })
  expect(projectThoughts(run.state)).toMatchObject([{ text: '先看看画布。' }])
  expect(projectReply(run.state)).toMatchObject({ text: 'A door.', truncated: false, current: false })
  expect(notices.filter((type) => type === 'answer_delta').length).toBeGreaterThan(5)
  expect(await port.close()).toMatchObject({ taskId: run.state.modelSession!.ack!.taskId })
})

it('ends as if nothing had happened, killed after any of its records', async () => {
  const connection = await connectModel()
  const turns = [CALL('the door'), { answer: 'A door.', pieceLength: 2 }]
  let records = Infinity
  for (let killAfter = 0; killAfter < records; killAfter += 1) {
    const { run, script, startProcess, asked, looked } = createRun(connection, `run ${killAfter}`)
    script(...turns)
    const killed = startProcess({ killAfter })
    await killed
      .offer()
      .then(killed.drive)
      .catch(() => {})
    const resumed = startProcess()
    await resumed.offer()
    const { terminal, turns: taken } = await resumed.drive()
    expect([killAfter, terminal?.status, taken.at(-1)?.response?.text]).toEqual([killAfter, 'completed', 'A door.'])
    expect([killAfter, asked(), looked]).toEqual([killAfter, { created: 1, started: 2 }, ['the door']])
    records = run.records.length
  }
  expect(records).toBeGreaterThan(20)
})

it('stops in the middle of an answer, and can prove it', async () => {
  const { run, script, startProcess } = createRun(await connectModel())
  script({ answer: 'A long answer.', pieceLength: 1, pauseMs: 100, stopDelayMs: 300 })
  const speaking = defer()
  const { port, kernel, offer, drive } = startProcess({
    notify: (notice) => 'event' in notice && notice.event.type === 'answer_delta' && speaking.resolve(),
  })
  await offer()
  const driven = drive()
  await speaking.promise
  run.change({ stopIntent: {} as never })
  await kernel.stop(SCOPE.runId)
  await driven
  await kernel.waitForStopWork(SCOPE.runId)
  const turn = { taskId: SCOPE.runId, turnId: 'turn-1' }
  const readBack = () =>
    port.recover({ ...turn, signal: new AbortController().signal, purpose: 'stop-readback' }).catch(errorCode)
  expect(await readBack()).toBe('HARNESS_MODEL_PORT_STOP_UNCONFIRMED')
  await expect.poll(readBack, { timeout: 5_000 }).toEqual({ status: 'cancelled', ...turn })
})

it('writes a fast answer in a few records', async () => {
  const { run, script, startProcess } = createRun(await connectModel())
  script({ answer: 'x'.repeat(2_000), pieceLength: 1 })
  const { offer, drive } = startProcess()
  await offer()
  const begin = performance.now()
  await drive()
  const { hashes } = run.state.modelSession!.turns['turn-1']!
  expect(hashes.length).toBeGreaterThan(2_000)
  const streamed = run.records.filter(({ payload }) => JSON.stringify(payload).includes('stream-events'))
  expect(streamed.length).toBeLessThanOrEqual(3 + (performance.now() - begin) / 100)
})

const ROUTES = {
  creation: { method: 'POST', path: '/runtime/v2/model-tasks' },
  admission: { method: 'POST', path: '/runtime/v2/model-turns/input-tokens' },
  start: { method: 'POST', path: '/runtime/v2/model-turns' },
  reading: { method: 'GET', path: '/runtime/v2/*' },
} as const

/** Such a request never reached the service's own work. */
const UNHEARD: readonly FaultKind[] = ['status', 'wrong-shape', 'token-refused', 'close-before']
const KINDS: readonly FaultKind[] = [...UNHEARD, 'cut-off', 'close-after']

it('never asks twice for what costs, whatever the service does, and can always end', async () => {
  const connection = await connectModel()
  const { service } = connection
  for (const [name, route] of Object.entries(ROUTES)) {
    for (const kind of KINDS) {
      for (const skip of name === 'reading' ? [0, 1, 2, 3, 4] : [0]) {
        const label = `${name}, ${kind}, ${skip}`
        const { run, script, startProcess, asked } = createRun(connection, label)
        service.clearScript()
        script(CALL('the door'), { answer: 'A door.' })
        service.addFault({ ...route, kind, skip })
        const { port, offer, drive } = startProcess()
        await offer()
        const attempts = [drive, drive, drive].reduce(
          (before, again) => before.catch(again),
          Promise.reject<Awaited<ReturnType<typeof drive>>>(new Error('not begun')),
        )
        const end = await attempts.catch((failure: Error) => failure)
        const counts = asked()
        service.clearFaults()
        const wasHeard = !UNHEARD.includes(kind) || (name !== 'creation' && name !== 'start')
        if (wasHeard) {
          expect([label, end]).toMatchObject([label, { terminal: { status: 'completed' } }])
          expect([label, counts]).toEqual([label, { created: 1, started: 2 }])
        } else {
          expect([label, end instanceof Error, counts.created]).toEqual([label, true, 1])
          run.change({ stopIntent: {} as never })
          const turn = { taskId: SCOPE.runId, turnId: 'turn-1' }
          await port.cancel(turn)
          const stopped = await port.recover({
            ...turn,
            signal: new AbortController().signal,
            purpose: 'stop-readback',
          })
          expect([label, stopped]).toEqual([label, { status: 'cancelled', ...turn }])
        }
      }
    }
  }
})

describe('ends a task that its model cannot answer', () => {
  const tooLong = async () => {
    throw Object.assign(new Error('long'), { code: 'HARNESS_INITIAL_MESSAGES_LIMIT' })
  }
  it.each<[string, string, readonly ScriptedTurn[], Partial<ModelTurnPortOptions>?]>([
    ['arguments of the wrong shape', 'model-turn-incomplete', [CALL(5)]],
    ['an invented tool', 'model-turn-incomplete', [{ calls: [{ name: 'fly', arguments: {} }] }]],
    ['arguments that are no JSON', 'model-turn-incomplete', [{ calls: [{ name: 'look', arguments: '{' }] }]],
    ['33 calls', 'model-turn-incomplete', [{ calls: Array(33).fill(CALL('x').calls[0]) }]],
    ['an answer that breaks off', 'model-turn-incomplete', [{ answer: 'A do', broken: 'incomplete' }]],
    ['a failed turn', 'model-turn-failed', [{ broken: 'failed' }]],
    ['a conversation that is too long', 'model-context-limit', [], { buildInitialMessages: tooLong }],
  ])('%s', async (_, reason, turns, changes) => {
    const { script, startProcess, looked } = createRun(await connectModel())
    script(...turns)
    const { offer, drive, port } = startProcess(changes)
    await offer()
    expect((await drive()).terminal).toEqual({ status: 'failed', reason })
    expect(looked).toEqual([])
    await port.close()
  })

  it('for want of points', async () => {
    const connection = await connectModel()
    const { startProcess, asked } = createRun(connection)
    connection.service.setBalance(0.01)
    const { offer, drive } = startProcess()
    await offer()
    expect((await drive()).terminal).toEqual({ status: 'failed', reason: 'model-wallet-insufficient' })
    expect(asked().started).toBe(0)
  })
})

it.each<Terms>([
  { revision: 'main-canvas-tools-v50', negotiation: V4, budget: WALLET, generationBudget: LIMITED },
  {
    revision: 'main-canvas-tools-v40',
    negotiation: { modelTurnProtocol: 'model-turn-v2' },
    budget: CEILING,
    generationBudget: CAPPED,
  },
  {
    revision: 'main-canvas-tools-v30',
    negotiation: { modelTurnProtocol: 'model-turn-v1' },
    budget: CEILING,
    generationBudget: CAPPED,
  },
  { revision: 'main-canvas-tools-v2', negotiation: {}, budget: CEILING },
])('serves the runs of $revision, which speak an older wire', async (terms) => {
  const { script, startProcess, run } = createRun(await connectModel(terms))
  script(CALL('the door'), { answer: 'A door.' })
  const { offer, drive, port } = startProcess()
  await offer()
  let state = await drive()
  while (state.phase === 'waiting-confirmation') {
    const { confirmationId } = state.turns.at(-1)!
    await port.confirmTurn({ confirmationId: confirmationId!, decision: 'approve', source: 'user' })
    state = await drive()
  }
  expect(state.terminal).toEqual({ status: 'completed', reason: null })
  const prices = Object.values(run.state.modelSession!.turns).map(({ approval }) => approval?.offer.maxChargePoints)
  expect(prices).toEqual(terms.revision.endsWith('v50') ? ['0.05', '0.05'] : [undefined, undefined])
})
