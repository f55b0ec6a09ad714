/*
 * Compares the cost of digest on a large record with a plain SHA-256 over its JSON.stringify text.
 */
import { sha256 } from '#primitives'
import { type Benchmark, medianTime } from './benchmark.ts'
import { digest, frozenJsonClone } from './canonical-json.ts'

/**
 * Odd, so the median has 15 samples on either side.
 */
const ROUNDS = 31

/** Just under 1 MB of small nested records. */
function largeRecord() {
  const items = Array.from({ length: 5_000 }, (_, index) => ({
    id: `node-${index}`,
    position: { x: index * 1.5, y: index % 700 },
    tags: ['scene', 'night'],
    text: `第 ${index} 场：${'rain on the harbour at night, '.repeat(3)}`,
  }))
  return { version: 1, items }
}

const benchmark: Benchmark = async () => {
  const record = largeRecord()
  const frozen = frozenJsonClone(record)
  const baseline = await medianTime(ROUNDS, () => sha256(JSON.stringify(record)))
  // The fresh record is not frozen, so each round validates and writes it anew. The frozen copy's
  // text is cached in the first round, leaving mostly the hashing.
  const timeOf = (value: unknown) => medianTime(ROUNDS, () => digest('benchmark', value))
  return [
    { name: 'digest of a fresh 1 MB record', value: await timeOf(record), baseline, limit: 8 },
    { name: 'digest of a frozen 1 MB record, asked again', value: await timeOf(frozen), baseline, limit: 1 },
  ]
}

export default benchmark
