import { expect, it, vi } from 'vitest'
import type { ActionSource } from '#pages/assistant/cloud-actions/driver.ts'
import type { SaveState } from '../stage/autosave.ts'
import { createStore } from '#shared/kit/store.ts'
import { saveWithoutDelay } from '../stage/prompt-saves.ts'
import { createConversation } from './conversation/conversation.ts'
import { CANVAS_SCOPE, createStandInRuntime, openThread, runProjection } from './testing/stand-in-runtime.ts'
import { createThreadWatch } from './thread-watch.ts'

const pendingAction = { schema: 'assistant-provider-canvas-tool-reference-v2' } as never

async function openWatch(protocol?: 'main-harness-v1') {
  const runtime = createStandInRuntime({
    threads: {
      shown: openThread('shown', { updatedAt: 3 }),
      other: openThread('other', { updatedAt: 2, activeRunId: 'r1', runIds: ['r1'] }),
    },
    runs: { r1: runProjection('r1', { status: 'executing' }) },
  })
  const { port } = runtime
  const bridge = {
    onAssistantRuntimeProjection: port.onAssistantRuntimeProjection,
    assistantRuntimeCommand: (async (command) => {
      const answer = (await port.assistantRuntimeCommand(command)) as never as { projection: { runs: object } }
      // Takes the protocol off each run and puts in the one the test wants. Without an argument
      // nothing is spread in, so the runs carry no runtimeProtocol at all.
      const runs = Object.entries(answer.projection.runs).map(([runId, { runtimeProtocol: _loop, ...detail }]) => [
        runId,
        { ...detail, ...(protocol && { runtimeProtocol: protocol }) },
      ])
      return { ...answer, projection: { ...answer.projection, runs: Object.fromEntries(runs) } }
    }) as typeof port.assistantRuntimeCommand,
  }
  const conversation = createConversation({ port })
  const seen: ActionSource[] = []
  // Resolves at once, so the watch's retries cost the test no real time.
  const wait = async () => {}
  const watch = createThreadWatch({ bridge, conversation, onThread: (source) => seen.push(source), wait })
  conversation.show({
    scope: CANVAS_SCOPE,
    scopeKey: 'workflow-1',
    describe: () => [],
    listIds: () => [],
    selectedIds: () => [],
    summarize: () => ({}),
    revealNode() {},
  })
  await vi.waitFor(() => expect(conversation.getSnapshot().phase).toBe('ready'))
  watch.follow()
  await vi.waitFor(() => expect(seen).toHaveLength(1))
  const reads = () => runtime.commands.filter(({ type }) => type === 'read-thread').length
  return { runtime, seen, watch, reads }
}

it('hears of an action in a thread that the panel does not show, also when that cannot be read at once', async () => {
  const { runtime, seen, watch } = await openWatch()
  expect(watch.hasOpenRun()).toBe(true)
  let failures = 0
  // Reads 1 and 2 answer 'unavailable' and read 3 goes through. The run changes just once, so the
  // report can arrive only if the watch reads again by itself.
  runtime.on('read-thread', () => ((failures += 1) < 3 ? 'unavailable' : undefined))
  runtime.changeRun('other', 'r1', { pendingAction })
  await vi.waitFor(() => expect(seen.at(-1)).toMatchObject({ scope: { threadId: 'other' }, runs: [{ pendingAction }] }))
  runtime.changeRun('other', 'r1', { status: 'succeeded' })
  await vi.waitFor(() => expect(watch.hasOpenRun()).toBe(false))
  watch.stop()
})

it('reads nothing for a task that reaches the canvas by itself', async () => {
  const { reads, runtime, seen, watch } = await openWatch('main-harness-v1')
  expect([watch.hasOpenRun(), seen[0]!.runs]).toEqual([false, []])
  const before = reads()
  runtime.changeRun('other', 'r1', { goalRevision: 2 })
  // That nothing is read cannot be polled for, so the test gives a wrong read time to show up.
  await new Promise((resolve) => setTimeout(resolve, 10))
  expect(reads()).toBe(before)
})

it('a change is saved at once while a cloud run is open, and what follows it soon after', async () => {
  const state = createStore<SaveState>({ status: 'saved' })
  const save = vi.fn(async () => {
    state.set({ status: 'saved' })
    return true
  })
  let isNeeded = false
  const saves = saveWithoutDelay(
    { ...state, save },
    () => isNeeded,
    async () => {},
  )
  state.set({ status: 'unsaved' })
  await new Promise((resolve) => setTimeout(resolve, 10))
  expect(save).not.toHaveBeenCalled()
  isNeeded = true
  // Setting the flag notifies nobody; check makes saves look at it again and pick up the change
  // that is already waiting.
  saves.check()
  await vi.waitFor(() => expect(save).toHaveBeenCalledTimes(1))
  // This change comes while the flag is on, so the store's own notice is enough and no second
  // check is called.
  state.set({ status: 'unsaved' })
  await vi.waitFor(() => expect(save).toHaveBeenCalledTimes(2))
  saves.stop()
})
