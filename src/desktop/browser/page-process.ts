/*
 * Finds the operating system's process behind a page and measures the memory it takes.
 * findProcessId runs a brief trace on the page's session and takes the id from its events;
 * readPageProcess puts that id beside figures from the process's status file and from the script
 * engine's heap. A memory figure that cannot be read becomes null, while a trace command that
 * fails makes findProcessId reject.
 */
import { readFile } from 'node:fs/promises'
import { asList, asRecord, isRecord } from '#shared/kit/values.ts'
import { within } from '#shared/kit/waiting.ts'
import type { PageProcess } from '../host.ts'
import type { PageTarget } from './page.ts'

const TRACE_LIMIT_MS = 5000

/** No command names the process of a page. The first event of a trace does. */
export async function findProcessId({ session, targetId }: PageTarget): Promise<number | null> {
  let processId: number | null = null
  // Both listeners are in place before the trace starts, so that no event slips by; the finally
  // block takes them off again, also after a failure.
  const releases = [
    session.on('Tracing.dataCollected', ({ value }) => {
      const started = value.find(({ name }) => name === 'TracingStartedInBrowser')
      const { frames } = asRecord(asRecord(asRecord(started)['args'])['data'])
      const frame = asList(frames).find((each) => isRecord(each) && each['frame'] === targetId)
      const found = Number(asRecord(frame)['processId'])
      // A missing id becomes NaN, which is not above 0, so processId stays null.
      if (found > 0) processId = found
    }),
  ]
  const complete = new Promise<void>((resolve) => releases.push(session.on('Tracing.tracingComplete', () => resolve())))
  try {
    await session.send('Tracing.start', {
      transferMode: 'ReportEvents',
      traceConfig: { includedCategories: ['disabled-by-default-devtools.timeline'] },
    })
    await session.send('Tracing.end', {})
    await within(TRACE_LIMIT_MS, complete)
    return processId
  } finally {
    for (const release of releases) release()
  }
}

async function readHeap({ session }: PageTarget): Promise<Pick<PageProcess, 'heapBytes' | 'scriptHeapBytes'>> {
  const heap = await session.send('Runtime.getHeapUsage', {}).catch(() => null)
  if (!heap) return { heapBytes: null, scriptHeapBytes: null }
  const { usedSize, embedderHeapUsedSize = 0, backingStorageSize = 0 } = heap
  return { heapBytes: usedSize + embedderHeapUsedSize + backingStorageSize, scriptHeapBytes: usedSize }
}

/** Only Linux tells in a file what the whole process takes; the figures of other systems stay unknown. */
export async function readPageProcess(id: number, target: PageTarget): Promise<PageProcess> {
  const status = process.platform === 'linux' ? await readFile(`/proc/${id}/status`, 'utf8').catch(() => '') : ''
  const bytesOf = (name: string): number | null => {
    // The line "VmRSS:   2048 kB" gives 2048, and so 2097152 bytes; without such a line the figure
    // is null.
    const kilobytes = new RegExp(`^${name}:\\s*(\\d+) kB$`, 'm').exec(status)?.[1]
    return kilobytes === undefined ? null : Number(kilobytes) * 1024
  }
  return { id, privateBytes: bytesOf('RssAnon'), residentBytes: bytesOf('VmRSS'), ...(await readHeap(target)) }
}
