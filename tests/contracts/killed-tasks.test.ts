/*
 * Ends the process of an assistant task at a chosen call to its store, starts a second process
 * over the same data, and checks what the service was sent in both lives together. `mortal` wraps
 * the first store and asks `isLast` about the calls, while the test waits on the shared `life`
 * flag. The second process is started without a wrapped store and resumes the run whose id is read
 * from the thread. A run that stops as `waiting-recovery` is cancelled, so that both tests reach a
 * terminal run before they count requests.
 */
import { expect, it } from 'vitest'
import { writePicture } from '#service/media/picture.ts'
import { encodeAssistantAttachmentRef } from '#shared/assistant/formats/attachment-ref.ts'
import { asRecord } from '#shared/kit/values.ts'
import { until } from '../support/until.ts'
import { connectRuntime, THREAD } from './assistant-tasks.ts'
import { mortal } from './mortal-store.ts'

/** The methods with which a store writes. */
const WRITES = /^(?:append|accept|settle|create|prepare|start)/
/** From the run's first record to the end of its first tool. */
const STEPS = Array.from({ length: 21 }, (_, index) => index + 2)

// The steps are the writes 2 to 22, as `index + 2` runs over 21 entries.
it.each(STEPS)(
  'a task asks for nothing twice when the application is killed after its durable step %i',
  async (step) => {
    const { startProcess, service, store, messages } = await connectRuntime()
    service.script([{ calls: [{ name: 'look', arguments: {} }] }, { answer: 'A door.' }])
    const life = { isOver: false }
    let written = 0
    // Calls that do not match are not counted, because `&&` stops before the increment. With step
    // 5 the first four matching calls give false and the fifth gives true.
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
      // A terminal run counts as ended once the runtime no longer owns it; before that the value
      // is false and the wait goes on.
      return (run.terminal ? !runtime.ownsRun!({ scope }) : run.status === 'waiting-recovery') && run
    })
    // What was claimed and never seen by the service is not sent again: the user may stop it.
    if (status === 'waiting-recovery') await runtime.cancelRun({ scope } as never)
    expect((await readRun()).terminal).toBeDefined()
    if (status === 'succeeded') expect((await messages()).at(-1)).toBe('assistant: A door.')

    const sent = (path: string) => service.requests({ method: 'POST', path }).map(({ body }) => JSON.stringify(body))
    expect(sent('/runtime/v2/model-tasks').length).toBeLessThanOrEqual(1)
    const turns = sent('/runtime/v2/model-turns')
    // Whole bodies are compared, so two turns of one task may both be sent, but the same turn may
    // not be sent twice.
    expect(new Set(turns).size).toBe(turns.length)
    // A task that succeeded has asked twice, for the tool call and for the answer. With another
    // end, the service must have seen no turn at all.
    expect(turns).toHaveLength(status === 'succeeded' ? 2 : 0)
  },
)

it.each(['requested', 'acknowledged'])(
  'a picture of a message is uploaded at most once when the application is killed after "%s"',
  async (step) => {
    const { startProcess, service, store } = await connectRuntime()
    service.script([{ answer: 'The sea.' }])
    const life = { isOver: false }
    // The event is parsed for uploads alone, since `&&` keeps the arguments of other methods away
    // from `JSON.parse`.
    const isLast = (method: string, [input]: readonly unknown[]) =>
      method === 'appendHarnessMediaUpload' && asRecord(JSON.parse(String(asRecord(input).eventJson))).type === step
    const nodeId = 'node-1'
    const facts = { kind: 'image', label: 'Sea', nodeId, nodeTitle: 'Sea', createdAt: 1 } as const
    const attachmentRefs = [encodeAssistantAttachmentRef(facts)!]
    const __mainOwnedBytes = await writePicture({ prompt: 'sea', seed: '1', width: 16, height: 16 }, 'png')
    const picture = { sourceNodeId: nodeId, type: 'image', __mainOwnedBytes } as const
    void startProcess({}, mortal(store, life, isLast)).start('What is it?', { attachmentRefs }, [picture])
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
    if (status === 'waiting-recovery') await runtime.cancelRun({ scope } as never)
    expect((await readRun()).terminal).toBeDefined()
    // What was claimed may have been sent: it is not sent again.
    const isKnown = step === 'acknowledged'
    // After "requested" the record cannot tell whether the bytes went out, so the run must not
    // succeed. After "acknowledged" the second process goes on with the upload that it finds
    // recorded.
    expect(status === 'succeeded').toBe(isKnown)
    const uploads = service.requests({ method: 'POST', path: '/runtime/assets/upload' })
    expect(uploads).toHaveLength(isKnown ? 1 : 0)
  },
)
