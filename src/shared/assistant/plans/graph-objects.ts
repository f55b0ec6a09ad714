import type { VisibleGraphRef } from '../formats/references.ts'

export type GraphObjectKind = 'node' | 'group' | 'edge'

/** What a tool result publishes about one object. The model sees everything but `id`. */
export interface GraphObjectBinding {
  readonly kind: GraphObjectKind
  readonly id: string
  readonly ref: VisibleGraphRef
  readonly title: string
  readonly factsDigest: string
}

/** An object that a graph tool's arguments name, with the call whose result published it. */
export interface GraphTarget extends GraphObjectBinding {
  readonly sourceCallId: string
}

/** A node known only from a read or a creation: its title and facts still have to be observed. */
export interface UnobservedNodeTarget extends Omit<GraphTarget, 'kind' | 'title' | 'factsDigest'> {
  readonly kind: 'node'
  readonly needsObservation: true
}

export type ResolvedGraphTarget = GraphTarget | UnobservedNodeTarget

/** The table row that feeds a connection. */
export interface GraphRowEvidence {
  readonly nodeId: string
  readonly rowId: string
  readonly rowRef: string
  readonly factsDigest: string
}
