import type { RunScope } from '../kit/runtime-scopes.ts'
import type { UnknownRecord } from '../kit/values.ts'
import { request } from './channel.ts'

export interface SelfTestCase {
  readonly status: 'passed' | 'failed'
  readonly title: string
  readonly detail: string
}

export interface SelfTestReport {
  readonly mode: 'local' | 'model'
  /** One line for people. */
  readonly summary: string
  /** How many cases have failed. */
  readonly failed: number
  readonly cases: readonly SelfTestCase[]
}

export interface SavedProof {
  /** The nodes that the canvas file holds. */
  readonly nodes: readonly unknown[]
  /** Whether the file proves the change, as it was planned. */
  readonly isProven: boolean
}

/** Answered only while the application tests itself. */
export const SELF_TEST_CHANNELS = Object.freeze({
  /** `plan` is what was to be changed; without one, only the nodes are read. Null: the file could not be read. */
  readSelfTestCanvas: request<[{ readonly scope: RunScope; readonly plan?: UnknownRecord }], SavedProof | null>(
    'desktop:read-self-test-canvas',
  ),
  finishSelfTest: request<[SelfTestReport], void>('desktop:finish-self-test'),
})
