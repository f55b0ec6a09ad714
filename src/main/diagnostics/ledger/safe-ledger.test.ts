/*
 * Runs the ledger on real temporary folders and judges it by its results and by the files it
 * leaves. `ledgerIn` opens a first object, `open` adds others that share its memory of the root,
 * and `reopenProcess` starts with an empty memory, so that everything has to come from the disk
 * again. Between these steps the tests damage, replace, age or remove files. The clock moves on by
 * a second with each reading, so the order of events is certain.
 */
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { describe, expect, it } from 'vitest'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { createSafeGenerationDiagnostics, type RootStates, type SafeLedgerOptions } from './safe-ledger.ts'
import type { SafeGenerationDiagnostics } from './types.ts'

const CANVAS = { workflowId: 'canvas' }
/**
 * A complete and valid event. `fields` comes last, so a case names only what it changes or adds.
 */
const event = (stage: string, fields: object = {}) => ({
  storageKind: 'project',
  workflowId: 'canvas',
  nodeId: 'node',
  generationAttemptId: 'attempt',
  stage,
  status: 'succeeded',
  reasonCode: 'NONE',
  ...fields,
})
const failing = (code: string) => expect.objectContaining({ code: `SAFE_DIAGNOSTICS_${code}` })

/**
 * Without a path each call gets a folder of its own, and with it a key of its own.
 */
function ledgerIn(rootPath = temporaryFolder(), options: Partial<SafeLedgerOptions> = {}) {
  const rootStates: RootStates = new Map()
  let time = 1_000
  // The clock is shared by all objects opened here: the first event is dated 2,000 ms, the next
  // 3,000. `changes` comes last, which lets `reopenProcess` put in an empty map.
  const open = (changes: Partial<SafeLedgerOptions> = {}) =>
    createSafeGenerationDiagnostics({ rootPath, rootStates, now: () => (time += 1_000), ...options, ...changes })
  const ledger = open()
  return { ledger, rootPath, open, reopenProcess: () => open({ rootStates: new Map() }) }
}
const watermarkFileOf = (ledger: SafeGenerationDiagnostics) =>
  join(dirname(ledger.getPartitionPath(CANVAS)), 'high-watermark.json')

