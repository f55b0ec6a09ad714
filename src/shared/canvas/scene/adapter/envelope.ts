import { asList, asRecord, asText, type UnknownRecord } from '#shared/kit/values.ts'
import type { CanvasDraft } from '../../types.ts'
import { freezeDeep } from '../freeze.ts'
import { FrozenMap } from '../frozen-map.ts'
import type { SceneCollection } from '../snapshot.ts'
import { runtimeEdgeFromDraft } from './from-draft.ts'

export type DraftList = SceneCollection['list']
export type DraftRecords = Readonly<Partial<Record<DraftList, readonly unknown[]>>>

/** The draft that a scene came from: it supplies everything that the scene does not model. */
export interface Envelope {
  readonly source: CanvasDraft
  /** By id. One that the scene lacks is not written, but waits for an undo to bring its item back. */
  readonly records: Readonly<Record<DraftList, FrozenMap<string, UnknownRecord>>>
}

function entriesOf(list: DraftList, records: DraftRecords): [string, UnknownRecord][] {
  return asList(records[list]).map((stored) => {
    const record = freezeDeep(asRecord(stored))
    return [asText(record.id) || (list === 'edges' && runtimeEdgeFromDraft(record)?.id) || '', record]
  })
}

export function withSourceRecords({ source, records }: Envelope, added: DraftRecords): Envelope {
  const add = (list: DraftList) => records[list].with(entriesOf(list, added))
  return Object.freeze({ source, records: { nodes: add('nodes'), edges: add('edges'), groups: add('groups') } })
}

export function createEnvelope(draft: CanvasDraft): Envelope {
  const source = freezeDeep(draft)
  const index = (list: DraftList) => new FrozenMap(entriesOf(list, source))
  return Object.freeze({ source, records: { nodes: index('nodes'), edges: index('edges'), groups: index('groups') } })
}
