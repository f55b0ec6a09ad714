/*
 * Compares the time and memory of the application's download, with its checks and journal, against
 * a bare stream to the disk followed by a hash. The module plays two parts: imported, it serves
 * the installer over local HTTPS and runs the rounds; forked, it does the one Job in its argument
 * and sends the Cost back to its parent. Each round measures both kinds, and the medians of all
 * rounds are compared.
 */
import { type ChildProcess, fork } from 'node:child_process'
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { createReadStream, createWriteStream, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { type Benchmark, median } from '#shared/kit/benchmark.ts'
import { createQueue } from '#shared/kit/waiting.ts'
import { openExchange } from '#main/platform/http/exchange.ts'
import { createAppUpdateJournal } from '../files/journal.ts'
import { updateTransaction } from '../files/testing.ts'
import { downloadInstaller } from './download.ts'
import { installerBytes, sendInstaller, serveHttps } from './testing.ts'

const INSTALLER_BYTES = 200_000_000
const MEGABYTE = 1_000_000
/**
 * In MB, and added to the bare stream's growth: if that is 30, the whole download is held against
 * 50.
 */
const ALLOWED_GROWTH = 20
const ROUNDS = 5

/**
 * Travels to the child as JSON in an argument, so it can hold plain values only.
 */
interface Job {
  readonly kind: 'bare' | 'whole'
  readonly url: string
  readonly sha256: string
  readonly folder: string
}

interface Cost {
  readonly milliseconds: number
  /** How far the process grew at its largest, in MB. */
  readonly growth: number
}

/** To the disk as it comes, and then a hash of the file. */
async function streamBare({ url, folder }: Job): Promise<string> {
  const path = join(folder, 'bare.exe')
  await pipeline(await openExchange(url, {}), createWriteStream(path))
  const hash = createHash('sha256')
  await pipeline(createReadStream(path), hash)
  return hash.digest('hex')
}

/** As the application does it: every step that is reported becomes the attempt's record on the disk. */
async function downloadWhole({ url, sha256, folder }: Job): Promise<string> {
  const journal = createAppUpdateJournal({ rootPath: folder })
  const attempt = updateTransaction({ phase: 'downloading' })
  const inTurn = createQueue()
  let lastWrite = journal.write(attempt)
  // The attempt's first record is on the disk before the download begins.
  await lastWrite
  const target = join(journal.transactionDirectory(attempt.attemptId), 'setup.exe')
  const result = await downloadInstaller(
    url,
    target,
    sha256,
    (progress) => {
      const download = { ...progress, retryCount: 0 }
      // The queue lets one write finish before the next starts. lastWrite is therefore the newest
      // in line, and waiting for it below waits for those before it, which puts the journal's work
      // into the measured time.
      lastWrite = inTurn(() => journal.write({ ...attempt, download, updatedAt: new Date().toISOString() }))
    },
    { allowedHosts: ['127.0.0.1'], allowedRoot: folder, expectedBytes: INSTALLER_BYTES },
  )
  await lastWrite
  return result.sha256
}

async function work(job: Job): Promise<Cost> {
  // Taken before the work, so the memory that the runtime itself needs is not counted as growth.
  const before = process.memoryUsage.rss()
  let largest = before
  // What the system itself remembers as the largest counts the memory of the process that this one was forked from.
  const looks = setInterval(() => (largest = Math.max(largest, process.memoryUsage.rss())), 5)
  const start = performance.now()
  const digest = await (job.kind === 'bare' ? streamBare : downloadWhole)(job)
  const milliseconds = performance.now() - start
  clearInterval(looks)
  // A wrong file ends the child without a message, and measure then rejects; no cost is recorded
  // for it.
  if (digest !== job.sha256) throw new Error('Another file arrived.')
  return { milliseconds, growth: (largest - before) / MEGABYTE }
}

/** In a process of its own, whose memory holds nothing else. */
async function measure(job: Job, certificatePath: string): Promise<Cost> {
  const child: ChildProcess = fork(import.meta.filename, [JSON.stringify(job)], {
    env: { ...process.env, NODE_EXTRA_CA_CERTS: certificatePath },
  })
  // An exit that comes before any message means failure. After a message the exit still rejects
  // its own promise, but the race has already settled and ignores it.
  const [cost] = (await Promise.race([
    once(child, 'message'),
    once(child, 'exit').then(() => {
      throw new Error('The download did not end.')
    }),
  ])) as [Cost]
  // The child must be gone before its folder is removed and the next measurement starts.
  await once(child, 'exit')
  return cost
}

const benchmark: Benchmark = async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tessary-bench-'))
  const bytes = installerBytes(INSTALLER_BYTES)
  const server = await serveHttps((request, response) => sendInstaller(request, response, bytes, '"v1"'))
  const certificatePath = join(folder, 'certificate.pem')
  writeFileSync(certificatePath, server.cert)
  const sha256 = createHash('sha256').update(bytes).digest('hex')
  const url = `https://127.0.0.1:${server.port}/setup.exe`
  const costs: Record<Job['kind'], Cost[]> = { bare: [], whole: [] }
  try {
    for (let round = 0; round < ROUNDS; round += 1) {
      // Taking turns spreads a slow spell of the machine over both kinds.
      for (const kind of ['bare', 'whole'] as const) {
        const own = mkdtempSync(join(folder, 'round-'))
        costs[kind].push(await measure({ kind, url, sha256, folder: own }, certificatePath))
        // Each run leaves a file of 200 MB, so its folder goes before the next one begins.
        rmSync(own, { recursive: true })
      }
    }
  } finally {
    server.close()
    rmSync(folder, { recursive: true })
  }
  const middle = (kind: Job['kind'], cost: keyof Cost) => median(costs[kind].map((sample) => sample[cost]))
  return [
    {
      name: 'downloading and checking an installer of 200 MB, against a bare stream',
      value: middle('whole', 'milliseconds'),
      baseline: middle('bare', 'milliseconds'),
      limit: 1.5,
    },
    {
      name: 'the same: growth of memory, against that of the bare stream and 20 MB',
      value: middle('whole', 'growth'),
      baseline: middle('bare', 'growth') + ALLOWED_GROWTH,
      limit: 1,
      unit: 'MB',
    },
  ]
}

// True only when this file is the program being run, as in the fork; a mere import skips it.
if (process.argv[1] === import.meta.filename) {
  const cost = await work(JSON.parse(process.argv[2]!) as Job)
  // Disconnecting waits until the message has been sent. Left open, the channel would keep the
  // child alive, and measure would wait for its exit without end.
  process.send!(cost, () => process.disconnect())
}

export default benchmark
