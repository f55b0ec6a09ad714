/*
 * Measures how a task of many turns copes with a long history: how long the whole task takes and
 * how long it blocks the process. `runTask` fills a fresh thread with old messages, scripts the
 * service, and runs one task under `longestStall`. The benchmark calls it with 100 and then 1,000
 * kilobytes on one account, one after the other, so that neither disturbs the other's times.
 */
import { mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { HarnessSettlementResult } from '#main/assistant/loop/driver/run-driver.ts'
import type { ScriptedTurn } from '#service/model-turns/scripted-driver.ts'
import { type Benchmark, longestStall } from '#shared/kit/benchmark.ts'
import { signInBeside } from './service-beside.ts'
import { openTasks } from './task-process.ts'

const TURNS = 16
const ANSWERS = 20

const LOOK: ScriptedTurn = { calls: [{ name: 'look', arguments: {} }] }

type Account = Awaited<ReturnType<typeof signInBeside>>

interface TaskTimes {
  readonly whole: number
  /** The longest time for which the main process could do nothing else. */
  readonly longestPause: number
}

/** A task that takes all its turns, each of which tells the whole history again. */
async function runTask(account: Account, base: string, kilobytes: number): Promise<TaskTimes> {
  const { control } = account
  // The size is part of the canvas id, and of the owned folder below, so the second run does not
  // find the history of the first.
  const thread = {
    workspaceId: 'workspace',
    projectId: 'project',
    canvasId: `canvas-${kilobytes}`,
    workflowScopeKey: 'canvas',
    threadId: 'thread',
  }
  const { store, startProcess } = await openTasks({
    connection: account,
    ownedRoot: join(base, `${kilobytes}`),
    thread,
  })
  const empty = (await store.threadStore.getThread({ scope: thread }))!
  // Questions and answers alternate over 40 messages. The repeated text has 25 characters; for 100
  // kilobytes each of the 20 answers repeats it 200 times, which gives 5,000 characters each and
  // 100,000 in all.
  await store.threadStore.appendMessageBatch({
    expected: empty.cursor,
    messages: Array.from({ length: 2 * ANSWERS }, (_, index) => ({
      schema: 'assistant-thread-message-v1' as const,
      scope: thread,
      messageId: `old-${index}`,
      role: index % 2 === 0 ? ('user' as const) : ('assistant' as const),
      body: index % 2 === 0 ? 'And then?' : 'Rain falls on the sea.\n..'.repeat((40 * kilobytes) / ANSWERS),
      source: 'legacy-import' as const,
      attachmentRefs: [],
      createdAt: index + 1,
    })),
  })
  // Both runs share one service, so what is left of an earlier script must go first. The new one
  // has 15 tool calls and the closing answer, 16 turns.
  await control.clearScript()
  await control.script([...Array.from({ length: TURNS - 1 }, () => LOOK), { answer: 'A harbour.' }])
  const { start } = startProcess()
  let status: string | undefined
  const began = performance.now()
  const longestPause = await longestStall(async () => {
    const { completion } = await start('What is there?')
    // The status leaves through an outer variable, because `longestStall` gives back the pause.
    status = ((await completion) as HarnessSettlementResult).status
  })
  // A task that broke off early would look fast, so its times are refused.
  if (status !== 'succeeded') throw new Error(`The task ended as ${status}.`)
  return { whole: performance.now() - began, longestPause }
}

const benchmark: Benchmark = async () => {
  const base = realpathSync.native(mkdtempSync(join(tmpdir(), 'tessary-bench-')))
  const account = await signInBeside(base)
  const name = `assistant: a task of ${TURNS} turns`
  try {
    const usual = await runTask(account, base, 100)
    const long = await runTask(account, base, 1_000)
    // The pause is held against a fixed 50, whereas the long task is held against the short one on
    // the same machine, so that the machine's speed counts on both sides.
    const pause = { value: usual.longestPause, baseline: 50, limit: 1 }
    return [
      { name: `${name} with 100 KB of history: longest pause of the main process`, ...pause },
      { name: `${name} with 1 MB of history, against 100 KB`, value: long.whole, baseline: usual.whole, limit: 10 },
    ]
  } finally {
    // The service is stopped before its folder is removed, also when a run has thrown.
    await account.service.stop()
    rmSync(base, { recursive: true, force: true })
  }
}

export default benchmark
