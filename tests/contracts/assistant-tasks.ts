/*
 * Signs a user in and opens the assistant's tasks on that connection, in a temporary folder made
 * for each call. Signing in has to come first, because the settings and the cloud that it yields
 * are what the tasks are opened with.
 */
import type { HarnessTaskRuntimeOptions } from '#main/assistant/loop/runtime/task-runtime.ts'
import { SCOPE } from '#main/assistant/loop/run-methods/testing.ts'
import { threadScopeOf } from '#main/assistant/store/thread-of-run.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import type { ThreadScope } from '#shared/kit/runtime-scopes.ts'
import type { DesktopSettings } from '#shared/settings/desktop-settings.ts'
import { connectSignedIn } from './connection.ts'
import { openTasks } from './task-process.ts'

export const THREAD = threadScopeOf(SCOPE)

/** A signed-in user with an empty thread, and the loop as it is after each start of the application. */
export async function connectRuntime(
  terms?: Partial<HarnessTaskRuntimeOptions>,
  thread: ThreadScope = THREAD,
  /** Models that generate. */
  generationItems?: DesktopSettings['model']['pool']['items'],
) {
  const { service, settings, session, cloud } = await connectSignedIn()
  const connection = { settings, cloud }
  const tasks = await openTasks({ connection, ownedRoot: temporaryFolder(), thread, terms, generationItems })
  // The tasks are spread last, so a member of theirs named like one of the connection's would take
  // its place.
  return { service, settings, cloud, session, ...tasks }
}

export type TestStore = Awaited<ReturnType<typeof connectRuntime>>['store']
