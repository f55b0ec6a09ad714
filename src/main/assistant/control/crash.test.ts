import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, it, vi } from 'vitest'
import { mapBounded } from '#shared/kit/waiting.ts'
import { bundleVictim } from '#main/platform/files/crash-bundle.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { THREAD } from '../records/runs/testing.ts'
import { CANVAS_SCOPE as canvasScope, startMainRuntime } from './testing.ts'

const PATIENTLY = { timeout: 10_000 }

async function runVictim(victim: string, rootPath: string, fatalStep: number) {
  const child = spawn(process.execPath, [victim, rootPath, String(fatalStep)], { env: {} })
  const [accepted, complaints, [status]] = await Promise.all([
    text(child.stdout),
    text(child.stderr),
    once(child, 'exit'),
  ])
  expect(complaints).toBe('')
  return { wasKilled: status !== 0, accepted: accepted.split('\n').filter(Boolean) }
}

/** The next start: what it finds of the thread once it has settled what it can. */
async function restart(rootPath: string) {
  const { ask, say } = startMainRuntime(rootPath)
  const opened = await ask({ type: 'open-canvas', canvasScope })
  expect(opened).toMatchObject({ ok: true, projection: { canvas: { unreadableThreadCount: 0 } } })
  async function read() {
    const answer = await ask({ type: 'read-thread', scope: THREAD })
    if (!answer.ok || answer.projection.readFailed) throw new Error('The thread cannot be read.')
    const { thread, runs = {} } = answer.projection
    const run = runs[thread?.activeRunId ?? '']
    return { thread, run: run && !run.readFailed ? run.projection : undefined }
  }
  return { ask, say, read }
}

it('loses and doubles nothing that was said, and leaves no run without a way on, whenever it is killed', async () => {
  const folder = temporaryFolder()
  const victim = await bundleVictim(join(import.meta.dirname, 'crash-victim.ts'), folder)

  async function killAt(fatalStep: number): Promise<boolean> {
    const rootPath = join(folder, `canvas-${fatalStep}`)
    const { wasKilled, accepted } = await runVictim(victim, rootPath, fatalStep)
    const { ask, say, read } = await restart(rootPath)
    // What the start itself does not end, the user can.
    await vi.waitFor(async () => {
      const { thread, run } = await read()
      if (run?.interrupted) await ask({ type: 'cancel-run', scope: { ...THREAD, runId: run.runId } })
      expect({ fatalStep, activeRunId: thread?.activeRunId ?? null }).toEqual({ fatalStep, activeRunId: null })
    }, PATIENTLY)

    // The page sends again what it got no answer for.
    const said = (await read()).thread?.messages.map(({ messageId }) => messageId) ?? []
    expect({ fatalStep, said }).toEqual({ fatalStep, said: expect.arrayContaining(accepted) })
    expect(await say('m1', '画海')).toMatchObject({ ok: true })
    const messages = (await read()).thread!.messages.filter(({ role }) => role === 'user')
    expect(new Set(messages.map(({ messageId }) => messageId)).size).toBe(messages.length)
    return wasKilled
  }

  const BATCH = 16
  for (let first = 1; ; first += BATCH) {
    const steps = Array.from({ length: BATCH }, (_, index) => first + index)
    if ((await mapBounded(steps, 8, killAt)).includes(false)) return
  }
}, 120_000)
