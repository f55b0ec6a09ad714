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

// A frame cannot call the bridge: the main page sends it what to show, and does what the user asks for there.

export interface SquareModel {
  /** The id of the pool item. */
  readonly id: string
  readonly kind: 'image' | 'video' | 'audio'
  readonly title: string
  readonly description: string
  readonly badges: readonly string[]
  readonly prices: readonly { readonly label: string; readonly price: string }[]
  readonly available: boolean
  readonly inNodeMenu: boolean
  readonly isDefault: boolean
}

export interface SquareSkill {
  readonly id: string
  readonly role: string
  readonly title: string
  readonly summary: string
  readonly triggerKeywords: readonly string[]
}

export interface SquareContent<Item> {
  readonly loading: boolean
  readonly error?: string
  readonly items: readonly Item[]
}

export interface SquareContentMessage<Item> {
  readonly type: 'square-content'
  readonly content: SquareContent<Item>
}

export type SquareIntent =
  | { readonly action: 'send-content' | 'refresh' | 'close' }
  | { readonly action: 'remember'; readonly key: string; readonly value: string }
  | { readonly action: 'add-model' | 'remove-model' | 'make-default'; readonly id: string }

export interface SquareIntentMessage {
  readonly type: 'square-intent'
  readonly kind: SquareKind
  readonly intent: SquareIntent
}
