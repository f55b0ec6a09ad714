import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'
import type { WorkflowPayload } from '#shared/bridge/workflow-payload.ts'

/** A small valid canvas, stored as `<id>.kelpflow.json`. */
export function testCanvas(id = 'a', draft: object = {}, header: object = {}): WorkflowPayload {
  return {
    version: 1,
    workflow: { id, title: `画布 ${id}`, fileName: `${id}.kelpflow.json`, updatedAt: 1_000, ...header },
    draft: { nodes: [], edges: [], ...draft },
  }
}

/** Writes a text as it is and anything else as JSON, creating the folders on the way. */
export function putFile(path: string, content: unknown): void {
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, typeof content === 'string' ? content : JSON.stringify(content))
}

export const textOf = (path: string): string => readFileSync(path, 'utf8')
export const jsonOf = (path: string): unknown => JSON.parse(textOf(path))

/** The document of a draft whose materials hold `data`, one each. */
export const documentShowing = (...data: readonly object[]) => ({
  nodes: data.map((each, index) => ({ id: `node-${index}`, type: 'tessary-v2-material', data: each })),
})
