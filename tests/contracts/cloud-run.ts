/*
 * Signs in to a local service, sets its model terms and opens a task in a fresh temporary folder,
 * so that a test can start a run at once.
 */
import { startIn } from '#main/assistant/cloud-agent/actions/testing.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import type { LocalService } from '#service/service.ts'
import { type CloudTaskOptions, openCloudTask } from './cloud-task.ts'
import { connectSignedIn } from './connection.ts'

/** Of a run of the second catalogue. */
export function secondGrant() {
  // Drops app, model, prompt and task type from a start; the remaining fields form the grant.
  const { appId: _app, modelId: _model, prompt: _prompt, taskType: _type, ...grant } = startIn('low-risk-auto')
  return grant
}

export interface CloudRunOptions extends Pick<CloudTaskOptions, 'grant'> {
  readonly terms?: Parameters<LocalService['setModelTerms']>[0]
}

/** A task that is ready to ask its model, and the service. */
export async function connectCloudRun({ terms = {}, ...options }: CloudRunOptions = {}) {
  const connection = await connectSignedIn()
  const { service, session } = connection
  service.setModelTerms(terms)
  // Reads the session anew on each call, so a changed session is seen.
  const account = () => ({ ...session(), baseUrl: service.baseUrl })
  return { ...connection, ...(await openCloudTask({ rootDirectory: temporaryFolder(), account, ...options })) }
}
