import type { Point } from '#shared/canvas/types.ts'
import type { Release } from '#shared/kit/disposal.ts'
import type { PortAnchorOverride, PointerTarget } from '../engine/ports.ts'
import type { PointerMenuAction } from '#pages/ui/pointer-menu.tsx'
import { CANCELED, type ActionResult } from './action-result.ts'

/** What the frame and its commands ask of features that are made after them. */
export interface WorkspaceSlots {
  readonly openTextEditor: (nodeId: string) => boolean
  readonly closeTextEditor: () => void
  /** `at` is a world point: the cell there is the one to be edited. */
  readonly openTableEditor: (
    nodeId: string,
    options?: { readonly fullscreen?: boolean; readonly at?: Point },
  ) => boolean
  /** Where a row's port lies while the table's editor is scrolled. */
  readonly getPortAnchorOverride: PortAnchorOverride
  /** The user opens the editor of an image, video or audio node; any other node is left alone. */
  readonly activateProductionEditor: (nodeId: string) => unknown
  /** False while the editor that a focus cue asks for is not on screen yet. */
  readonly prepareTargetPresentation: (nodeId: string, presentation: 'inspect' | 'edit-prompt') => boolean
  readonly selectImageCandidate: (nodeId: string, candidateId: string) => unknown
  /** False when the node's candidates have changed meanwhile. */
  readonly splitImageCandidates: (nodeId: string, all: boolean) => boolean
  /** Opens the name of the node or group whose title lies at a world point. */
  readonly renameAt: (point: Point) => boolean
  /** A click, not a drag, on a node. */
  readonly onNodePrimaryAction: (nodeId: string) => void
  /** A tool works on the node, so nothing else may edit it. */
  readonly isNodeHeld: (nodeId: string) => boolean
  readonly getMenuActions: (target: PointerTarget) => readonly PointerMenuAction[]
  readonly runMenuAction: (actionId: string, target: PointerTarget, originWorld: Point) => Promise<ActionResult>
}

const EMPTY: WorkspaceSlots = {
  openTextEditor: () => false,
  closeTextEditor() {},
  openTableEditor: () => false,
  getPortAnchorOverride: () => null,
  activateProductionEditor() {},
  prepareTargetPresentation: () => true,
  selectImageCandidate() {},
  splitImageCandidates: () => false,
  renameAt: () => false,
  onNodePrimaryAction() {},
  isNodeHeld: () => false,
  getMenuActions: () => [],
  runMenuAction: async () => CANCELED,
}

export interface SlotBoard {
  /** Stable functions: each calls whatever fills its slot at that moment. */
  readonly slots: WorkspaceSlots
  readonly fillSlots: (filling: Partial<WorkspaceSlots>) => Release
}

export function createSlotBoard(): SlotBoard {
  let fillings: readonly Partial<WorkspaceSlots>[] = [EMPTY]
  const forward =
    (name: keyof WorkspaceSlots) =>
    (...values: unknown[]): unknown =>
      Reflect.apply(fillings.findLast((filling) => filling[name])![name]!, undefined, values)
  const names = Object.keys(EMPTY) as (keyof WorkspaceSlots)[]

  return Object.freeze<SlotBoard>({
    slots: Object.freeze({ ...EMPTY, ...Object.fromEntries(names.map((name) => [name, forward(name)])) }),
    fillSlots(filling) {
      fillings = [...fillings, filling]
      return () => void (fillings = fillings.filter((other) => other !== filling))
    },
  })
}
