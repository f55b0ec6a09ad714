import type { UserPart } from '#shared/assistant/model/wire-records.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import type { RunScope } from '#shared/kit/runtime-scopes.ts'
import {
  classifyUserReferences,
  failReference,
  isMedia,
  referenceIdentity,
  referenceTextPart,
} from '../../records/media/user-references.ts'
import type { ThreadMessage } from '../../records/threads/types.ts'

export interface ReferencingMessage {
  readonly messageId: string
  readonly role: string
  readonly body: string
  readonly attachmentRefs: readonly string[]
}

interface ResolveOptions {
  /** The message belongs to this run, and not to an earlier task of the thread. */
  readonly current: boolean
  readonly signal?: AbortSignal
}

/** What the model is shown in place of a message's text alone; null when that is all. */
export interface MessageContents {
  readonly resolve: (message: ReferencingMessage, options: ResolveOptions) => Promise<readonly UserPart[] | null>
  /** Before the first turn, for the thread's messages up to the current one. Absent where earlier media stay away. */
  readonly prepareHistory?: (
    messages: readonly ThreadMessage[],
    options: { readonly signal?: AbortSignal },
  ) => Promise<void>
  /** What stands beside an earlier message whose media the model may ask for. */
  readonly describeHistory?: (message: Pick<ThreadMessage, 'messageId'>) => string | null
}

export interface UserReferenceOptions {
  readonly scope: RunScope
  /** Shows the media of a message; its answer begins with the message's text. */
  readonly media?: MessageContents
  readonly groupReferences?: boolean
  /** Given, the names of objects hold for the run and not for its place. */
  readonly referenceRunDigest?: string
}

export function createUserReferenceInput(options: UserReferenceOptions): MessageContents {
  const { scope, media, groupReferences, referenceRunDigest } = options
  const identity = referenceIdentity(scope, referenceRunDigest)

  async function mediaParts(message: ReferencingMessage, resolving: ResolveOptions): Promise<readonly UserPart[]> {
    const parts = (await media?.resolve(message, resolving)) ?? failReference()
    const text = { type: 'text', text: message.body }
    return canonicalJson(parts[0] ?? null) === canonicalJson(text) ? parts : failReference()
  }

  return Object.freeze<MessageContents>({
    ...media,
    async resolve(message, resolving) {
      const { attachmentRefs, body } = message
      if (attachmentRefs.length === 0) return null
      if (!resolving.current) return media ? media.resolve(message, resolving) : null
      const { locators, mediaRefs } = classifyUserReferences(attachmentRefs, { groupReferences })
      if (mediaRefs.length === locators.length) return mediaParts(message, resolving)
      const parts: UserPart[] = [{ type: 'text', text: body }]
      for (const locator of locators) {
        if (resolving.signal?.aborted) failReference()
        if (isMedia(locator)) {
          parts.push(...(await mediaParts({ ...message, attachmentRefs: [locator.id] }, resolving)).slice(1))
        } else parts.push(referenceTextPart(identity, locator))
      }
      return Object.freeze(parts.map((part) => Object.freeze(part)))
    },
  })
}
