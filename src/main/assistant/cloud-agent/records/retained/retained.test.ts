/*
 * Drives retained tool calls through recorded runs, from the sealed answer over the receipt to the
 * verdict of the service. open starts a run with the retained family, run.call gives the identity
 * of an accepted call, and seal records its outcome with the runtime store at hand. The second
 * group adds a family that appends records directly, so that the fold has to refuse them by
 * itself. The last test reads stored journals back.
 */
import { describe, expect, it } from 'vitest'
import { RUN, THREAD } from '../../../records/runs/testing.ts'
import { openRecorded, REQUEST } from '../../store/testing.ts'
import type { RecordFamily } from '../../types.ts'
import { openToolRun, type ToolRun } from '../testing.ts'
import { sealOutcome } from './outcome.ts'
import { retainedFamily } from './store.ts'

/**
 * The names are written out and not imported, so a tool that is renamed in the catalogue fails
 * here.
 */
const CONTEXT = 'tessary_canvas_read_context'
const CAPABILITIES = 'tessary_canvas_read_node_capabilities'
const TITLE = 'tessary_thread_suggest_title'
const PROMPT = 'tessary_present_prompt'

const open = () => openToolRun([retainedFamily])

interface Sealed {
  readonly disposition: string
  readonly reference: { readonly outcomeDigest: string }
  readonly outcome: { readonly result: object }
}

const seal = ({ clock, runtimeStore, store }: ToolRun, identity: object): Promise<Sealed> =>
  store.recordToolRetainedOutcomeV2!({ ...identity, now: clock() }, { runtimeStore })

