/*
 * Measures two costs of the diagnostics in a temporary folder: the processor time that watching
 * adds to storing a long answer, and the longest stall after an event is added to a timeline that
 * was filled beforehand. The first part stores the same answer bare and watched in alternating
 * rounds. The second fills one canvas timeline, then records one more event per round and watches
 * for stalls. Both report medians, so one slow round does not decide the result.
 */
import { mkdtempSync, realpathSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type Benchmark, longestStall, median } from '#shared/kit/benchmark.ts'
import { pause } from '#shared/kit/waiting.ts'
import { GENESIS_CURSOR } from '#main/platform/files/journal-records.ts'
import { createJournal } from '#main/platform/files/journal.ts'
import { createLedgerAccess } from '../ledger/safe-ledger.ts'
import { createGenerationDiagnosticTurns } from '../writes/write-turns.ts'
import { createAssistantDiagnosticsMain } from './assistant-diagnostics.ts'
import type { TimelineInput } from './types.ts'

const ROUNDS = 9
const APPENDS = 100
const DELTAS_IN_APPEND = 30
const STALL_LIMIT_MS = 50
const RUNS = 50

/** The words of an answer of 3,000 pieces, as the model session stores them. */
function eventOf(append: number): string {
  // Sequences run on across appends: with 30 pieces each, append 0 holds 0 to 29 and append 2
  // starts at 60. The 100 appends together give the 3,000 pieces.
  const records = Array.from({ length: DELTAS_IN_APPEND }, (_, index) => ({
    bytes: 120,
    publicReplyEvent: { payload: { text: 'sea ' }, sequence: append * DELTAS_IN_APPEND + index, type: 'answer_delta' },
    sequence: append * DELTAS_IN_APPEND + index,
    sha256: 'a'.repeat(64),
    terminal: null,
  }))
  return JSON.stringify({ localTurnId: 'turn', records, type: 'stream-events' })
}

const benchmark: Benchmark = async () => {
  // The temporary folder can itself be reached through a symbolic link, as on macOS, so its real
  // path is used from here on.
  const base = realpathSync.native(mkdtempSync(join(tmpdir(), 'tessary-bench-')))
  const settings = { cloud: {}, developerDiagnosticsEnabled: false, developerDiagnosticsRetainCount: 100 }
  const readSettings = () => settings as never
  const diagnostics = createAssistantDiagnosticsMain({
    openLedger: createLedgerAccess(),
    turns: createGenerationDiagnosticTurns(),
    settings: { readSettingsFromDisk: readSettings, readStoredSettingsFromDisk: readSettings },
    storage: { currentContextForSender: () => null },
    allowLoopback: false,
  })
  const binding = { ownerRootPath: base, canvasId: 'canvas' } as never

  /** Only what stores the answer: the rest of a turn would hide the cost of watching it. */
  async function answer(round: string, isWatched: boolean): Promise<number> {
    const location = { journal: 'events', store: 'run', scopeDigest: 'a'.repeat(64) } as const
    const journal = createJournal({ ownedRoot: base, relativeDirectory: round, ...location })
    // Each append must name the cursor that the one before it returned. Every round has a
    // directory of its own, so each begins again at the genesis cursor.
    let expected = GENESIS_CURSOR
    // Processor time is taken instead of elapsed time, so waiting for the disk does not count. It
    // covers the whole process, including work the watcher does outside the awaited call.
    const before = process.cpuUsage()
    for (let index = 0; index < APPENDS; index += 1) {
      const input = { scope: { runId: round }, eventJson: eventOf(index) }
      const append = async () => {
        const payload = { eventJson: input.eventJson }
        expected = (await journal.append({ expected, kind: 'session', payload, occurredAt: index + 1 })).cursor
        return { duplicate: false, state: {} }
      }
      const call = { store: 'runStore', method: 'appendHarnessModelSession', input, binding } as const
      await (isWatched ? diagnostics.watch.observeStore(call, append) : append())
    }
    const { user, system } = process.cpuUsage(before)
    // cpuUsage counts in microseconds; the division gives milliseconds.
    return (user + system) / 1_000
  }

  try {
    const [bare, watched]: [number[], number[]] = [[], []]
    for (let round = 0; round < ROUNDS; round += 1) {
      // Bare and watched rounds alternate, so a machine that slows down or warms up meanwhile
      // affects both sides alike.
      bare.push(await answer(`bare-${round}`, false))
      watched.push(await answer(`watched-${round}`, true))
    }
    const authority = { rootPath: base, workflowId: 'canvas', expectedRootIdentity: undefined as never }
    const change: TimelineInput = { stage: 'canvas-change', status: 'completed', source: 'user' }
    const nodeIds = Array.from({ length: 32 }, (_, index) => `node-${index}`)
    // Fills the timeline: 50 calls of 32 events make 1,600 canvas events, well above the 512 that
    // MAX_CANVAS_EVENTS allows, each with the full 32 nodes.
    for (let run = 0; run < RUNS; run += 1) {
      diagnostics.recordCanvas(
        authority,
        Array.from({ length: 32 }, () => ({ ...change, nodeIds })),
      )
      diagnostics.flush()
    }
    const stalls: number[] = []
    for (let round = 0; round < ROUNDS; round += 1) {
      diagnostics.recordCanvas(authority, [{ ...change, nodeIds }])
      // There is no flush before this, since that would get the writing done before the measuring
      // starts.
      stalls.push(await longestStall(() => pause(1_500)))
    }
    return [
      {
        name: 'timeline: storing an answer of 3,000 pieces, watched',
        value: median(watched),
        baseline: median(bare),
        limit: 1.1,
      },
      {
        name: 'timeline: longest pause for writing a full one',
        value: median(stalls),
        baseline: STALL_LIMIT_MS,
        limit: 1,
      },
    ]
  } finally {
    // What is still pending is flushed while the folder exists; only then is the folder removed.
    diagnostics.flush()
    rmSync(base, { recursive: true, force: true })
  }
}

export default benchmark
