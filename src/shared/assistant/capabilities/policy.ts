import type { NodeKind } from '#shared/canvas/types.ts'

// What the assistant may do with each kind of node and relation, and at which risk. The page publishes this table with
// every message, and the main process accepts no other.

export const NODE_KINDS = [
  'text',
  'table',
  'image',
  'video',
  'audio',
  'material',
  'document',
] as const satisfies readonly NodeKind[]
export const RELATION_KINDS = ['group', 'edge'] as const
export type RelationKind = (typeof RELATION_KINDS)[number]
export type CapabilityKind = NodeKind | RelationKind

export const RISK_VALUES = ['read', 'low', 'confirm'] as const
export type Risk = Readonly<Record<string, (typeof RISK_VALUES)[number]>>

export interface NodePolicy {
  readonly create: boolean
  readonly mode?: 'text' | 'table'
  readonly writableFields: readonly string[]
  readonly risk: Risk
}

const MEDIA: NodePolicy = {
  create: true,
  writableFields: ['configuration', 'prompt', 'title'],
  risk: { focus: 'read', move: 'low', read: 'read', runGeneration: 'confirm', updateDraft: 'low' },
}
const FILE: NodePolicy = {
  create: false,
  writableFields: [],
  risk: { connect: 'low', focus: 'read', group: 'low', move: 'low', read: 'read', replaceSource: 'confirm' },
}

export const NODE_POLICY: Readonly<Record<NodeKind, NodePolicy>> = Object.freeze({
  text: {
    create: true,
    mode: 'text',
    writableFields: ['text', 'textLayout', 'title'],
    risk: { append: 'low', focus: 'read', move: 'low', read: 'read', replace: 'confirm', switchMode: 'confirm' },
  },
  table: {
    create: true,
    mode: 'table',
    writableFields: ['columns', 'rows', 'tableDisplay', 'template', 'title'],
    risk: {
      appendRows: 'low',
      focus: 'read',
      move: 'low',
      patchCells: 'low',
      read: 'read',
      removeColumns: 'confirm',
      removeRows: 'confirm',
      replace: 'confirm',
      replaceTemplate: 'confirm',
      switchMode: 'confirm',
    },
  },
  image: MEDIA,
  video: MEDIA,
  audio: MEDIA,
  material: FILE,
  document: FILE,
})

export const RELATION_POLICY: Readonly<Record<RelationKind, Risk>> = Object.freeze({
  group: { create: 'low', read: 'read', removeMembers: 'confirm', update: 'low' },
  edge: { create: 'low', read: 'read', remove: 'confirm', replace: 'confirm' },
})

/** Of the whole descriptor, with the media that it offers. The summary around it holds 128 KiB. */
export const MAX_PUBLIC_BYTES = 96 * 1024
