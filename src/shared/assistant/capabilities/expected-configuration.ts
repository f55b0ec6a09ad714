import type { MediaKind } from '#shared/canvas/types.ts'
import type { NodeConfigurationRequest } from '../catalogue/types.ts'

/** The choices that a created or changed media node must show once it is saved. */
export type ExpectedSelection = Omit<NodeConfigurationRequest, 'snapshotDigest'> & {
  readonly modelChoiceId: string
  readonly specChoiceId: string
}

export type ExpectedBasicConfiguration =
  | { readonly kind: 'text' }
  | { readonly kind: MediaKind; readonly mediaSnapshotDigest: string; readonly selection: ExpectedSelection }
