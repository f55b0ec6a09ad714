/*
 * Tries the stop of a run that is known from storage alone, with the journal in a temporary folder
 * and a fetch that notes addresses instead of calling out. Each test connects afresh, so neither
 * runs nor posted addresses are shared. The table proves that a refused stop posts nothing; the
 * last test follows one run from a stop that gets through to a journal that already holds its end.
 */
import { expect, it } from 'vitest'
import { FIXED_CANCELS } from '#shared/assistant/provider/stream-failures.ts'
import { temporaryFolder } from '#main/platform/files/testing.ts'
import { createAssistantProviderStreamJournal } from '../../records/streams/stream-journal.ts'
import { createAssistantOwnedProviderEventStoreV1 } from '../../store/provider-events.ts'
import { IDENTITY, openRunStore, REQUEST, startRun } from '../store/testing.ts'
import { createAssistantProviderProcessStreamCancelV1 } from './stream-cancel.ts'

const { capability } = IDENTITY
const RUN = { ...REQUEST, providerRunId: 'cloud-1' }

/**
 * Each part is spread over valid defaults, so a case names just the field it breaks.
 */
interface Changes {
  readonly cloud?: object
  readonly request?: object
  readonly settings?: object
}

async function connect() {
  const processRunStore = openRunStore()
  await startRun(processRunStore)
  const providerJournal = createAssistantProviderStreamJournal({ rootDirectory: temporaryFolder() })
  const providerEvents = createAssistantOwnedProviderEventStoreV1({ providerJournal, processRunStore })
  const posted: string[] = []
  // The map of active runs is empty, so cancel finds no owner and cancelPersisted has to work from
  // the stores.
  const { cancel, cancelPersisted } = createAssistantProviderProcessStreamCancelV1({
    active: new Map(),
    clock: () => 2_000,
    fetchImpl: async (address) => {
      posted.push(address as string)
      return Response.json({ ok: true }) as never
    },
    processRunStore,
    providerEvents,
  })
  const stop = ({ cloud, request, settings }: Changes = {}) =>
    cancelPersisted({
      config: { cloud: { appId: 'app', modelId: 'model', processStream: capability, ...cloud } },
      request: { streamScope: REQUEST.scope, requestId: REQUEST.requestId, modelPurpose: 'task', ...request },
      cloudSettings: { baseUrl: 'https://service.example', accessToken: 'token', ...settings },
    })
  return { cancel, stop, posted, processRunStore, providerJournal }
}

// The third column is a status where the stop answers with a refusal, and an error code where it
// rejects because the stored identity differs from the given one.
it.each<readonly [string, Changes, string]>([
  ['a malformed scope', { request: { streamScope: {} } }, 'invalid'],
  ['no request id', { request: { requestId: '' } }, 'invalid'],
  ['another purpose', { request: { modelPurpose: 'chat' } }, 'unavailable'],
  ['no application', { cloud: { appId: ' ' } }, 'unavailable'],
  ['no address', { settings: { baseUrl: 1 } }, 'unavailable'],
  ['nobody signed in', { settings: { accessToken: '' } }, 'unavailable'],
  ['another request', { request: { requestId: 'other' } }, 'IDENTITY_CONFLICT'],
  ['another capability', { cloud: { processStream: { ...capability, toolEvents: false } } }, 'IDENTITY_CONFLICT'],
])('a stop with %s does not reach the service', async (_what, changes, refusal) => {
  const { stop, posted } = await connect()
  // An answer gives its status and a rejection its error as text, so one toContain covers both.
  const answer = await stop(changes).then(({ status }) => status, String)
  expect(answer).toContain(refusal)
  expect(posted).toEqual([])
})

it('reaches the service for as long as the run has not ended', async () => {
  const { cancel, stop, posted, processRunStore, providerJournal } = await connect()
  expect(await cancel({ scope: {} })).toEqual({ ok: false, status: 'invalid' })
  expect(await cancel(REQUEST)).toEqual({ ok: false, status: 'not-found' })
  expect(await stop()).toEqual({ ok: true, status: 'cancel-requested' })
  expect(posted).toEqual(['https://service.example/runtime/process-streams/cloud-1/cancel?appId=app'])

  // The end is in the stream's journal, and the run had no time to count it.
  const payload = FIXED_CANCELS.get('CLIENT_CANCELLED')!
  const event = { version: 'provider-stream-v1', runId: 'cloud-1', sequence: 1, type: 'cancel', payload }
  const cut = { ...processRunStore, acceptEventBatch: () => Promise.reject(new Error('power is gone')) }
  const dying = createAssistantOwnedProviderEventStoreV1({ providerJournal, processRunStore: cut })
  await expect(dying.accept({ ...RUN, event, now: 2_000 })).rejects.toThrow('power is gone')
  // This stop reads a run that is still open, and reconcile then brings in the end from the
  // journal, hence 'terminal'. The next one finds the end in the run itself and is refused before
  // the journal is asked.
  expect(await stop()).toEqual({ ok: false, status: 'terminal' })
  expect(await stop()).toEqual({ ok: false, status: 'not-found' })
})
