/*
 * Arms the preloaded kill switch from a test: the name of a step is written to a file, and the
 * application kills itself on reaching that step.
 */
import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import path from 'node:path'
import { onTestFinished } from 'vitest'
import { BRISK, startApplication } from './application.ts'
import { until } from './until.ts'

/** For an application that runs with this environment: it can be killed at any step that `kill-switch.js` knows. */
export function createKillSwitch() {
  // Each switch has a folder of its own, removed when the test finishes; it must therefore be
  // created while a test is running.
  const switchFile = path.join(mkdtempSync(path.join(tmpdir(), 'kill-switch-')), 'step')
  onTestFinished(() => rmSync(path.dirname(switchFile), { recursive: true }))
  const preload = new URL('./kill-switch.js', import.meta.url)

  // The step is armed before the action starts. The switch removes the file just before it kills,
  // so a missing file means that the step was reached.
  async function killAfter(step: string, letGo: () => Promise<unknown>): Promise<void> {
    writeFileSync(switchFile, step)
    await letGo()
    await until(`the step "${step}"`, () => !existsSync(switchFile))
  }
  return { env: { KILL_SWITCH_FILE: switchFile, NODE_OPTIONS: `--import ${preload}` }, killAfter }
}

export async function startWithKillSwitch() {
  const { env, killAfter } = createKillSwitch()
  const app = await startApplication({ ...BRISK, env })
  return {
    app,
    // The file vanishes slightly before the process does, so this also waits for the end.
    async killAfter(step: string, letGo: () => Promise<unknown>): Promise<void> {
      await killAfter(step, letGo)
      await app.ended()
    },
  }
}
