import { existsSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import {
  UPDATE_WINDOW_FILES,
  UPDATE_WINDOW_SWITCHES,
  type UpdateWindowPhase,
  updateWindowStatus,
} from '#shared/updates/window-status.ts'
import { ignoringFailure } from '#main/platform/files/failures.ts'
import type { UpdateAttempt } from './attempt.ts'
import { endMarked, type StartedProgram, startDetached } from './system.ts'

/** It removes its browsing data when it ends. */
const END_PATIENCE_MS = 5000

/** What the user sees while no version runs. Nothing depends on it: each of its failures is passed over. */
export interface UpdateWindow {
  readonly tell: (phase: UpdateWindowPhase) => void
  readonly end: () => Promise<void>
}

function openFiles({ folder, manifest }: UpdateAttempt) {
  const page = join(folder, UPDATE_WINDOW_FILES.page)
  const status = join(folder, UPDATE_WINDOW_FILES.status)
  return {
    page,
    pageSwitch: `${UPDATE_WINDOW_SWITCHES.page}=${page}`,
    statusSwitch: `${UPDATE_WINDOW_SWITCHES.status}=${status}`,
    tell: (phase: UpdateWindowPhase) =>
      ignoringFailure(() => writeFileSync(status, JSON.stringify(updateWindowStatus(phase, manifest.toVersion)))),
  }
}

/** The window runs from the backup of the program, where it holds nothing that the installer replaces. */
export function createUpdateWindow(attempt: UpdateAttempt): UpdateWindow & { readonly start: () => void } {
  const { backup, targetExeName } = attempt.manifest
  const { page, pageSwitch, statusSwitch, tell } = openFiles(attempt)
  let program: StartedProgram | undefined
  return Object.freeze({
    tell,
    start() {
      if (existsSync(page)) program = startDetached(join(backup.path, targetExeName), [pageSwitch, statusSwitch])
    },
    end: async () => program?.end(END_PATIENCE_MS),
  })
}

/** The window that a helper has left behind. */
export function adoptUpdateWindow(attempt: UpdateAttempt): UpdateWindow {
  const { pageSwitch, tell } = openFiles(attempt)
  return Object.freeze({ tell, end: () => endMarked([pageSwitch]) })
}
