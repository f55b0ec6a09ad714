import { writeSync } from 'node:fs'
import type { ManagedCanvasRecord } from '#shared/bridge/personal-canvases.ts'
import { OPERATIONS } from './crash-operations.ts'
import { createTestStorage, interceptingChanges, withoutFlushes } from './testing.ts'

// The process that crash.test.ts runs: it prints each durable step of one operation, and kills itself at the last
// moment before a step that it is not allowed. That step's file then lies there under its temporary name.

export interface Order {
  readonly operation: string
  readonly folder: string
  readonly canvas: ManagedCanvasRecord
  readonly allowed: number
}

const { operation, folder, canvas, allowed } = JSON.parse(process.argv[2]!) as Order
const storage = createTestStorage(folder)
const die = () => process.kill(process.pid, 'SIGKILL')
let stepsDone = 0

function takeStep(step: string | null, change: () => unknown): unknown {
  if (!step) return change()
  if (stepsDone === allowed) die()
  const outcome = change()
  stepsDone += 1
  writeSync(process.stdout.fd, `${step}\n`)
  return outcome
}

await withoutFlushes()
await interceptingChanges(takeStep, () => OPERATIONS[operation]!.run(storage, canvas))
die()
