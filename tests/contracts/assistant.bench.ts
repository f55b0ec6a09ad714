/*
 * Measures how long the assistant takes to read a working run, list threads, stream an answer and
 * get from one turn to the next, each beside a baseline taken on the same machine. One application
 * serves the groups of measurements in sequence, and each uses canvases of its own. They share the
 * service's script, so whoever needs an answer clears the script before setting one. For streaming
 * and turns, the baseline comes from reading the run's journal back from disk and doing the same
 * appends again alone.
 */
import { randomUUID } from 'node:crypto'
import { mkdtempSync, realpathSync, rmSync, watch } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import { setTimeout as pause } from 'node:timers/promises'
import { registerAssistant } from '#main/assistant/register.ts'
import { createGenerationPriceCatalog } from '#main/generation/manual/prices/price-catalog.ts'
import { GENESIS_CURSOR, type JournalRecord } from '#main/platform/files/journal-records.ts'
import { createJournal, type RuntimeJournal } from '#main/platform/files/journal.ts'
import type { LoggedRequest } from '#service/control/request-log.ts'
import { ASSISTANT_CHANNELS, ASSISTANT_OWN_CHANNELS } from '#shared/bridge/assistant.ts'
import type { RuntimeAnswer, RuntimeCommand, RuntimeCommandType } from '#shared/bridge/assistant-runtime.ts'
import { type Benchmark, type Figure, median, medianTime } from '#shared/kit/benchmark.ts'
import { type CanvasScope, scopeDigest, type ThreadScope } from '#shared/kit/runtime-scopes.ts'
import type { DesktopSettings } from '#shared/settings/desktop-settings.ts'
import { signInBeside } from './service-beside.ts'

const THREADS = 200
const MESSAGES = 500
const DELTAS = 3_000
/**
 * Ends the reading loop if the run does not succeed. 3,000 pieces with pauses of 10 ms come to
 * about 30 s, so this leaves as much again.
 */
const MAX_STREAM_MS = 60_000

const canvasOf = (canvasId: string): CanvasScope => ({
  workspaceId: 'workspace',
  projectId: 'project',
  canvasId,
  workflowScopeKey: canvasId,
})

/** The application's assistant in this process, and the service in another. */
async function start(base: string) {
  const { service, control, settings, registrar, page, cloud } = await signInBeside(base)
  // Replaces the whole model pool with one cloud model for the assistant. The app id is taken from
  // the settings at each read, so it follows the signed-in session.
  function readSettingsFromDisk(): DesktopSettings {
    const current = settings.readSettingsFromDisk()
    const { appId } = current.cloud
    const model = { appId, modelId: 'tessary-text-writer' }
    const items = [{ id: 'pool-1', capability: 'assistant', accessType: 'cloud', cloud: model }]
    return { ...current, model: { pool: { items } } } as unknown as DesktopSettings
  }
  const rootOf = (canvasId: string) => join(base, canvasId)
  const { router } = registerAssistant({
    installation: { isPackaged: true },
    registrar,
    cloud,
    generation: {} as never,
    guard: {} as never,
    priceCatalog: createGenerationPriceCatalog(),
    host: { application: { folder: () => join(base, 'user-data') } } as never,
    settings: { readSettingsFromDisk },
    storage: {
      // Each canvas gets a folder of its own under `base`, which keeps the journals of one
      // measurement apart from those of another.
      resolveAssistantOwnedContext: (_event: unknown, { canvasId }: CanvasScope) => ({
        authorityEpoch: 1,
        canvasId,
        identityRevision: 0,
        rootIdentityKey: '1:2:3:4',
        rootPath: rootOf(canvasId),
        storageKind: 'project',
        workflowFileName: `${canvasId}.kelpflow.json`,
      }),
      // Runs the operation at once with the context it was given, so no wait for a grant enters
      // the figures.
      withGrantedExecutionRoot: async (_event: unknown, owned: { canvasId: string }, operation: Function) =>
        operation(owned, { canvasId: owned.canvasId }),
    } as never,
  })
  const ask = async <Type extends RuntimeCommandType>(command: RuntimeCommand<Type>) =>
    (await page.request(ASSISTANT_OWN_CHANNELS.runtimeCommand, command)) as RuntimeAnswer<Type>
  // This must be the folder in which the registered assistant keeps its journals, because the
  // measurements open them there directly and not through the assistant.
  const runtimeRootOf = (canvasId: string) => join(rootOf(canvasId), '.tessary/assistant-runtime-v1')
  return { router, page, ask, service, settings, control, runtimeRootOf }
}

