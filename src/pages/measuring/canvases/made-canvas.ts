import { normalizeCanvasDraft } from '#shared/canvas/draft/canvas-draft.ts'
import { createShotListTableData } from '#shared/canvas/table/templates.ts'
import { testDraft, testEdge, testGroup, testNode } from '#shared/canvas/testing.ts'
import type { CanvasDraft, CanvasDraftNode } from '#shared/canvas/types.ts'
import type { MeasuredScenarioId } from '#shared/measuring/ids.ts'
import { SHIPPED_MEDIA } from '#shared/measuring/shipped-media.ts'

const CELL = Object.freeze({ width: 560, height: 560 })
const PLANNING_ROW_HEIGHT = 380
const SAVED_VIEW = Object.freeze({ x: 90, y: 110, scale: 0.55 })
/** A table of the storyboard template is wider than any other card. */
const TABLE_CELLS = 3
const PROSE = '清晨六点，雾还没有散。镜头从湖面缓缓升起，越过一片金黄的芦苇，远处的雪山被第一缕阳光点亮。'

/** Of every scenario that brings no canvas of the user's: how many nodes plan, and how many show a medium. */
const CONTENTS: Readonly<Partial<Record<MeasuredScenarioId, { readonly planning: number; readonly media: number }>>> = {
  'planning-30-v1': { planning: 30, media: 0 },
  'planning-100-v1': { planning: 100, media: 0 },
  'planning-300-v1': { planning: 300, media: 0 },
  'media-real-30-v1': { planning: 0, media: 30 },
  'v3-small-7-v1': { planning: 7, media: 0 },
  'v3-media-130-v1': { planning: 100, media: 30 },
}

interface Place {
  readonly x: number
  readonly y: number
}

/** `addressOf` gives the path under which the page finds a shipped medium. */
function mediumNode(index: number, place: Place, addressOf: (name: string) => string): CanvasDraftNode {
  const { kind, name, width, height, poster } = SHIPPED_MEDIA[index]!
  return testNode('material', `medium-${index + 1}`, {
    ...place,
    data: {
      kind,
      fileName: name,
      filePath: addressOf(name),
      previewWidth: width,
      previewHeight: height,
      ...(poster && { thumbnailPath: addressOf(poster) }),
    },
  })
}

function planningNode(index: number, place: Place): CanvasDraftNode {
  const id = `plan-${index + 1}`
  if (index % 10 === 3) return testNode('table', id, { ...place, data: createShotListTableData() })
  const text = `第 ${index + 1} 镜\n${PROSE.repeat(1 + (index % 4))}`
  return testNode('text', id, { ...place, data: { text } })
}

/** Rows of cells, in which a table takes the room of several. */
function placeInRows(
  count: number,
  columns: number,
  height: number,
  cellsOf: (index: number) => number,
): readonly Place[] {
  let [column, row] = [0, 0]
  return Array.from({ length: count }, (_, index) => {
    const cells = cellsOf(index)
    if (column > 0 && column + cells > columns) [column, row] = [0, row + 1]
    const place = { x: column * CELL.width, y: row * height }
    column += cells
    return place
  })
}

/** Null for a scenario that measures a canvas of the user's. */
export function makeCanvas(scenarioId: MeasuredScenarioId, addressOf: (name: string) => string): CanvasDraft | null {
  const contents = CONTENTS[scenarioId]
  if (!contents) return null
  const { planning, media } = contents
  const count = planning + media
  const columns = Math.max(TABLE_CELLS, Math.ceil(Math.sqrt(count * 1.4)))
  const isTable = (index: number) => index >= media && (index - media) % 10 === 3
  const places = placeInRows(count, columns, media > 0 ? CELL.height : PLANNING_ROW_HEIGHT, (index) =>
    isTable(index) ? TABLE_CELLS : 1,
  )
  const nodes = places.map((place, index) =>
    index < media ? mediumNode(index, place, addressOf) : planningNode(index - media, place),
  )
  const plans = nodes.slice(media)
  // Two texts after each table belong together, and each plan leads to the next.
  const groups = plans.flatMap((node, index) => {
    const members = plans.slice(index + 1, index + 3)
    const isRow = members.length === 2 && members[0]!.position.y === members[1]!.position.y
    return index % 10 === 3 && isRow ? testGroup(`group-${node.id}`, members) : []
  })
  const edges = plans.slice(1).flatMap(({ id }, index) => (index % 3 === 0 ? testEdge(plans[index]!.id, id) : []))
  return normalizeCanvasDraft(testDraft({ nodes, edges, groups, viewport: SAVED_VIEW }))
}
