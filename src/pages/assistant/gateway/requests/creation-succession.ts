import { isNextCreationContext } from '#shared/assistant/formats/creation-context.ts'
import type { CanvasBinding } from '../types.ts'

/** Whether the canvas changed by exactly one placement and by nothing else. */
export const isCreationContextAdvancedByOne = (
  { creationContext: before }: Pick<CanvasBinding, 'creationContext'>,
  { creationContext: after }: Pick<CanvasBinding, 'creationContext'>,
): boolean =>
  !!before &&
  !!after &&
  after.sceneRevision === before.sceneRevision + 1 &&
  isNextCreationContext(before, after, { contentSteps: 0 })
