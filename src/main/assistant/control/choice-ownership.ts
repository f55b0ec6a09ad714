/*
 * Remembers in memory which choices are held, under a key made of the thread scope and the
 * submission id. Whoever gets true from `acquire` has to call `release` afterwards, since a hold
 * does not expire. Each created instance has its own set, so it knows nothing of holds in another
 * instance or from before a restart.
 */
import { type ThreadScope, scopeDigest, threadScope } from '#shared/kit/runtime-scopes.ts'
import { isRecord } from '#shared/kit/values.ts'

const MAX_ID_LENGTH = 160

export interface OwnedChoice {
  readonly scope: ThreadScope
  readonly submissionId: string
}

/** Keeps two recordings of one message's choice apart, and a repair away from one that is going on. */
export interface ChoiceOwnership {
  /** False when somebody holds it. */
  readonly acquire: (choice: OwnedChoice) => boolean
  readonly owns: (choice: OwnedChoice) => boolean
  readonly release: (choice: OwnedChoice) => boolean
}

function keyOf(choice: OwnedChoice): string {
  const submissionId: unknown = isRecord(choice) ? choice.submissionId : undefined
  const isId = typeof submissionId === 'string' && submissionId.trim() !== '' && submissionId.length <= MAX_ID_LENGTH
  if (!isId) throw new Error('ASSISTANT_RUNTIME_CHOICE_OWNERSHIP_INVALID')
  return `${scopeDigest(threadScope(choice.scope))}:${submissionId}`
}

export function createAssistantRuntimeChoiceOwnershipV1(): ChoiceOwnership {
  const held = new Set<string>()
  return Object.freeze<ChoiceOwnership>({
    acquire(choice) {
      // Nothing is awaited between the look and the add, so two callers cannot both get true.
      const key = keyOf(choice)
      if (held.has(key)) return false
      held.add(key)
      return true
    },
    owns: (choice) => held.has(keyOf(choice)),
    // False when nobody held it.
    release: (choice) => held.delete(keyOf(choice)),
  })
}
