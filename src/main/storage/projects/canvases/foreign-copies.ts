import { randomUUID } from 'node:crypto'
import { WORKFLOW_FILE_SUFFIX, type WorkflowPayload, type WorkflowSummary } from '#shared/bridge/workflow-payload.ts'

// A copy that another program made of a canvas file still holds the name and the id of the original. Under them it can
// neither be told from the original nor be saved.

const copyTitle = (title: string) => `${title}（副本）`

/** Every row gets an id of its own; the canvas whose file is named by the id keeps it. */
export function tellCopiesApart(summaries: readonly WorkflowSummary[]): readonly WorkflowSummary[] {
  function isCopy({ id, fileName }: WorkflowSummary): boolean {
    const alike = summaries.filter((other) => other.id === id)
    const original = alike.find((other) => other.fileName === id + WORKFLOW_FILE_SUFFIX) ?? alike[0]!
    return original.fileName !== fileName
  }
  return summaries.map((summary) => {
    const { fileName, title } = summary
    if (!isCopy(summary)) return summary
    return { ...summary, id: fileName.slice(0, -WORKFLOW_FILE_SUFFIX.length), title: copyTitle(title) }
  })
}

/**
 * The canvas under the name that its file has, and under a new id when another canvas of the list has its own. Without
 * a list nobody knows, and a new id is the safe one.
 */
export function withOwnName(
  payload: WorkflowPayload,
  fileName: string,
  listed: readonly WorkflowSummary[] | null,
): WorkflowPayload {
  const { id, title } = payload.workflow
  const isFree = listed?.every((other) => other.fileName === fileName || other.id !== id)
  const ownId = isFree && id ? {} : { id: `workflow-${randomUUID()}`, title: copyTitle(title) }
  return { ...payload, workflow: { ...payload.workflow, ...ownId, fileName } }
}
