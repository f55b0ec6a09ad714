import fs, { writeSync } from 'node:fs'
import { syncBuiltinESMExports } from 'node:module'
import { RUN, THREAD } from '../records/runs/testing.ts'
import { createActionContext } from './actions/action-context.ts'
import { CANVAS_SCOPE as canvasScope, startMainRuntime } from './testing.ts'

// The process that crash.test.ts runs: two messages, the first answered and the second queued behind it. It kills itself
// right before or right after the numbered manifest gets its place, so with a journal line that has none, or has.

const [root = '', fatalStep] = process.argv.slice(2)
const { rename } = fs.promises
let steps = 0

function reach(): void {
  steps += 1
  if (steps === Number(fatalStep)) process.kill(process.pid, 'SIGKILL')
}

fs.promises.rename = async (source, target) => {
  const isManifest = String(target).endsWith('manifest.json')
  if (isManifest) reach()
  await rename(source, target)
  if (isManifest) reach()
}
syncBuiltinESMExports()

const { ask, say, owned, router } = startMainRuntime(root)

async function send(messageId: string, body: string): Promise<void> {
  if ((await say(messageId, body)).ok) writeSync(1, `${messageId}\n`)
}

let ids = 0
const { endWith } = createActionContext({
  runtimeStore: router,
  clock: () => 3_000,
  createId: (kind) => `${kind}-${++ids}`,
})

await ask({ type: 'open-canvas', canvasScope })
await send('m1', '画海')
await send('m2', '再亮一点')
const context = { scope: THREAD, safeCanvasSummary: {} }
await ask({ type: 'choose-submission', submissionId: 'm2', choice: 'queued-task', ...context })
await endWith(RUN, { summary: '海画好了。', status: 'succeeded', reasonCode: 'test' })
owned.clear()
await ask({ type: 'start-next', ...context })