type Application = Awaited<ReturnType<typeof start>>

/**
 * Creates the thread and appends its messages in one batch, on the cursor that the creation
 * returned. Roles alternate, beginning with the user. Each body has 300 characters, so 500
 * messages hold 150,000.
 */
async function fillThread({ router }: Application, scope: ThreadScope, count: number): Promise<void> {
  const { cursor: expected } = await router.threadStore.createThread({ scope, now: 1 })
  const messages = Array.from({ length: count }, (_, index) => ({
    schema: 'assistant-thread-message-v1' as const,
    scope,
    messageId: `old-${index}`,
    role: index % 2 === 0 ? ('user' as const) : ('assistant' as const),
    body: 'Rain on the harbour at night. '.repeat(10),
    source: 'legacy-import' as const,
    attachmentRefs: [],
    createdAt: index + 1,
  }))
  await router.threadStore.appendMessageBatch({ expected, messages })
}

/**
 * Sends a message and returns the id of the run it started. The message id is made from the canvas
 * id alone, so a second call on the same canvas would send the same id again; each caller
 * therefore comes with a fresh canvas.
 */
async function say({ ask }: Application, scope: ThreadScope): Promise<string> {
  const answer = await ask({
    type: 'submit',
    scope,
    sourceMessageId: `message-${scope.canvasId}`,
    body: 'Tell me a story.',
    attachmentRefs: [],
    safeCanvasSummary: {},
  })
  if (!answer.ok || answer.projection.readFailed) throw new Error('The message was not sent.')
  return answer.projection.thread!.activeRunId!
}

/** What the page does after each notice of a working run. */
async function readAfterNotice(application: Application, canvasId: string, messages: number): Promise<number> {
  const { ask, control } = application
  const scope = { ...canvasOf(canvasId), threadId: 'thread' }
  await fillThread(application, scope, messages)
  await control.clearScript()
  // The 37 characters make ten pieces with a minute between them, so the run is still working
  // during all fifty reads.
  await control.script([{ answer: 'Once upon a time there was a harbour.', pieceLength: 4, pauseMs: 60_000 }])
  const runId = await say(application, scope)
  // Gives the run time to get under way, so that the work of starting it stays out of the timed
  // reads.
  await pause(2_000)
  const time = await medianTime(50, () => ask({ type: 'read-run', scope: { ...scope, runId }, limit: 100 }))
  // Left alone, this run would go on for minutes beside the next measurement.
  await ask({ type: 'cancel-run', scope: { ...scope, runId } })
  return time
}

async function manyThreads(application: Application): Promise<readonly Figure[]> {
  const { ask, router, runtimeRootOf } = application
  const [small, large] = [canvasOf('small'), canvasOf('large')]
  await ask({ type: 'open-canvas', canvasScope: small })
  await ask({ type: 'open-canvas', canvasScope: large })
  // Counts from 1 because `readAfterNotice` adds the last thread itself: 199 here and one there
  // make 200.
  for (let index = 1; index < THREADS; index += 1) {
    await fillThread(application, { ...large, threadId: `other-${index}` }, 2)
  }
  // The baseline canvas has one thread of 2 messages; the other has 200 threads, and 500 messages
  // in the one that is read. The two awaits run one after the other, as they must, since both set
  // the service's script.
  const reading = {
    name: `assistant: reading a working run beside ${THREADS} threads, against one`,
    baseline: await readAfterNotice(application, 'small', 2),
    value: await readAfterNotice(application, 'large', MESSAGES),
    limit: 1.5,
  }

  const ownedRoot = runtimeRootOf('large')
  // The name of each thread's folder is also the scope digest of its journal, so the journals can
  // be opened without knowing the thread ids.
  const journals = (await readdir(join(ownedRoot, 'threads'))).map((key) =>
    createJournal({
      ownedRoot,
      relativeDirectory: `threads/${key}`,
      journal: 'events',
      store: 'thread',
      scopeDigest: key,
    }),
  )
  const openAll = async () => {
    for (const journal of journals) await journal.open()
  }
  // One round goes untimed, so that what only a first opening costs stays out of the baseline.
  await openAll()
  const opening = {
    name: `assistant: listing ${THREADS} threads, against opening their journals`,
    value: await medianTime(20, () => router.threadStore.openCanvas({ canvasScope: large })),
    baseline: await medianTime(20, openAll),
    limit: 2,
  }
  return [reading, opening]
}

