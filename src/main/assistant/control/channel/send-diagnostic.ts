/*
 * Follows one attempt to send a message and, when it fails, writes a single warning line and tells
 * an observer. The caller reports each stage as it is reached, and `failed` names the last one.
 * Until `prepared` has seen a submit command a failure is dropped, so an error during validation,
 * or in another kind of command, leaves no line.
 */
import { randomUUID } from 'node:crypto'
import type { RuntimeCommand } from '#shared/bridge/assistant-runtime.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { matches } from '#shared/kit/records.ts'
import type { ThreadScope } from '#shared/kit/runtime-scopes.ts'
import { asList, asRecord } from '#shared/kit/values.ts'
import type { SenderEvent } from '#main/storage/grants/types.ts'

export type SendPhase = 'validation' | 'binding' | 'reference-authority' | 'task-start'

export interface SendFailure {
  readonly phase: SendPhase
  readonly code: string
  readonly referenceCount: number
  readonly elapsedMs: number
}

type Observer = (failure: SendFailure) => void

export type CaptureSend = (event: SenderEvent, scope: ThreadScope) => Observer | undefined

export interface SendDiagnostic {
  readonly observe: (observer: Observer) => void
  readonly prepared: (command: RuntimeCommand) => void
  readonly references: () => void
  readonly execution: () => void
  readonly failed: (error: unknown) => void
}

const MAX_REFERENCES = 4

/** A message that could not be sent leaves one line that says how far it came, and nothing of what it said. */
export function beginAssistantSendDiagnostic({
  capture,
  event,
}: {
  readonly capture: CaptureSend | undefined
  readonly event: SenderEvent
}): SendDiagnostic {
  const attemptId = randomUUID()
  const startedAt = performance.now()
  let phase: SendPhase = 'validation'
  let isSubmit = false
  let referenceCount = 0
  let observer: Observer | undefined

  function quietly<Value>(work: () => Value): Value | undefined {
    try {
      return work()
    } catch {
      return undefined
    }
  }

  return Object.freeze<SendDiagnostic>({
    observe: (given) => void (observer = given),
    prepared(command) {
      phase = 'binding'
      isSubmit = command.type === 'submit'
      // Seven references are reported as 4, so a 4 in the line means four or more.
      referenceCount = Math.min(MAX_REFERENCES, asList(asRecord(command).referenceAssets).length)
      // An observer that `capture` returns replaces the one given through `observe`. If there is
      // no `capture`, or it throws or returns undefined, the earlier one stays.
      if (command.type === 'submit') observer = quietly(() => capture?.(event, command.scope)) ?? observer
    },
    references: () => void (phase = 'reference-authority'),
    execution: () => void (phase = 'task-start'),
    failed(error) {
      if (!isSubmit) return
      const known = errorCode(error)
      // A code has 2 to 101 capitals, digits and underscores and starts with a letter. Anything
      // else becomes UNCLASSIFIED, which keeps free text of an error out of the line.
      const code = matches(known, /^[A-Z][A-Z0-9_]{1,100}$/) ? known : 'UNCLASSIFIED'
      const elapsedMs = Math.floor(performance.now() - startedAt)
      // An observer that throws must not keep the warning below from being written.
      quietly(() => observer?.({ phase, code, referenceCount, elapsedMs }))
      const at = new Date().toISOString()
      const schema = 'assistant-send-failure-v1'
      const record = { schema, attemptId, at, phase, code, referenceCount, elapsedMs }
      console.warn(`[ASSISTANT_SEND_FAILURE] ${JSON.stringify(record)}`)
    },
  })
}
