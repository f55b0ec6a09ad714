import { canonicalJson } from '#shared/kit/canonical-json.ts'
import type { GoalInputs } from '../goals/types.ts'
import type { HarnessModelSession } from '../model/types.ts'
import { harnessUsesGoalContinuation } from '../registry/revisions.ts'
import type { AssistantRun, RunGoal } from '../runs/types.ts'

type NextGoal = Pick<RunGoal, 'revision'> & Partial<RunGoal>

/** The goals to which the user's messages led, in order, or null where one does not follow from its message. */
function goalChain(
  { requests, applications }: GoalInputs,
  runDigest: string,
  first: NextGoal,
): readonly NextGoal[] | null {
  const chain = [first]
  for (const [index, { requestIndex, nextGoal, sourceMessageDigest }] of applications.entries()) {
    const request = requests[index]
    const follows =
      request?.runDigest === runDigest &&
      requestIndex === index &&
      nextGoal.revision === chain.at(-1)!.revision + 1 &&
      nextGoal.sourceMessageId === request.message.sourceMessageId &&
      nextGoal.summary === request.message.body &&
      sourceMessageDigest === request.sourceMessageDigest
    if (!follows) return null
    chain.push(nextGoal)
  }
  return chain
}

/**
 * Whether the run's goal, steered since, still stands on what the user approved for the first one, and `revision` is
 * one of the goals in between. It grants nothing by itself.
 */
export function inheritedGoalRevision(
  { runDigest, goal }: Pick<AssistantRun, 'runDigest' | 'goal'>,
  session: HarnessModelSession | undefined,
  inputs: GoalInputs | undefined,
  revision: number,
): boolean {
  const { budgetOffer: offer, budgetDecision } = session ?? {}
  const policy = offer?.executionPolicy
  const isApproved =
    policy !== undefined &&
    harnessUsesGoalContinuation(offer!.registryRevision) &&
    budgetDecision?.decision === 'approve' &&
    runDigest === offer!.runDigest &&
    runDigest === policy.runDigest &&
    policy.goalRevision === offer!.goalRevision
  if (!isApproved || !inputs?.applications.length) return false
  const chain = goalChain(inputs, runDigest, { revision: offer!.goalRevision })
  return (
    chain !== null &&
    chain.some((link) => link.revision === revision) &&
    canonicalJson(goal) === canonicalJson(chain.at(-1))
  )
}
