/*
 * Runs the local service as a program of its own, meant to be started by another process. It reads
 * the command line, starts the service with a video writer that works from a worker script, and
 * prints the announcement as one line of JSON. After that it goes on until a signal comes or its
 * parent is gone, and both lead to the same `end`. An error before the announcement prints its
 * message and exits with code 1.
 */
import { resolve } from 'node:path'
import { parseArgs } from 'node:util'
import { errorCode, errorMessage } from '#shared/kit/errors.ts'
import { videoWriterIn } from './media/video-thread.ts'
import { type ServiceAnnouncement, startLocalService } from './service.ts'

const USAGE = `Usage: npm run service -- --data FOLDER [--task-ms MILLISECONDS] [--quote-ms MILLISECONDS] [--seed TEXT]
  [--update PACKAGE-FOLDER]`
const PARENT_CHECK_INTERVAL_MS = 500

function readOptions() {
  const { values } = parseArgs({
    options: {
      data: { type: 'string' },
      seed: { type: 'string' },
      'task-ms': { type: 'string', default: '2400' },
      'quote-ms': { type: 'string' },
      update: { type: 'string' },
    },
  })
  const durations = [values['task-ms'], values['quote-ms']]
  // Only whole numbers without a sign pass, so `-5` and `1.5` bring up the usage text. A missing
  // duration is tested as '0' and passes.
  if (!values.data || durations.some((text = '0') => !/^\d+$/.test(text))) throw new Error(USAGE)
  // A missing duration stays undefined and does not become 0, so that the service falls back to
  // its own default.
  const [taskDurationMs, quoteLifetimeMs] = durations.map((text) => (text === undefined ? text : Number(text)))
  const updateFolder = values.update && resolve(values.update)
  return { dataFolder: resolve(values.data), seed: values.seed, taskDurationMs, quoteLifetimeMs, updateFolder }
}

/** Where orphans get a new parent the id changes; elsewhere the old one stops answering. */
function isStillParent(parentId: number): boolean {
  try {
    // Signal 0 is not delivered; it only asks whether the process exists, and throws when it does
    // not.
    return process.ppid === parentId && process.kill(parentId, 0)
  } catch (error) {
    // EPERM means that the process is there but may not be signalled, so it counts as alive.
    return errorCode(error) === 'EPERM'
  }
}

async function run(): Promise<void> {
  // Read before anything is awaited, so a parent that dies during the start is noticed at the
  // first check.
  const parentId = process.ppid
  const writeVideo = videoWriterIn(new URL('video.worker.js', import.meta.url))
  const service = await startLocalService({ ...readOptions(), writeVideo })
  // The process exits even when `stop` rejects.
  const end = () => void service.stop().finally(() => process.exit(0))
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.once(signal, end)
  setInterval(() => isStillParent(parentId) || end(), PARENT_CHECK_INTERVAL_MS)

  const { baseUrl, inviteCode, controlSecret, account, password, updateCertificate } = service
  // Only the announced fields are picked. Those that are undefined, such as the password at a
  // later start, do not appear in the JSON.
  const announcement: ServiceAnnouncement = { baseUrl, inviteCode, controlSecret, account, password, updateCertificate }
  console.log(JSON.stringify(announcement))
}

run().catch((error: unknown) => {
  console.error(errorMessage(error))
  process.exit(1)
})
