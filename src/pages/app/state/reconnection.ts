/*
 * Watches the account, its reachability and the model catalogue, and repeats the reads with
 * growing pauses until neither is behind or the user is no longer signed in.
 */
import { pause } from '#shared/kit/waiting.ts'
import type { Account } from './account.ts'
import type { ModelCatalog } from './model-catalog.ts'

const FIRST_PAUSE_MS = 1000
const LONGEST_PAUSE_MS = 15_000

/** After a read of the account or the catalogue has failed, reads both again until the service answers. */
export function reconnectWhenBehind(account: Account, modelCatalog: ModelCatalog): void {
  let catchingUp = false

  const isBehind = () =>
    account.getSnapshot().phase === 'signed-in' &&
    (!account.reachable.getSnapshot() || modelCatalog.getSnapshot().status === 'failed')

  async function catchUp(): Promise<void> {
    // The reads below change the watched stores and so call this again while the loop runs.
    if (catchingUp) return
    catchingUp = true
    // The pauses are 1, 2, 4 and 8 seconds, then 15 each time.
    for (let pauseMs = FIRST_PAUSE_MS; isBehind(); pauseMs = Math.min(2 * pauseMs, LONGEST_PAUSE_MS)) {
      await pause(pauseMs)
      // Things may have recovered during the pause, and the catalogue is asked for only once the
      // account could be read.
      if (isBehind() && (await account.refresh())) await modelCatalog.refresh()
    }
    catchingUp = false
  }

  for (const store of [account, account.reachable, modelCatalog]) store.subscribe(() => void catchUp())
}
