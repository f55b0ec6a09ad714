/*
 * Posts a new model task to the local service under the session's access token and hands back the
 * reference by which generations can name it as their payer.
 */
import type { connectSignedIn } from './connection.ts'

type Connection = Pick<Awaited<ReturnType<typeof connectSignedIn>>, 'service' | 'session'>

/** Opens an assistant's model task, which then pays for generations. */
export async function openFundingTask({ service, session }: Connection) {
  const { appId, accessToken } = session()
  const response = await fetch(`${service.baseUrl}/runtime/v2/model-tasks`, {
    method: 'POST',
    headers: { 'content-type': 'application/json', authorization: `Bearer ${accessToken}` },
    body: JSON.stringify({
      protocol: 'model-task-v4',
      appId,
      clientTaskId: 'client-task-of-runs',
      modelId: 'tessary-text-writer',
      budget: { currency: 'points', funding: 'per-turn-wallet-v1', maxTurns: 16 },
    }),
  })
  const { taskId } = (await response.json()) as { readonly taskId: string }
  // The reference carries its own protocol name, model-task-v2, which is not the model-task-v4 of
  // the request body.
  return { protocol: 'model-task-v2', taskId } as const
}