describe('an attempt', () => {
  it('is kept stage by stage under references that no id can be read from', () => {
    const { ledger, reopenProcess } = ledgerIn()
    const first = ledger.recordGenerationEvent(event('accepted', { status: 'pending', leaseId: 'lease-1' }))
    expect(first).toMatchObject({ status: 'recorded', highWatermark: 1, event: { sequence: 1 } })
    // This event names no lease, yet the attempt must still have the one from the first event
    // below.
    ledger.recordGenerationEvent(event('failed', { reasonCode: 'SOMETHING_NEW', taskId: 'task-1' }))

    const [attempt] = reopenProcess().readLedger(CANVAS).attempts
    expect(attempt).toMatchObject({
      attemptRef: ledger.refFor('attempt', 'attempt'),
      leaseRef: ledger.refFor('lease', 'lease-1'),
      taskRef: ledger.refFor('task', 'task-1'),
      terminal: true,
      events: [{ stage: 'accepted' }, { stage: 'failed', reasonCode: 'UNKNOWN', sequence: 2 }],
    })
    // The quotes matter: `nodeRef` and the prefix `node_` do belong in the file, while the bare id
    // `"node"` does not.
    expect(readFileSync(ledger.getPartitionPath(CANVAS), 'utf8')).not.toMatch(/lease-1|task-1|"canvas|"node"/)
    // Only the digits are compared, since the prefixes differ anyway. The next line does the same
    // for two roots, whose keys are different.
    expect(ledger.refFor('node', 'attempt').slice(-32)).not.toBe(ledger.refFor('attempt', 'attempt').slice(-32))
    expect(ledgerIn().ledger.refFor('node', 'node')).not.toBe(ledger.refFor('node', 'node'))
  })

  it('takes a repeated stage as the same event, and refuses one that contradicts it', () => {
    const { ledger } = ledgerIn()
    ledger.recordGenerationEvent(event('task-bound', { taskId: 'task' }))
    // The task is missing here and it is still a duplicate: an absent reference contradicts
    // nothing.
    expect(ledger.recordGenerationEvent(event('task-bound'))).toMatchObject({ status: 'duplicate', highWatermark: 1 })
    // The first two differ in the payload, the last two in what the attempt belongs to. Two
    // different checks refuse them with the same code.
    for (const fields of [{ status: 'failed' }, { assetCount: 1 }, { taskId: 'other' }, { nodeId: 'other' }]) {
      expect(() => ledger.recordGenerationEvent(event('task-bound', fields))).toThrow(failing('EVENT_CONFLICT'))
    }
    expect(ledger.getHighWatermark()).toBe(1)
  })

  it.each<[string, object]>([
    ['a video', { mimeFamily: 'video' }],
    ['an unknown member', { prompt: 'a cat' }],
    ['half an asset', { assetCount: 0.5 }],
    ['an unknown stage', { stage: 'painted' }],
    ['an empty id', { taskId: '' }],
  ])('refuses %s', (_what, fields) => {
    const { ledger } = ledgerIn()
    expect(() => ledger.recordGenerationEvent(event('accepted', fields))).toThrow(failing('SCHEMA_INVALID'))
    // The input is checked before the ledger is loaded, so a refusal leaves no file.
    expect(existsSync(ledger.getPartitionPath(CANVAS))).toBe(false)
  })
})

describe('a full ledger', () => {
  const attempt = (generationAttemptId: string, stage: string) => event(stage, { generationAttemptId })

  it('drops the attempt that ended first, and none that still runs', () => {
    const { ledger } = ledgerIn(undefined, { maxAttempts: 2 })
    ledger.recordGenerationEvent(attempt('a', 'accepted'))
    ledger.recordGenerationEvent(attempt('b', 'released'))
    ledger.recordGenerationEvent(attempt('a', 'failed'))
    // Both attempts have ended by now, `b` before `a`, so `c` takes the place of `b`, and `d` then
    // that of `a`. With `c` and `d` still running, nothing can make room for `e`.
    ledger.recordGenerationEvent(attempt('c', 'accepted'))
    ledger.recordGenerationEvent(attempt('d', 'accepted'))
    // The refused event spends a number too: it is the sixth.
    expect(ledger.recordGenerationEvent(attempt('e', 'accepted'))).toEqual({
      recorded: false,
      status: 'dropped-capacity',
      highWatermark: 6,
    })
    const { attempts, ...counts } = ledger.readLedger(CANVAS)
    expect(attempts.map(({ attemptRef }) => attemptRef)).toEqual(['c', 'd'].map((id) => ledger.refFor('attempt', id)))
    // Only the refused `e` is counted. `a` and `b`, which made room, are not.
    expect(counts).toMatchObject({ evidenceTruncated: true, droppedAttemptCount: 1, droppedEventCount: 1 })
  })

  it('never grows beyond what can be read again', () => {
    const { ledger, reopenProcess } = ledgerIn(undefined, { maxBytes: 4_096 })
    // The ended attempts can be evicted and the running ones cannot, so these fill the ledger
    // until events have to be refused.
    for (let index = 0; index < 12; index += 1) {
      ledger.recordGenerationEvent(attempt(`ended ${index}`, 'failed'))
      ledger.recordGenerationEvent(attempt(`running ${index}`, 'accepted'))
    }
    expect(readFileSync(ledger.getPartitionPath(CANVAS)).length).toBeLessThanOrEqual(4_096)
    expect(reopenProcess().readLedger(CANVAS)).toMatchObject({ evidenceTruncated: true })
    // Twice 12 events, each with its number, whether it was kept or only counted.
    expect(reopenProcess().getHighWatermark()).toBe(24)
  })
})

describe('several events at once', () => {
  it('are written together or not at all', () => {
    const { ledger } = ledgerIn()
    ledger.recordGenerationEvents([event('materialized'), event('staged')])
    const written = readFileSync(ledger.getPartitionPath(CANVAS))
    // `sealed` would be accepted alone. The contradiction that follows takes it back along with
    // its number, so bytes and count are as before.
    expect(() =>
      ledger.recordGenerationEvents([event('sealed'), event('staged', { status: 'failed' }), event('released')]),
    ).toThrow(failing('EVENT_CONFLICT'))
    expect([readFileSync(ledger.getPartitionPath(CANVAS)), ledger.getHighWatermark()]).toEqual([written, 2])
    expect(ledger.recordGenerationEvents([event('staged')])).toMatchObject([{ status: 'duplicate' }])
    // Asks the same object, to show that the failed batch left nothing in memory either.
    expect(ledger.readLedger(CANVAS).attempts[0]?.events).toHaveLength(2)
  })

  it('are 1 to 8 of one canvas', () => {
    const { ledger } = ledgerIn()
    const nine = Array.from({ length: 9 }, () => event('sealed'))
    // None, one too many, and two canvases in one batch.
    for (const events of [[], nine, [event('sealed'), event('sealed', { workflowId: 'other' })]]) {
      expect(() => ledger.recordGenerationEvents(events)).toThrow(failing('BATCH_INVALID'))
    }
  })
})

describe('the numbers of a root', () => {
  it('are shared by its ledgers, and go on after the file that keeps them is lost', () => {
    const { ledger, open, reopenProcess } = ledgerIn()
    ledger.recordGenerationEvent(event('accepted'))
    expect(open().recordGenerationEvent(event('accepted', { workflowId: 'other' })).highWatermark).toBe(2)
    expect(ledger.getHighWatermark()).toBe(2)
    // Without this file each ledger is read, and the highest of their numbers, 1 and 2, is where
    // the count goes on.
    rmSync(watermarkFileOf(ledger))
    expect(reopenProcess().getHighWatermark()).toBe(2)
    // The largest whole number that JavaScript counts exactly. A duplicate needs no new number and
    // is still answered, while a new stage is refused.
    writeFileSync(watermarkFileOf(ledger), '{"schemaVersion":1,"highWatermark":9007199254740991}')
    const last = reopenProcess()
    expect(last.recordGenerationEvent(event('accepted'))).toMatchObject({ status: 'duplicate' })
    expect(() => last.recordGenerationEvent(event('sealed'))).toThrow(failing('SEQUENCE_EXHAUSTED'))
  })

  it('are found without a look at ledgers that they cover, so an old damaged one stops no other canvas', () => {
    const { ledger, reopenProcess } = ledgerIn()
    const other = event('accepted', { workflowId: 'other' })
    ledger.recordGenerationEvent(event('accepted'))
    ledger.recordGenerationEvent(other)
    const file = ledger.getPartitionPath(CANVAS)
    const sound = readFileSync(file)
    writeFileSync(file, 'damaged')
    // Dated one second after 1970, so the file counts as older than the watermark and is passed
    // over at opening. Only an event for this very canvas has to read it.
    utimesSync(file, 1, 1)
    expect(reopenProcess().recordGenerationEvent({ ...other, stage: 'sealed' }).highWatermark).toBe(3)
    expect(() => reopenProcess().recordGenerationEvent(event('sealed'))).toThrow(failing('LEDGER_INVALID'))

    // A copy of the folder whose times hide that the ledger is ahead.
    writeFileSync(file, sound)
    utimesSync(file, 1, 1)
    rmSync(ledger.getPartitionPath({ workflowId: 'other' }))
    writeFileSync(watermarkFileOf(ledger), '{"schemaVersion":1,"highWatermark":0}')
    // The search finds 0, since the ledger looks old and the file says so. Loading the ledger then
    // shows its number 1, and the event gets 2 and not 1 again.
    expect(reopenProcess().recordGenerationEvent(event('sealed')).highWatermark).toBe(2)
  })

  it('are never given out twice, so a write that fails after its rename leaves a sound ledger', () => {
    const { ledger, reopenProcess } = ledgerIn()
    ledger.recordGenerationEvent(event('accepted'))
    // The ledger is written first: a folder in the other file's place lets only that write fail.
    const watermarkFile = watermarkFileOf(ledger)
    rmSync(watermarkFile)
    mkdirSync(watermarkFile)
    // Number 2 has reached the ledger by the time the second write fails. The object must remember
    // it as spent, so that `sealed` gets 3.
    expect(() => ledger.recordGenerationEvent(event('submitted'))).toThrow()
    rmSync(watermarkFile, { recursive: true })
    ledger.recordGenerationEvent(event('sealed'))
    const sequences = reopenProcess()
      .readLedger(CANVAS)
      .attempts[0]?.events.map(({ sequence }) => sequence)
    expect(sequences).toEqual([1, 2, 3])
  })
})

describe('what is damaged', () => {
  it('ends the use of a replaced key, and a new object takes it up again', () => {
    const { ledger, open } = ledgerIn()
    const ref = ledger.refFor('node', 'node')
    // The content is the same but the inode is another, and that alone ends the use of the key. A
    // new object reads the same secret and so gives the same references.
    copyFileSync(ledger.secretPath, `${ledger.secretPath}.copy`)
    renameSync(`${ledger.secretPath}.copy`, ledger.secretPath)
    expect(() => ledger.recordGenerationEvent(event('accepted'))).toThrow(failing('SECRET_CHANGED'))
    expect(open().refFor('node', 'node')).toBe(ref)
  })

  it.each<[string, string, (ledger: SafeGenerationDiagnostics) => string]>([
    ['key', 'SECRET_INVALID', ({ secretPath }) => secretPath],
    ['ledger', 'LEDGER_INVALID', (ledger) => ledger.getPartitionPath(CANVAS)],
    ['high watermark', 'LEDGER_INVALID', watermarkFileOf],
  ])('is never overwritten: a damaged %s', (_what, code, fileOf) => {
    const { ledger, reopenProcess } = ledgerIn()
    ledger.recordGenerationEvent(event('accepted'))
    const file = fileOf(ledger)
    // The file is now no older than the watermark, so a damaged ledger is read, and refused, at
    // opening.
    writeFileSync(file, 'damaged')
    expect(reopenProcess).toThrow(failing(code))
    expect(readFileSync(file, 'utf8')).toBe('damaged')
  })

  it('refuses a folder in the place of a ledger, and passes over other files', () => {
    const { ledger, reopenProcess } = ledgerIn()
    const file = ledger.getPartitionPath(CANVAS)
    writeFileSync(join(dirname(file), 'notes.txt'), '')
    expect(reopenProcess().getHighWatermark()).toBe(0)
    // No event was recorded, so the path is still free. The name is that of a ledger, and so the
    // folder cannot be passed over like `notes.txt`.
    mkdirSync(file)
    expect(reopenProcess).toThrow(failing('STORAGE_UNSAFE'))
  })
})

it('makes no root again that was deleted, and writes into no other that took its place', () => {
  const parent = temporaryFolder()
  const rootPath = join(parent, 'canvas')
  mkdirSync(rootPath)
  const { ledger, open } = ledgerIn(rootPath)
  // Moved and not deleted: its inode stays in use, so the folder made below at the same path must
  // get another.
  renameSync(rootPath, join(parent, 'moved'))
  expect(() => ledger.recordGenerationEvent(event('accepted'))).toThrow()
  expect(open).toThrow()
  expect(existsSync(rootPath)).toBe(false)
  mkdirSync(rootPath)
  expect(() => ledger.recordGenerationEvent(event('accepted'))).toThrow()
  // The identity is compared before a folder or a key is made, which is why the new root is still
  // empty at the end.
  expect(() => open({ rootIdentityKey: ledger.rootIdentityKey })).toThrow(failing('ROOT_CHANGED'))
  expect(readdirSync(rootPath)).toEqual([])
})

it('lends its references for one projection only', () => {
  const { ledger } = ledgerIn()
  // Lets the lent function escape on purpose, to call it after the projection has ended.
  const refFor = ledger.withReferenceBatch((lent) => ({ lent, ref: lent('node', 'node') }))
  expect(refFor.ref).toBe(ledger.refFor('node', 'node'))
  expect(() => refFor.lent('node', 'node')).toThrow(failing('BATCH_CLOSED'))
  expect(() => ledger.withReferenceBatch(() => Promise.resolve())).toThrow(failing('BATCH_ASYNC'))
})
