import { expect, it } from 'vitest'
import { until } from '../support/until.ts'
import { connectRuntime, THREAD } from './assistant-tasks.ts'
import { mortal } from './mortal-store.ts'

/** The methods with which a store writes. */
const WRITES = /^(?:append|accept|settle|create|prepare|start)/
/** From the run's first record to the end of its first tool. */
const STEPS = Array.from({ length: 21 }, (_, index) => index + 2)

it.each(STEPS)(
  'a task asks for nothing twice when the application is killed after its durable step %i',
  async (step) => {
    const { startProcess, service, store, messages } = await connectRuntime()
    service.script([{ calls: [{ name: 'look', arguments: {} }] }, { answer: 'A door.' }])
    const life = { isOver: false }
    let written = 0
    const isLast = (method: string) => WRITES.test(method) && (written += 1) === step
    void startProcess({}, mortal(store, life, isLast)).start('What is there?')
    await until('the end of the process', () => life.isOver)

    const { runtime } = startProcess()
    const runId = (await store.threadStore.getThread({ scope: THREAD }))!.activeRunId!
    const scope = { ...THREAD, runId }
    const readRun = async () => (await store.runStore.getRun({ scope }))!
    await runtime.recoverRun!({ scope, trigger: 'user-resume' } as never)
    const { status } = await until('an end', async () => {
      const run = await readRun()
      return (run.terminal ? !runtime.ownsRun!({ scope }) : run.status === 'waiting-recovery') && run
    })
    // What was claimed and never seen by the service is not sent again: the user may stop it.
    if (status === 'waiting-recovery') await runtime.cancelRun({ scope } as never)
    expect((await readRun()).terminal).toBeDefined()
    if (status === 'succeeded') expect((await messages()).at(-1)).toBe('assistant: A door.')

    const sent = (path: string) => service.requests({ method: 'POST', path }).map(({ body }) => JSON.stringify(body))
    expect(sent('/runtime/v2/model-tasks').length).toBeLessThanOrEqual(1)
    const turns = sent('/runtime/v2/model-turns')
    expect(new Set(turns).size).toBe(turns.length)
    expect(turns).toHaveLength(status === 'succeeded' ? 2 : 0)
  },
)
