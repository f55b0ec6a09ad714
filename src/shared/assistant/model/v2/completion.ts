/*
 * Binds the shared completion codec to the names and the digest of turn protocol 2, and refuses a
 * completed turn of another protocol before its history is compared with the next input.
 */
import { createCompletionCodec } from '../completion.ts'
import { v2Digests } from '../digests.ts'
import type { CompletedTurn, TurnInput } from '../wire-records.ts'
import { v2Shape } from './shape.ts'

const gate = createCompletionCodec({
  protocol: 'model-turn-v2',
  inputProtocol: 'model-turn-input-v2',
  completionDigest: v2Digests.completionDigest,
})

export const { acceptCompletedTurn } = gate

export function assertAppendOnlyHistory(previous: TurnInput, result: CompletedTurn, next: TurnInput): true {
  v2Shape.assert(result.protocol === 'model-turn-v2')
  return gate.assertAppendOnlyHistory(previous, result, next)
}
