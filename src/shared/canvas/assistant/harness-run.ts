/** The page's bounded copy of one run of the agent loop. */
export interface HarnessRunRecord {
  readonly version: 1
  readonly runId: string
  readonly workflowScopeKey: string
  readonly kind: string
  readonly status: string
}
