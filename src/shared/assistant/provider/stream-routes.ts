/** Where the runs are that the service drives itself; each path of a run begins with it. */
export const PROCESS_STREAMS_PATH = '/runtime/process-streams'

/** With it the answer to a start names the service's id of the run, before the first event. */
export const PROVIDER_RUN_ID_HEADER = 'x-provider-run-id'

/** The answer to "GET …/by-client-id/:clientRunId?appId=": what became of a start whose own answer was lost. */
export interface ProviderRunLookup {
  readonly ok: true
  readonly runId: string
}