/**
 * Gives the processor time in milliseconds, from counters in microseconds: 3,000 of user and 1,000
 * of system time make 4. The counters belong to the whole process, so other work done here
 * meanwhile is included, while the service's process is not.
 */
const cpuOf = async (work: () => Promise<unknown>): Promise<number> => {
  const before = process.cpuUsage()
  await work()
  const { user, system } = process.cpuUsage(before)
  return (user + system) / 1_000
}

/** The same records, one after the other, in a journal that nobody reads. */
async function appendBare(source: RuntimeJournal, ownedRoot: string, digest: string): Promise<number> {
  // The records are read before the measuring starts, so only the appends are counted.
  const records = await source.readAll()
  const location = { journal: 'events', store: 'run', scopeDigest: digest } as const
  const journal = createJournal({ ownedRoot, relativeDirectory: 'bare', ...location })
  return cpuOf(async () => {
    let expected = GENESIS_CURSOR
    for (const { kind, payload, occurredAt } of records) {
      // Each append names the cursor that the one before returned, so they can only run in order.
      expected = (await journal.append({ expected, kind, payload, occurredAt })).cursor
    }
  })
}

async function streaming(application: Application, base: string): Promise<readonly Figure[]> {
  const { ask, page, control, runtimeRootOf } = application
  const canvasScope = canvasOf('stream')
  const scope = { ...canvasScope, threadId: 'thread' }
  await ask({ type: 'open-canvas', canvasScope })
  // Subscribed before the message is sent, because `follow` reads only when the number of notices
  // has changed.
  await page.request(ASSISTANT_CHANNELS.subscribeAssistantRuntime, { canvasScope })
  await control.clearScript()
  // 'sea ' has four characters, so each piece is one word and there are exactly `DELTAS` of them.
  await control.script([{ answer: 'sea '.repeat(DELTAS), pieceLength: 4, pauseMs: 10 }])
  const runId = await say(application, scope)
  const run = { ...scope, runId }
  const digest = scopeDigest(run)

  // `seconds` first holds the moment at which words were first seen, and becomes a duration only
  // after the loop.
  let [shown, grownAt, longestWait, writes, seconds] = [0, 0, 0, 0, 0]
  // Plays the page that shows the run: it reads after a notice and otherwise sleeps for 20 ms.
  // Notices that pile up during a read lead to one further read, not to one each. Starting from -1
  // makes the first round read even without a notice.
  async function follow(): Promise<void> {
    let noticed = -1
    const end = performance.now() + MAX_STREAM_MS
    while (performance.now() < end) {
      const notices = page.received(ASSISTANT_CHANNELS.onAssistantRuntimeProjection).length
      if (notices === noticed) {
        await pause(20)
        continue
      }
      // Noted before the read, so that a notice arriving during it still differs from this count
      // and causes another read. A read that fails is not repeated until then.
      noticed = notices
      const answer = await ask({ type: 'read-run', scope: run, limit: 100 })
      if (!answer.ok || answer.projection.readFailed) continue
      const detail = answer.projection.runs![runId]!
      if (detail.readFailed) continue
      // While there is no reply yet the length falls back to `shown`, which does not count as
      // growth.
      const length = detail.projection.mainPublicReply?.text.length ?? shown
      const now = performance.now()
      if (length > shown) {
        // Only gaps between two growths count, not the wait for the first words. Growth seen at
        // 1,000, 1,200 and 1,900 ms gives a longest wait of 700.
        if (shown > 0) longestWait = Math.max(longestWait, now - grownAt)
        else seconds = now
        ;[shown, grownAt] = [length, now]
      }
      // Checked after the growth is noted, so that the last words still count.
      if (detail.projection.status === 'succeeded') break
    }
    // The time from the first words to the last growth: 2,000 and 32,000 ms give 30 seconds.
    seconds = (grownAt - seconds) / 1_000
  }
  const ownedRoot = runtimeRootOf('stream')
  // Watching a folder that does not exist throws, so this has to come after `say` has started the
  // run.
  const watcher = watch(join(ownedRoot, 'runs', digest), (_event, name) => {
    if (name === 'manifest.json') writes += 1
  })
  // A ticking timer of our own would cost more than what is measured.
  const delay = monitorEventLoopDelay()
  delay.enable()
  // Covers the assistant's own work on the stream as well as the page's reads, since both happen
  // in this process while `follow` waits.
  const value = await cpuOf(follow)
  delay.disable()
  watcher.close()
  const journal = createJournal({
    ownedRoot,
    relativeDirectory: `runs/${digest}`,
    journal: 'events',
    store: 'run',
    scopeDigest: digest,
  })
  const name = `assistant: an answer in ${DELTAS} pieces`
  // The appends are repeated only now, when the stream has been followed to its end and the
  // watcher is closed, so they disturb none of the other figures.
  return [
    { name: `${name}, against its bare appends`, value, baseline: await appendBare(journal, base, digest), limit: 4 },
    { name: `${name}: writes a second`, value: writes / seconds, baseline: 1, limit: 10, unit: '/s' },
    { name: `${name}: longest wait for the next words`, value: longestWait, baseline: 300, limit: 1 },
    { name: `${name}: longest pause of the main process`, value: delay.max / 1_000_000, baseline: 50, limit: 1 },
  ]
}

