import type { SceneItemKind } from '#shared/canvas/scene/types.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import type { PrivateReference, QueryScope } from './main-canvas.ts'

interface CaptureIdentity {
  readonly scope: RunScope
  readonly sourceDigest: string
  readonly captureId: string
}

/** The payload of the operation "query-capture": one capture goes through these phases. */
export type QueryCaptureRequest =
  | {
      readonly phase: 'begin'
      readonly request: CaptureIdentity & {
        readonly queryScope: QueryScope
        readonly readAt: number
        readonly expiresAt: number
      }
    }
  | {
      readonly phase: 'complete'
      readonly request: CaptureIdentity & {
        readonly references: readonly (PrivateReference & { readonly ref: string })[]
      }
    }
  | { readonly phase: 'detail'; readonly request: CaptureIdentity & { readonly nodeRef: string } }
  | {
      readonly phase: 'graph-facts'
      readonly request: CaptureIdentity & {
        readonly targets: readonly { readonly kind: SceneItemKind; readonly queryRef: string }[]
      }
    }
  | { readonly phase: 'release'; readonly request: CaptureIdentity }
