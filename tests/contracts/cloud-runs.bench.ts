/*
 * Measures what a long streamed answer costs the application's process. A live run writes its
 * journals first; their contents are then written again without the run around them, which gives
 * the baseline for CPU time. A last pass reads the finished run from a copied folder. The order
 * matters, since the second and third measurements need what the first has left on disk.
 */
import { cpSync, mkdtempSync, readdirSync, readFileSync, realpathSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import type { ExecutionBridge } from '#main/assistant/cloud-agent/runtime/tool-calls.ts'
import { RUN } from '#main/assistant/records/runs/testing.ts'
import { createAssistantProviderStreamJournal } from '#main/assistant/records/streams/stream-journal.ts'
import { createJournal, type RuntimeJournal } from '#main/platform/files/journal.ts'
import { GENESIS_CURSOR, type JournalRecord } from '#main/platform/files/journal-records.ts'
import type { BoundProviderStreamEvent } from '#shared/assistant/provider/stream-binding.ts'
import type { Benchmark } from '#shared/kit/benchmark.ts'
import { scopeDigest } from '#shared/kit/runtime-scopes.ts'
import { openCloudStores, openCloudTask } from './cloud-task.ts'
import { signInBeside } from './service-beside.ts'

/**
 * One event for each piece of the scripted answer.
 */
const EVENTS = 2_000
/** Between two events of the model. */
const PAUSE_MS = 5
/**
 * The scripted answer calls no tool, so these are there for the type.
 */
const NO_TOOLS: ExecutionBridge = { execute: async () => ({}), canResumeExecuting: () => false }

interface Course {
  readonly ms: number
  readonly cpuMs: number
  readonly longestPauseMs: number
}

/**
 * Times the work by wall clock, by CPU and by the longest delay of the event loop. CPU usage comes
 * in microseconds and the delay in nanoseconds, hence the two divisors.
 */
async function measure(work: () => Promise<unknown>): Promise<Course> {
  const delay = monitorEventLoopDelay({ resolution: 5 })
  const before = process.cpuUsage()
  const began = performance.now()
  delay.enable()
  await work()
  delay.disable()
  const ms = performance.now() - began
  const { user, system } = process.cpuUsage(before)
  return { ms, cpuMs: (user + system) / 1_000, longestPauseMs: delay.max / 1_000_000 }
}

/** Records that were written together. */
function batchesOf(records: readonly JournalRecord[]): readonly (readonly JournalRecord[])[] {
  const batches: JournalRecord[][] = []
  for (const record of records) {
    const last = batches.at(-1)
    // Neighbours belong together when time and kind are equal. Two records of kind a at time 10
    // followed by one of kind b at 10 make two batches.
    const isNext = last?.[0]!.occurredAt === record.occurredAt && last[0]!.kind === record.kind
    if (isNext) last.push(record)
    else batches.push([record])
  }
  return batches
}

const OWNER = scopeDigest(RUN)
const journalIn = (ownedRoot: string, relativeDirectory: string, journal: string): RuntimeJournal =>
  createJournal({
    ownedRoot,
    relativeDirectory: `${relativeDirectory}/${OWNER}`,
    journal,
    store: 'run',
    scopeDigest: OWNER,
  })

/** All that the run has written, in the same portions, with a read before each. What is counted is also read back. */
async function openBare(rootDirectory: string, bareRoot: string) {
  // Everything up to the returned function is preparation: measure receives that function, so
  // reading and parsing the sources is not counted.
  const counted = batchesOf(await journalIn(rootDirectory, 'provider-process-runs', 'provider-process-run').readAll())
  const shown = await journalIn(join(rootDirectory, 'runtime'), 'runs', 'events').readAll()
  const [folder] = readdirSync(join(rootDirectory, 'streams'))
  const stream = readFileSync(join(rootDirectory, 'streams', folder!), 'utf8')
    .trimEnd()
    .split('\n')
  const events = stream.map((line) => JSON.parse(line) as BoundProviderStreamEvent)

  const counting = journalIn(bareRoot, 'counted', 'provider-process-run')
  async function copy(journal: RuntimeJournal, portions: readonly (readonly JournalRecord[])[]): Promise<void> {
    let expected = GENESIS_CURSOR
    for (const portion of portions) {
      await journal.readAll()
      const entries = portion.map(({ kind, payload, occurredAt }) => ({ kind, payload, occurredAt }))
      // Each append names the cursor that the one before returned, starting from the genesis
      // cursor, so the portions have to be written in order.
      expected = (await journal.appendMany({ expected, entries })).cursor
      if (journal === counting) await journal.readAll()
    }
  }
  return async () => {
    const journal = createAssistantProviderStreamJournal({ rootDirectory: join(bareRoot, 'streams') })
    let next = 0
    // Portions of accepted events tell how many stream events were written at once. With a first
    // portion of three, events 0 to 2 are appended and next becomes 3; the slice reads its start
    // before next is raised.
    for (const portion of counted.filter(([first]) => first!.kind === 'provider-process-event-accepted')) {
      journal.read(events[0]!)
      journal.append(...events.slice(next, (next += portion.length)))
      journal.read(events[0]!)
    }
    await copy(counting, counted)
    await copy(journalIn(bareRoot, 'shown', 'events'), batchesOf(shown))
  }
}

const benchmark: Benchmark = async () => {
  // Resolves links in the temporary path, so that paths built on it are real ones.
  const base = realpathSync.native(mkdtempSync(join(tmpdir(), 'tessary-bench-')))
  const { service, control, settings } = await signInBeside(base)
  try {
    const account = () => ({ ...settings.readSettingsFromDisk().cloud, baseUrl: service.baseUrl })
    const rootDirectory = join(base, 'canvas')
    const { startProcess } = await openCloudTask({ rootDirectory, account })
    // The text has four characters for each event and is cut into pieces of four, giving 2,000
    // pieces. Their pauses alone add up to 10,000 ms, the baseline for the wall time.
    await control.script([{ answer: 'sea '.repeat(EVENTS), pieceLength: 4, pauseMs: PAUSE_MS }])
    const live = await measure(startProcess(NO_TOOLS).run)
    const bare = await measure(await openBare(rootDirectory, join(base, 'bare')))
    // Under another path nothing of it is known: as after a start of the application.
    const copied = join(base, 'copy')
    cpSync(rootDirectory, copied, { recursive: true })
    // The run is finished by now, so this measures reading it back and not a second answer.
    const again = await measure(startProcess(NO_TOOLS, () => openCloudStores(copied)).run)
    const name = `cloud run: an answer of ${EVENTS} events`
    const pause = { baseline: 100, limit: 1 }
    return [
      { name: `${name}, against its journals alone`, value: live.cpuMs, baseline: bare.cpuMs, limit: 3 },
      { name: `${name}, until it can be read whole`, value: live.ms, baseline: EVENTS * PAUSE_MS, limit: 2 },
      { name: `${name}: longest pause of the main process`, value: live.longestPauseMs, ...pause },
      { name: `${name}, read after a start: longest pause`, value: again.longestPauseMs, ...pause },
    ]
  } finally {
    // The service is stopped before its folder is removed, also when a measurement throws.
    await service.stop()
    rmSync(base, { recursive: true, force: true })
  }
}

export default benchmark
