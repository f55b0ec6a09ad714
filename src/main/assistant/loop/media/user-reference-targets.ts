/*
 * Turns the name by which the model calls an object into the private id behind it, if the user's
 * own messages point to exactly one such object. Both exported resolvers go through targetsOf,
 * which gathers the ids of the run's messages, reads their attachments from the thread store and
 * works out a name for each locator to compare with the one asked for. Nothing is written or kept
 * between calls. A closed run, no match and several matches end in the same failReference().
 */
import { MAIN_HARNESS_PROTOCOL } from '#shared/assistant/runtime/run-terms.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import { unique } from '#shared/kit/values.ts'
import type { HarnessRunMethods, HarnessThreadMethods } from '../../records/harness/store-methods.ts'
import {
  classifyUserReferences,
  failReference,
  groupIdOf,
  referenceIdentity,
  referenceOf,
} from '../../records/media/user-references.ts'
import { harnessRegistryPolicy } from '../../records/registry/revisions.ts'
import type { CoreRunStore } from '../../store/types.ts'
import { threadScopeOf } from '../../store/thread-of-run.ts'

// The model may name an object that it has not read, when the user pointed at it in a message to this task.

export interface UserReferenceStore {
  readonly runStore: Pick<CoreRunStore, 'getRun'> &
    Pick<HarnessRunMethods, 'readHarnessModelSession' | 'readHarnessGoalInputs' | 'readHarnessMessageMediaPreparation'>
  readonly threadStore: Pick<HarnessThreadMethods, 'readHarnessMessageAttachmentLocators'>
}

interface Wanted {
  readonly runtimeStore: UserReferenceStore
  readonly scope: RunScope
  readonly ref: string
}

/** The private ids of the user's own references of one kind that carry this name. */
async function targetsOf(
  { runtimeStore, scope, ref }: Wanted,
  kind: 'text' | 'group',
  groupReferences: boolean,
): Promise<string> {
  const { runStore, threadStore } = runtimeStore
  const run = await runStore.getRun({ scope })
  // A missing run fails here too, since its protocol reads as undefined.
  const isOpen = run?.runtimeProtocol === MAIN_HARNESS_PROTOCOL && !run.stopIntent && !run.terminal
  if (!isOpen) return failReference()
  // Without a budget offer there is no revision: both policy flags stay undefined, so only the
  // first goal's message is searched and the identity gets no run digest.
  const revision = (await runStore.readHarnessModelSession({ scope })).state.budgetOffer?.registryRevision
  const { goalAttachments, stableUserReferences } = revision === undefined ? {} : harnessRegistryPolicy(revision)
  const messageIds = [run.goal.sourceMessageId]
  if (goalAttachments) {
    const { intent } = (await runStore.readHarnessMessageMediaPreparation({ scope })).state
    const { applications } = (await runStore.readHarnessGoalInputs({ scope })).state
    if (intent) messageIds.push(intent.messageId)
    messageIds.push(...applications.map(({ nextGoal }) => nextGoal.sourceMessageId))
  }
  const identity = referenceIdentity(scope, stableUserReferences ? run.runDigest : undefined)
  // A set, so that one object attached to two messages still counts as one target.
  const ids = new Set<string>()
  for (const messageId of unique(messageIds)) {
    const question = { scope: threadScopeOf(scope), messageId }
    const { attachmentRefs } = await threadStore.readHarnessMessageAttachmentLocators(question)
    for (const locator of classifyUserReferences(attachmentRefs, { groupReferences }).locators) {
      if (locator.kind !== kind || referenceOf(identity, locator) !== ref) continue
      ids.add(kind === 'group' ? groupIdOf(locator) : locator.nodeId)
    }
  }
  // One id is the answer. With none, id is undefined; with two, others holds one entry, and the
  // name is ambiguous.
  const [id, ...others] = ids
  return id !== undefined && others.length === 0 ? id : failReference()
}

export async function resolveUserTextReference({
  groupReferences = false,
  ...wanted
}: Wanted & { readonly groupReferences?: boolean }) {
  return Object.freeze({ nodeId: await targetsOf(wanted, 'text', groupReferences), userTextReference: true } as const)
}

export async function resolveUserGroupReference(wanted: Wanted) {
  return Object.freeze({ id: await targetsOf(wanted, 'group', true), userGroupReference: true } as const)
}
