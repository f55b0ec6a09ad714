import { JsonList } from '#desktop/json-list.ts'
import type { WorkflowPayload } from '#shared/bridge/workflow-payload.ts'
import { deepFreeze } from '#shared/kit/canonical-json.ts'
import type { Steps } from '#shared/kit/steps.ts'
import { isRecord } from '#shared/kit/values.ts'
import { entryStatus } from '../managed-paths.ts'
import type { FoundCanvas } from '../storage-needs.ts'
import type { CanvasPlace } from './canvas-jobs.ts'
import type { CanvasWorker } from './canvas-worker.ts'
import { unpackCanvas } from './packed-canvas.ts'

/**
 * A strict read for a page that is about to show the canvas. With a `place`, references to files of its earlier places
 * lead to the present one.
 */
export async function findCanvas(
  { jobsFor }: Pick<CanvasWorker, 'jobsFor'>,
  filePath: string,
  place?: CanvasPlace,
): Promise<FoundCanvas> {
  const read = await jobsFor(Number(entryStatus(filePath)?.size ?? 0))('readForPage', filePath, place)
  return { ...read, payload: unpackCanvas(read) }
}

function* frozenWithLists(value: unknown): Steps<unknown> {
  if (value instanceof JsonList) {
    const items: unknown[] = []
    for (let index = 0; index < value.length; index += 1) {
      items.push(...deepFreeze(JSON.parse(value.at(index)!) as unknown[]))
      yield
    }
    return Object.freeze(items)
  }
  if (!isRecord(value)) return deepFreeze(value)
  const members: [string, unknown][] = []
  for (const [key, member] of Object.entries(value)) members.push([key, yield* frozenWithLists(member)])
  return Object.freeze(Object.fromEntries(members))
}

/** A found canvas as its file has it, frozen. What a page gets has no items in its long lists. */
export const wholePayload = ({ payload }: Pick<FoundCanvas, 'payload'>): Steps<WorkflowPayload> =>
  frozenWithLists(payload) as Steps<WorkflowPayload>
