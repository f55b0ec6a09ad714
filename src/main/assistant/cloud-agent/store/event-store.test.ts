/*
 * Runs the acceptance of provider events through a failure between its two writes. The first
 * attempt has the run store's acceptEventBatch replaced by a rejection; the second sends the same
 * events with the real method and must bring the run to its end.
 */
import { expect, it } from 'vitest'
import { FIXED_CANCELS } from '#shared/assistant/provider/stream-failures.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { createAssistantProviderStreamJournal } from '../../records/streams/stream-journal.ts'
import { createAssistantOwnedProviderEventStoreV1 } from '../../store/provider-events.ts'
import { openRunStore, REQUEST, startRun } from './testing.ts'

const RUN = { ...REQUEST, providerRunId: 'cloud-1' }
const eventOf = (sequence: number, type: string, payload: object) => ({
  version: 'provider-stream-v1',
  runId: 'cloud-1',
  sequence,
  type,
  payload,
})

it('counts what the event journal holds, also after a cut between the two', async () => {
  const rootDirectory = temporaryFolder()
  const processRunStore = openRunStore(rootDirectory)
  await startRun(processRunStore)
  const providerJournal = createAssistantProviderStreamJournal({ rootDirectory })
  const cut = async () => Promise.reject(new Error('power is gone'))
  // Overrides replace single methods of the run store, while both attempts share one
  // providerJournal, so the second meets whatever the first left there.
  const open = (store: Partial<typeof processRunStore> = {}) =>
    createAssistantOwnedProviderEventStoreV1({ providerJournal, processRunStore: { ...processRunStore, ...store } })
  const events = [
    eventOf(1, 'answer_delta', { text: '海' }),
    eventOf(2, 'cancel', FIXED_CANCELS.get('CLIENT_CANCELLED')!),
  ]
  await expect(open({ acceptEventBatch: cut }).acceptBatch({ ...RUN, events, now: 3 })).rejects.toThrow()
  expect(await processRunStore.read(REQUEST)).toMatchObject({ state: { afterSequence: 0 } })
  // The repeat must neither fail on events it has seen nor count them twice: afterSequence goes
  // from 0 to 2.
  await open().acceptBatch({ ...RUN, events, now: 4 })
  const terminal = { type: 'cancel', reasonCode: 'CLIENT_CANCELLED' }
  expect(await processRunStore.read(REQUEST)).toMatchObject({ state: { afterSequence: 2, terminal } })
})