const ROUNDS = 7

/** What a task needs between two moments, done alone: its records in a journal, and its requests to the service. */
async function doneAlone(
  { settings, service }: Application,
  base: string,
  records: readonly Pick<JournalRecord, 'kind' | 'payload' | 'occurredAt'>[],
  requests: readonly LoggedRequest[],
): Promise<number> {
  const location = { journal: 'events', store: 'run', scopeDigest: 'a'.repeat(64) } as const
  // The random folder name gives each call an empty journal, which the genesis cursor below relies
  // on.
  const journal = createJournal({ ownedRoot: base, relativeDirectory: `alone-${randomUUID()}`, ...location })
  const { accessToken } = settings.readSettingsFromDisk().cloud
  // The journal object and the access token are ready before the clock starts, so only appends and
  // requests are timed.
  const start = performance.now()
  let expected = GENESIS_CURSOR
  for (const { kind, payload, occurredAt } of records) {
    expected = (await journal.append({ expected, kind, payload, occurredAt })).cursor
  }
  for (const { method, path, query, body } of requests) {
    // Asks for the connection to be closed after each answer, so that every request pays for
    // opening one.
    const headers = { authorization: `Bearer ${accessToken}`, 'content-type': 'application/json', connection: 'close' }
    const url = `${service.baseUrl}${path}?${new URLSearchParams(query).toString()}`
    // The body is read to its end before the next request, so the time includes the whole answer
    // and the requests stay in order.
    await (await fetch(url, { method, headers, body: body === undefined ? undefined : JSON.stringify(body) })).text()
  }
  return performance.now() - start
}

