/*
 * Builds a storyboard from a script in rounds that depend on one another: the table, its template,
 * the picture drafts, the links and the layout. Later rounds use references from the answers to
 * earlier ones, so their order must stay. Shots, rows, drafts and references share one index,
 * which is what joins a picture to its row.
 */
import { asList, asRecord, asText } from '#shared/kit/values.ts'
import { ask, type Call, type Recipe, Stuck } from './recipe.ts'

/** More generations than this a task may not have. */
const MAX_SHOTS = 8
const TITLES = ['镜号', '画面内容']

export function shotsOf(script: string): readonly string[] {
  // A closing mark stays with its sentence, while a line break only separates: 清晨的湖边。一只白鹭飞起。 gives
  // two shots. `match` returns null when nothing fits.
  const sentences = script.match(/[^。！？!?\n]+[。！？!?]?/g) ?? []
  return sentences.map((sentence) => sentence.trim().slice(0, 1_000)).filter(Boolean)
}

/** A table of the shots, and a picture draft for each, linked to its row. */
export function* makeStoryboard({ body }: { readonly body: string }): Recipe {
  const all = shotsOf(body)
  const shots = all.slice(0, MAX_SHOTS)
  if (shots.length === 0) throw new Stuck('请在冒号后面写出剧本，每句话会成为一个镜头。')
  const rows = shots.map((shot, index) => [String(index + 1), shot])
  const table = { kind: 'table', title: '分镜表', titles: TITLES, rows }
  const [created] = yield* ask('先把剧本整理成表格。', ['canvas_create_draft', table])
  const nodeRef = asText(created!.nodeRef)
  yield* ask('读取表格，再确定格式。', ['canvas_read_node', { nodeRef }])
  // Only rows of such a template can be linked.
  const replacement = { nodeRef, operation: 'replace-table', template: 'shot-list', titles: TITLES, rows }
  yield* ask('把表格调整为分镜表。', ['canvas_edit_table', replacement])
  const drafts = shots.map((content, index): Call => {
    return ['canvas_create_draft', { kind: 'image', title: `镜头${index + 1}`, content }]
  })
  // The read stands first, so the remaining answers are the pictures in the order of the shots. It
  // follows the change of template, since the links need the rows of the changed table.
  const [read, ...pictures] = yield* ask(
    '读取分镜，再为每个镜头准备图片草稿。',
    ['canvas_read_node', { nodeRef }],
    ...drafts,
  )
  const pictureRefs = pictures.map((picture) => asText(picture.nodeRef))
  const rowRefs = asList(asRecord(read!.content).rows).map((row) => asText(asRecord(row).rowRef))
  const links = pictureRefs.map((targetRef, index): Call => {
    return ['canvas_connect', { operation: 'connect', sourceRef: nodeRef, sourceRowRef: rowRefs[index]!, targetRef }]
  })
  yield* ask('把每个镜头安排到对应的图片。', ...links)
  yield* ask('最后整理位置。', ['canvas_layout', { nodeRefs: [nodeRef, ...pictureRefs], layout: 'auto' }])
  const told = `分镜表和 ${shots.length} 个图片草稿已经放在画布上。说“生成这些草稿”就开始生成。`
  // Of 11 sentences 8 become shots, and the user is told that 3 were left out.
  return all.length > MAX_SHOTS
    ? `${told}一次最多 ${MAX_SHOTS} 个镜头，其余 ${all.length - MAX_SHOTS} 句没有放入。`
    : told
}
