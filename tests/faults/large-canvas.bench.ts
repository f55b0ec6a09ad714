/*
 * Measures how long the real main process stalls while a scripted assistant edits a canvas of a
 * thousand text nodes. Both cases take the same path: build and open the application, fill and
 * save a canvas, send one message, wait for the run to end and read the longest pause. They differ
 * in the tool calls of the script, the environment and the length of each text. A measurement
 * counts only if the run succeeded and the first node really changed.
 */
import type { ScriptedTurn } from '#service/model-turns/scripted-driver.ts'
import { testNode } from '#shared/canvas/testing.ts'
import type { Benchmark } from '#shared/kit/benchmark.ts'
import { openHeadless } from '../support/headless/application.ts'
import { buildHeadlessProgram } from '../support/headless/build.ts'
import { addProject, seatAssistant, signIn } from '../support/headless/user.ts'
import { until } from '../support/until.ts'

const QUERY = 'tessary_canvas_query_nodes'
/**
 * Node references and digests do not exist until the canvas does, so the script names a tool and a
 * path into its result instead.
 */
const seen = (path: string) => ({ $result: QUERY, path })
const FIRST = { nodeRef: seen('descriptors.0.nodeRef'), snapshotDigest: seen('snapshotDigest') }
const ADDITION = { nodeDigest: seen('descriptors.0.nodeDigest'), operation: 'append-text', content: '。' }
const FIRST_CHANGE = [
  { calls: [{ name: QUERY, arguments: { limit: 8, order: 'canvas-order' } }] },
  { calls: [{ name: 'tessary_canvas_read_node_details', arguments: FIRST }] },
  { calls: [{ name: 'tessary_canvas_update_node', arguments: { ...FIRST, ...ADDITION } }] },
  { answer: '好了。' },
]

const FOUND = { $result: 'canvas_find_nodes', path: 'nodes.0.nodeRef' }
const SEARCH_AND_CHANGES = [
  { calls: [{ name: 'canvas_find_nodes', arguments: { kind: 'text' } }] },
  { calls: [{ name: 'canvas_append_text', arguments: { nodeRef: FOUND, text: '。' } }] },
  { calls: [{ name: 'canvas_create_draft', arguments: { kind: 'text', title: '新', content: '海' } }] },
  { answer: '好了。' },
]

/**
 * Text makes up most of the size: 1,000 nodes of 550 letters are 550,000 characters, and of 6,900
 * letters 6.9 million.
 */
const NODES = 1_000

interface Task {
  readonly script: readonly ScriptedTurn[]
  readonly env?: NodeJS.ProcessEnv
  readonly text: string
}

/** The longest pause of the real main process, while the assistant reads and changes a canvas for the first time. */
async function changeCanvas({ env = {}, script, text }: Task): Promise<number> {
  // Ends run from front to back. Later ones are put in front, so what the application registers
  // ends before the program it runs from is removed.
  const ends: (() => unknown)[] = []
  try {
    const { program, remove } = await buildHeadlessProgram()
    ends.push(remove)
    const app = await openHeadless({ env }, { program, atEnd: (end) => void ends.unshift(end) })
    await signIn(app)
    const canvas = await addProject(app)
    const { autosave, session } = canvas
    for (let index = 0; index < NODES; index += 1) {
      session.insertDraftNode(testNode('text', `node-${index}`, { x: index * 500, data: { text } }))
    }
    await seatAssistant(app, canvas)
    await autosave.save()
    app.service.script(script)
    // This reading is dropped, and the second one, taken after the run, is the result.
    await app.longestPause()
    const { conversation, sending } = app.page.assistant
    sending.type('给第一段加上句号')
    await sending.send()
    const run = await until('the end of the run', () => {
      const { runs, thread } = conversation.getSnapshot()
      // Until there is a thread with a run the lookup gives undefined, and the wait goes on.
      const last = runs[thread?.runIds.at(-1) ?? '']
      return last && thread?.activeRunId === null && last
    })
    const longest = await app.longestPause()
    const [first] = session.readDraft().nodes
    const isChanged = run.status === 'succeeded' && JSON.stringify(first).includes(`${text}。`)
    // A run that fails early would pause the process very little and look like a good result, so
    // it throws.
    if (!isChanged) throw new Error(`The canvas was not changed: ${run.status}`)
    return longest
  } finally {
    for (const end of ends) await end()
  }
}

/**
 * The values are awaited in order, so the second application starts after the first has ended and
 * they do not disturb each other.
 */
const benchmark: Benchmark = async () => [
  {
    name: 'cloud run: first change of a canvas of 1 MiB, longest pause of the main process',
    value: await changeCanvas({
      env: { TESSARY_ASSISTANT_LOOP: 'off' },
      script: FIRST_CHANGE,
      text: 'a'.repeat(550),
    }),
    baseline: 250,
    limit: 1,
  },
  {
    name: 'assistant: a search and two changes on a canvas of 7 MB, longest pause of the main process',
    value: await changeCanvas({ script: SEARCH_AND_CHANGES, text: 'a'.repeat(6_900) }),
    baseline: 50,
    limit: 1,
  },
]

export default benchmark
