import type { MediaKind } from '#shared/canvas/types.ts'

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

export interface SquareLine {
  /** Both are absent where the service chooses the line itself. */
  readonly id?: string
  readonly name?: string
  readonly specs: readonly { readonly id: string; readonly label: string; readonly price: string }[]
}

export interface SquareModel {
  /** The id of the pool item. */
  readonly id: string
  readonly title: string
  readonly description: string
  readonly badges: readonly string[]
  readonly lines: readonly SquareLine[]
  readonly available: boolean
  readonly inNodeMenu: boolean
}

export interface SquareModelChoice {
  readonly modelId: string
  readonly lineId?: string
  readonly specId?: string
}

export interface SquareModelGroup {
  readonly kind: MediaKind
  readonly models: readonly SquareModel[]
  /** Absent while the nodes' menu holds no model. */
  readonly defaultChoice?: SquareModelChoice
  /** What was last chosen in a node, where new nodes take that in place of the default. */
  readonly lastChoice?: SquareModelChoice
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

export type ModelIntent =
  | { readonly action: 'add-model' | 'remove-model'; readonly modelId: string }
  | ({ readonly action: 'make-default' } & SquareModelChoice)

export type SquareIntent =
  | { readonly action: 'send-content' | 'refresh' | 'close' }
  | { readonly action: 'remember'; readonly key: string; readonly value: string }
  | ModelIntent

export interface SquareIntentMessage {
  readonly type: 'square-intent'
  readonly kind: SquareKind
  readonly intent: SquareIntent
}
