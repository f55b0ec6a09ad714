/*
 * Gathers the prompts attached to a run of messages and renders each with a copy button.
 */
import type { ProjectedMessage } from '#shared/bridge/assistant-projection.ts'
import { CopyButton } from '../text/answer-text.tsx'

type Presenting = readonly Pick<ProjectedMessage, 'presentationArtifacts'>[]

/**
 * Keeps the order of the messages; one without artifacts adds nothing. Artifact ids serve as keys,
 * so they must be unique across all messages given.
 */
export const presentedPrompts = (messages: Presenting) =>
  messages.flatMap(({ presentationArtifacts }) => presentationArtifacts ?? [])

/** Prompts that are there to be copied, each on a card of its own. */
export function PresentedPrompts({ of }: { readonly of: Presenting }) {
  return presentedPrompts(of).map(({ artifactId, content, label }) => (
    <figure key={artifactId} className="chat-prompt">
      <figcaption>
        <span className="ui-ellipsis">{label || '提示词'}</span>
        <CopyButton text={content} label="复制提示词" />
      </figcaption>
      <p>{content}</p>
    </figure>
  ))
}