describe('a call that the main process answers', () => {
  // The last row meets the width limit of a label. The character '。' counts as wide, so thirteen
  // of them make 26 units where 24 are allowed; twelve would come to exactly 24.
  it.each<[string, object, object]>([
    [CONTEXT, {}, { status: 'succeeded', canvasSummary: { summary: '画布' } }],
    [CONTEXT, { depth: 1 }, { status: 'rejected', reasonCode: 'ARGUMENTS_INVALID' }],
    [CAPABILITIES, { kind: 'image' }, { status: 'succeeded', capabilityView: { kind: 'image' } }],
    [CAPABILITIES, { kind: 'image', modelChoiceId: `model-${'0'.repeat(48)}` }, { reasonCode: 'ARGUMENTS_INVALID' }],
    [CAPABILITIES, { kind: 'table', modelChoiceId: `model-${'0'.repeat(48)}` }, { reasonCode: 'ARGUMENTS_INVALID' }],
    [TITLE, { title: '海报配色' }, { status: 'succeeded', title: '海报配色' }],
    [TITLE, { title: '“海报”' }, { reasonCode: 'ARGUMENTS_INVALID' }],
    [PROMPT, { kind: 'prompt', content: '一片海\n', label: '海' }, { status: 'succeeded', label: '海' }],
    [PROMPT, { kind: 'prompt', content: '海', label: '。'.repeat(13) }, { reasonCode: 'ARGUMENTS_INVALID' }],
  ])('%s with %j', async (tool, given, result) => {
    const run = await open()
    const { outcome } = await seal(run, await run.call(tool, given))
    // A partial match: the rows leave out the protocol and the message, and a refusal is told by
    // its reason code.
    expect(outcome.result).toMatchObject(result)
  })

  it('goes from its answer to the verdict of the service, each step once', async () => {
    const run = await open()
    const { call, clock, providerEvents, readTool, runtimeStore, send, store } = run
    const identity = await call(PROMPT, { kind: 'prompt', content: '一片海' })
    const { disposition, reference } = await seal(run, identity)
    expect(disposition).toBe('transitioned')
    // Neither the runtime store nor a plausible time is given, and the sealed answer still comes
    // back. A replay reads what stands and carries nothing out again.
    expect(await store.recordToolRetainedOutcomeV2!({ ...identity, now: 1 })).toMatchObject({
      disposition: 'replay',
      reference,
    })
    const owner = { schema: 'assistant-provider-retained-owner-v2', state: 'retained-sealed' }
    // Sealing alone does not finish the call: it has an owner now but goes on executing until the
    // receipt is recorded.
    expect(await readTool()).toMatchObject({ owner, executionState: 'executing', submissionState: 'not-ready' })
    await expect(store.readToolRetainedResultV2!(reference)).rejects.toThrow('has no receipt')

    // Asked for twice below. The first call makes the transition, the second must find it done.
    const receipt = () => store.recordToolRetainedReceiptV2!({ ...reference, now: clock() }, { runtimeStore })
    const receipted = { status: 'receipted', result: { status: 'succeeded' } }
    expect(await receipt()).toMatchObject({ ...receipted, disposition: 'transitioned' })
    expect(await receipt()).toMatchObject({ ...receipted, disposition: 'replay' })
    expect(await readTool()).toMatchObject({
      phase: 'waiting-tool',
      executionState: 'succeeded',
      submissionState: 'ready',
      receiptId: `retained-receipt-${reference.outcomeDigest.slice(0, 40)}`,
    })
    // Two requests for a receipt have left a single item, as the match on the array also fixes its
    // length.
    const { items } = await runtimeStore.runStore.readItems({ scope: RUN, limit: 9 })
    expect(items).toMatchObject([{ kind: 'result', completion: { finishReason: 'tool-complete' } }])

    // The sequence names the event that is taken for the service's verdict, and providerEvents is
    // where that event is looked up.
    const verdict = (sequence: number) =>
      store.recordToolRetainedAcknowledgementV2!({ ...reference, sequence, now: clock() }, { providerEvents })
    const round = { round: 1, toolCallId: 'call-1' }
    const accepted = await send({ phase: 'result_accepted', ...round })
    // Four refusals in a row, each for its own reason. Sequence 1 is not valid for an
    // acknowledgement, 2 names an event that is no verdict on this result, and accepted + 1 names
    // one that was never recorded. The right sequence still comes too early, because the result
    // has not been marked as submitting.
    await expect(verdict(1)).rejects.toThrow('_INVALID: provider acknowledgement sequence')
    await expect(verdict(2)).rejects.toThrow('not the verdict on this tool result')
    await expect(verdict(accepted + 1)).rejects.toThrow('is not durable')
    await expect(verdict(accepted)).rejects.toThrow('was never submitted')
    // Supplies what the last refusal lacked, while the acknowledgement itself is still absent.
    await store.recordToolSubmitting({ ...REQUEST, providerRunId: 'cloud-1', toolCallId: 'call-1', now: clock() })
    await expect(store.readToolRetainedAcknowledgementV2!(reference)).rejects.toThrow('is not acknowledged')
    // The run is ended before the verdict is recorded. A verdict on a submitted result is still
    // taken afterwards: the phase stays 'ended', and the submission state moves on to 'submitted'.
    await store.recordTerminal({ ...REQUEST, reasonCode: 'LOST', now: clock() })
    expect(await verdict(accepted)).toMatchObject({ disposition: 'transitioned' })
    expect(await verdict(accepted)).toMatchObject({ disposition: 'replay' })
    expect(await readTool()).toMatchObject({ phase: 'ended', submissionState: 'submitted' })
    expect(await store.readToolRetainedAcknowledgementV2!(reference)).toMatchObject({
      acknowledgement: { event: { sequence: accepted } },
    })
  })

  it('changes nothing once its run was stopped', async () => {
    const run = await open()
    const identity = await run.call(TITLE, { title: '海报配色' })
    const stop = { stopId: 's', goalRevision: 1, reason: 'user-stop', requestedAt: 2000 } as const
    // The stop comes after the call was accepted and before its answer is sealed, which is the
    // order in which the answer has to be given up.
    await run.runtimeStore.runStore.requestStop({ scope: RUN, stop })
    await expect(seal(run, identity)).rejects.toThrow('TRANSITION_INVALID')
    // Both places are looked at: the journal holds no outcome, and the thread still has its
    // automatic title.
    expect(await run.store.readToolRetainedOutcomeV2!(identity)).toEqual({ status: 'absent' })
    expect(await run.runtimeStore.threadStore.getThread({ scope: THREAD })).toMatchObject({ titleSource: 'automatic' })
  })

  it('leaves a name that the user gave', async () => {
    const run = await open()
    const { threadStore } = run.runtimeStore
    const { cursor } = (await threadStore.getThread({ scope: THREAD }))!
    // Renaming uses the cursor just read and makes the title the user's own, which a suggestion by
    // the model may not replace.
    await threadStore.renameThread({ expected: cursor, scope: THREAD, title: '我的海报', now: 2000 })
    const { outcome } = await seal(run, await run.call(TITLE, { title: '海报配色' }))
    // The refusal by the thread is itself sealed as the answer. The call does not stay open, and
    // seal does not throw.
    expect(outcome.result).toMatchObject({ status: 'rejected', reasonCode: 'THREAD_NOT_ELIGIBLE' })
    expect(await threadStore.getThread({ scope: THREAD })).toMatchObject({ title: '我的海报' })
  })

  it('takes its commit up again after a crash before it was sealed', async () => {
    const run = await open()
    const identity = await run.call(PROMPT, { kind: 'prompt', content: '一片海' })
    const { threadStore } = run.runtimeStore
    // Does the real write and fails afterwards, which leaves the state of a crash between the
    // commit to the thread and the sealing of the outcome.
    const appendPresentationArtifact: typeof threadStore.appendPresentationArtifact = async (input) => {
      await threadStore.appendPresentationArtifact(input)
      // This error is not the store's I/O failure, so commit does not look the artifact up but
      // throws at once.
      throw new Error('the process has ended')
    }
    const runtimeStore = { ...run.runtimeStore, threadStore: { ...threadStore, appendPresentationArtifact } }
    await expect(seal({ ...run, runtimeStore }, identity)).rejects.toThrow('the process has ended')
    // The second try uses the real store and finds the prompt already in the thread, yet has to
    // report the same success.
    expect((await seal(run, identity)).outcome.result).toMatchObject({ status: 'succeeded' })
    // The prompt stands in the thread once: a second append would have left one message more.
    expect((await threadStore.readMessages({ scope: THREAD, limit: 9 })).items).toHaveLength(2)
  })

  it('is answered also when the clock was set back before its run', async () => {
    let time = 2000
    const run = await openToolRun([retainedFamily], undefined, { clock: () => time })
    const identity = await run.call(PROMPT, { kind: 'prompt', content: '一片海' })
    // The clock now lies before the run was created. The fold refuses an outcome older than its
    // run, so the answer is expected at 1000 and not at 500.
    time = 500
    expect((await seal(run, identity)).outcome).toMatchObject({ sealedAt: 1000, result: { status: 'succeeded' } })
  })

  it('is never one of another tool', async () => {
    const run = await open()
    // The run accepts this call like the others, but its tool is not among those in NAMES.
    await expect(seal(run, await run.call('tessary_canvas_query_nodes', {}))).rejects.toThrow('is not answered here')
  })
})

