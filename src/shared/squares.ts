// The two square pages are frames of the main page. At their start they get a copy of their preferences from it.

export const SQUARE_KINDS = ['model', 'skill'] as const
export type SquareKind = (typeof SQUARE_KINDS)[number]

export const squareUrl = (kind: SquareKind): string => `tessary-square://${kind}`

export interface SquareReadyMessage {
  readonly type: 'square-bootstrap-ready'
  readonly kind: SquareKind
}

export interface SquareStateMessage {
  readonly type: 'square-bootstrap-state'
  readonly kind: SquareKind
  readonly preferences: Readonly<Record<string, string>>
}
