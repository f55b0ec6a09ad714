import type { HostMessage } from '#shared/extensions/messages.ts'
import { errorCode } from '#shared/kit/errors.ts'
import { isOneOf } from '#shared/kit/values.ts'

/** As the frame has sent it: nothing about it is known. */
export type FrameRecord = Readonly<Record<string, unknown>>

/** False for a message that is not of its types. What it takes, it alone answers or drops. */
export type Relay = (message: FrameRecord) => boolean

export interface RelayNeeds {
  /** Whether the surface still shows its session. */
  readonly isLive: () => boolean
  /** Moves all buffers of the message. Does nothing once the surface has gone. */
  readonly post: (message: HostMessage) => void
}

export const hasFields = (message: FrameRecord, count: number): boolean => Object.keys(message).length === count

/** The frame learns only the codes that it may know. */
export function codeAmong<const Code extends string>(codes: readonly Code[], failure: unknown, other: Code): Code {
  const code = errorCode(failure)
  return isOneOf(code, codes) ? code : other
}