describe('a record that the main process would not have written is refused', () => {
  const KIND = 'provider-process-tool-retained-outcome-v2'
  // Appends whatever payload, kind and time it is given, without preparing or sealing anything.
  // What refuses the records below is thus the checking of the record and not the operation that
  // normally writes it.
  const forger: RecordFamily = {
    operations: ({ appendCurrent, withCurrent }) => ({
      forge: (input) =>
        withCurrent(REQUEST.scope, REQUEST.requestId, async (routed) => {
          const { at, kind, payload } = input as {
            readonly at: number
            readonly kind: string
            readonly payload: object
          }
          return appendCurrent(routed, kind, payload, at)
        }),
    }),
  }
  const openForged = async () => {
    const run = await openToolRun([retainedFamily, forger])
    return { run, identity: await run.call(TITLE, { title: '海报配色' }) }
  }
  type Outcome = ReturnType<typeof sealOutcome>

  // The first row keeps the old digest over a changed title; the second has a correct digest over
  // an answer that the tool would never give. The third falls below the lowest request sequence.
  // The optional number moves the time of the record: 1 sets it one past the sealed time, while -1
  // is a mark for 999, equal to the forged outcome, so that only the rule about the run's creation
  // is broken.
  it.each<[string, (outcome: Outcome) => object, number?]>([
    ['IDENTITY_CONFLICT', (outcome) => ({ ...outcome, result: { ...outcome.result, title: '另一个名字' } })],
    ['IDENTITY_CONFLICT', ({ preparation, sealedAt }) => sealOutcome(preparation, { status: 'failed' }, sealedAt)],
    ['INVALID', (outcome) => ({ ...outcome, preparation: { ...outcome.preparation, requestSequence: 0 } })],
    ['TAIL_INVALID', (outcome) => outcome, 1],
    ['TAIL_INVALID', ({ preparation, result }) => sealOutcome(preparation, result, 999), -1],
  ])('%s, case %#', async (fault, change, shift = 0) => {
    const { identity, run: first } = await openForged()
    // The outcome comes from a real seal in a first run, so each row differs from a valid one just
    // by its own change.
    const { outcome } = (await seal(first, identity)) as unknown as { readonly outcome: Outcome }
    // The same steps at the same times: this run would take the other's answer.
    const { run } = await openForged()
    const forged = change(outcome)
    const at = shift === -1 ? 999 : outcome.sealedAt + shift
    const append = (given: object, time = at) => run.store.forge!({ kind: KIND, payload: { outcome: given }, at: time })
    await expect(append(forged)).rejects.toThrow(`ASSISTANT_PROVIDER_PROCESS_RUN_STORE_${fault}`)
    // The untouched outcome is taken by the same run afterwards. This shows that the change was
    // the cause of the refusal and that the refused record left nothing behind.
    expect(await append(outcome, outcome.sealedAt)).toMatchObject({ tools: [{ owner: { state: 'retained-sealed' } }] })
    // A second record of the same outcome is an error here, whereas the store's own operation
    // would answer it as a replay.
    await expect(append(outcome, outcome.sealedAt)).rejects.toThrow('TAIL_INVALID')
  })
})

// Folding works each stored answer out again, so a changed wording or rule shows up here as a
// journal that can no longer be read. The journal holds five calls, the last of them rejected, and
// all five were submitted.
it('still reads the journals of answers of the main process', async () => {
  const store = openRecorded('retained', { families: [retainedFamily] })
  expect(await store.read(REQUEST)).toMatchObject({
    status: 'ok',
    state: {
      tools: ['succeeded', 'succeeded', 'succeeded', 'succeeded', 'rejected'].map((executionState) => ({
        executionState,
        submissionState: 'submitted',
      })),
    },
  })
})