/** The user waits for the first turn to begin, and for each further one after the last has ended. */
async function betweenTurns(application: Application, base: string): Promise<readonly Figure[]> {
  const { control, ask, runtimeRootOf } = application
  const first: [number, number][] = []
  const next: [number, number][] = []
  for (let round = 0; round < ROUNDS; round += 1) {
    const canvasId = `turns-${round}`
    const scope = { ...canvasOf(canvasId), threadId: 'thread' }
    await ask({ type: 'open-canvas', canvasScope: canvasOf(canvasId) })
    await fillThread(application, scope, 2)
    await control.clearScript()
    // A page that nobody has: the tool refuses at once, and takes no time of its own.
    const cursor = `cursor-${'0'.repeat(64)}`
    // The tool call forces a second turn, so each round yields one wait before the first turn and
    // one between two turns.
    await control.script([{ calls: [{ name: 'canvas_find_nodes', arguments: { cursor } }] }, { answer: 'A sea.' }])
    // Emptied just before the message, so that the places in the log count from it.
    await control.clearRequests()
    const sentAt = Date.now()
    const runId = await say(application, scope)
    const run = { ...scope, runId }
    // Whoever asks meanwhile takes time from the task.
    await pause(4_000)
    const digest = scopeDigest(run)
    const location = { journal: 'events', store: 'run', scopeDigest: digest } as const
    const journal = createJournal({
      ownedRoot: runtimeRootOf(canvasId),
      relativeDirectory: `runs/${digest}`,
      ...location,
    })
    const records = await journal.readAll()
    // Finds the first record, from `after` on, whose payload contains the mark anywhere in its
    // JSON text. The result is a place in the whole list and not one relative to `after`, or -1 if
    // there is none.
    const indexOf = (mark: string, after = 0) =>
      records.findIndex(({ payload }, index) => index >= after && JSON.stringify(payload).includes(mark))
    const requests = await control.requests()
    // The places of the first two turn requests in the log. What lies before each of them is what
    // the service was asked while the user waited.
    const [firstStart = 0, nextStart] = requests.flatMap(({ method, path }, index) =>
      method === 'POST' && path === '/runtime/v2/model-turns' ? [index] : [],
    )
    // Each search starts where the last one ended, which makes `claimedNext` the second dispatch.
    // With places 5, 9 and 14, the first wait covers records 0 to 5 and the second covers 10 to
    // 14.
    const claimed = indexOf('turn-dispatched')
    const ended = indexOf('turn-result', claimed)
    const claimedNext = indexOf('turn-dispatched', ended)
    const time = (from: number, to: number) => records[to]!.occurredAt - from
    // The last result handed in before the second turn. The requests after it, up to that turn,
    // belong to the wait between the turns; with no such result the place is -1 and the slice
    // begins at 0.
    const answered = requests.findLastIndex(({ path }, index) => index < nextStart! && path.endsWith('/result'))
    // The records include the dispatch itself, but the requests stop short of the turn, because
    // the wait is over once it begins.
    first.push([
      time(sentAt, claimed),
      await doneAlone(application, base, records.slice(0, claimed + 1), requests.slice(0, firstStart)),
    ])
    next.push([
      time(records[ended]!.occurredAt, claimedNext),
      await doneAlone(
        application,
        base,
        records.slice(ended + 1, claimedNext + 1),
        requests.slice(answered + 1, nextStart),
      ),
    ])
  }
  // The medians of waits and baselines are taken separately, so they may come from different
  // rounds. With seven rounds each is the fourth by size, and one slow round moves neither far.
  const figure = (name: string, times: readonly (readonly [number, number])[]): Figure => ({
    name: `assistant: ${name}, against its records and requests alone`,
    value: median(times.map(([value]) => value)),
    baseline: median(times.map(([, baseline]) => baseline)),
    limit: 2.5,
  })
  return [figure('from a message to its first turn', first), figure('from one turn to the next', next)]
}

const benchmark: Benchmark = async () => {
  // The temporary folder can lie behind a symbolic link, as on macOS; resolving it once gives all
  // paths below the same real root.
  const base = realpathSync.native(mkdtempSync(join(tmpdir(), 'tessary-bench-')))
  const application = await start(base)
  try {
    // Awaited in order, because the groups share the service's script and request log, and the
    // processor time of one would otherwise include the others.
    return [
      ...(await manyThreads(application)),
      ...(await streaming(application, base)),
      ...(await betweenTurns(application, base)),
    ]
  } finally {
    // Also runs when a measurement throws. The service is stopped before the folder is removed.
    await application.service.stop()
    rmSync(base, { recursive: true, force: true })
  }
}

export default benchmark
