/*
 * Times captureCanvas on a canvas of 2,000 nodes against one of 200 and hands over both medians
 * with a limit.
 */
import { testCanvasHost } from '#pages/assistant/gateway/testing.ts'
import { testEdge, testNode } from '#shared/canvas/testing.ts'
import { type Benchmark, medianTime } from '#shared/kit/benchmark.ts'
import { captureCanvas } from './canvas-capture.ts'

const ROUNDS = 9

function openCanvas(count: number) {
  // Fifty nodes to a row: index 53 gives column 3 and row 1, so x 2700 and y 700.
  const nodes = Array.from({ length: count }, (_, index) =>
    testNode('text', `node-${index}`, {
      x: (index % 50) * 900,
      y: Math.floor(index / 50) * 700,
      data: { text: `第 ${index} 场：${'雨夜的港口，'.repeat(20)}` },
    }),
  )
  // slice(1) shifts the index, so node-1 arrives with index 0 and is joined to node-0.
  return testCanvasHost({ nodes, edges: nodes.slice(1).map(({ id }, index) => testEdge(`node-${index}`, id)) })
}

const benchmark: Benchmark = async () => {
  const [small, large] = [openCanvas(200), openCanvas(2000)]
  const baseline = await medianTime(ROUNDS, () => captureCanvas(small))
  const value = await medianTime(ROUNDS, () => captureCanvas(large))
  return [{ name: 'reading a canvas of 2,000 nodes, page and main process, against 200', value, baseline, limit: 12 }]
}

export default benchmark
