/*
 * Measures typing in the image prompt on a small and a large canvas, with a real DOM and
 * synchronous React commits. Each run builds a workspace, types through the browser's own editing
 * command, flushes the draft to the node and tears everything down.
 */
import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { median, medianTime, type Benchmark } from '#shared/kit/benchmark.ts'
import { testEdge, testNode } from '#shared/canvas/testing.ts'
import { testImageEditor } from './testing.tsx'

const SENTENCE = '黄昏的海边，一位少女回头望向远处的灯塔，'.repeat(2)

/** The time of one key in sentences that are each written to the node at their end, and the time of that write. */
async function measureTyping(nodeCount: number) {
  const others = Array.from({ length: nodeCount - 1 }, (_, index) =>
    testNode('material', `m${index}`, { x: index * 600 }),
  )
  const target = testNode('image', 'target', { data: { modelId: 'model', specId: '1k' } })
  // Both canvas sizes get the same four references, so the runs differ only in the number of
  // unconnected nodes.
  const edges = others.slice(0, 4).map(({ id }) => testEdge(id, 'target'))
  const { workspace, element } = testImageEditor({ nodes: [...others, target], edges }, 'target')
  const container = document.body.appendChild(document.createElement('div'))
  workspace.rootRef.current = container
  container.style.cssText = 'position: fixed; inset: 0'
  const root = createRoot(container)
  flushSync(() => root.render(element))
  const prompt = container.querySelector<HTMLElement>('[role="textbox"]')!
  prompt.focus()

  const writes: number[] = []
  const sentence = await medianTime(15, async () => {
    for (const character of SENTENCE) {
      document.execCommand('insertText', false, character)
      // Lets queued microtasks run before React is flushed, so that the work a key sets off is
      // counted with that key.
      await Promise.resolve()
      flushSync(() => {})
    }
    writes.push(await medianTime(1, () => flushSync(workspace.draftFlush.flush)))
  })
  const written = workspace.generation.image.getNode('target')?.data.prompt
  root.unmount()
  container.remove()
  workspace.owned.dispose()
  // Guards against timing an editor that ignored the keys. It comes after the teardown, so a
  // failure leaves no container behind.
  if (written !== SENTENCE.repeat(15)) throw new Error('The typed text did not reach the node')
  // The sentence has 40 characters and its time includes the write at the end, so a run of 80 ms
  // counts as 2 ms a key.
  return { key: sentence / SENTENCE.length, write: median(writes) }
}

const benchmark: Benchmark = async () => {
  // The first run is thrown away; it warms up the code so that the small canvas does not bear that
  // cost.
  await measureTyping(10)
  const [small, large] = [await measureTyping(10), await measureTyping(5000)]
  return [
    { name: 'a key in the prompt, 5,000 nodes against 10', value: large.key, baseline: small.key, limit: 1.5 },
    { name: 'the write after a pause on 5,000 nodes against one frame', value: large.write, baseline: 16, limit: 1 },
  ]
}
export default benchmark
