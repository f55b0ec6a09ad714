/*
 * Times the strict readers on a list of 2,500 nested records and sets the result beside plain
 * parsing of the same JSON. `readItem` combines the readers so that each item passes through key
 * checks, patterns, a time round trip and text bounds.
 */
import { type Benchmark, medianTime } from './benchmark.ts'
import { exactRecord, finiteNumber, hex64, id, isoTime, list, oneOf, refuse, text } from './records.ts'

const ROUNDS = 31
const fail = refuse('BENCHMARK_RECORD_INVALID')

function readItem(value: unknown) {
  const item = exactRecord(value, ['id', 'kind', 'position', 'digest', 'createdAt', 'text'], fail)
  const { x, y } = exactRecord(item.position, ['x', 'y'], fail)
  return Object.freeze({
    id: id(item.id, fail),
    kind: oneOf(item.kind, ['image', 'text'], fail),
    position: Object.freeze({ x: finiteNumber(x, {}, fail), y: finiteNumber(y, {}, fail) }),
    digest: hex64(item.digest, fail),
    createdAt: isoTime(item.createdAt, fail),
    text: text(item.text, { maxBytes: 4096, noControls: true }, fail),
  })
}

const benchmark: Benchmark = async () => {
  // Every item must be valid, since one refusal would end the run. Index 255, for example, gets a
  // digest of 62 zeros and 'ff'. The texts are far below a third of 4096 units, so `text` accepts
  // them without counting bytes.
  const items = Array.from({ length: 2_500 }, (_, index) => ({
    id: `node-${index}`,
    kind: 'text',
    position: { x: index * 1.5, y: index % 700 },
    digest: index.toString(16).padStart(64, '0'),
    createdAt: new Date(index * 60_000).toISOString(),
    text: `第 ${index} 场：${'rain on the harbour at night, '.repeat(7)}`,
  }))
  const json = JSON.stringify(items)
  // Parsed once, outside the timed function, so that the first figure holds reading alone. The
  // rounds can share this value because the readers build new objects and leave it unchanged.
  const parsed: unknown = JSON.parse(json)
  const value = await medianTime(ROUNDS, () => list(parsed, {}, readItem, fail))
  const baseline = await medianTime(ROUNDS, () => JSON.parse(json))
  return [{ name: 'strict reading of a 1 MB record, against parsing it', value, baseline, limit: 6 }]
}

export default benchmark
