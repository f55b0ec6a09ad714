/*
 * Takes prompts out of a message body when the artifacts beside it already show them. For each
 * distinct prompt, fenced blocks holding just that prompt go first, then copies standing between
 * blank lines, and the gaps are closed at the end.
 */
import { asList, asRecord } from '#shared/kit/values.ts'

// A prompt that is shown on a card of its own is not repeated in the message beside it.

const BLANK_LINE_BEFORE = /^\s*$|\r?\n[ \t]*\r?\n[ \t]*$/
const BLANK_LINE_AFTER = /^\s*$|^[ \t]*\r?\n[ \t]*\r?\n/
const FENCED_BLOCK = /```[^\r\n`]{0,64}\r?\n([\s\S]*?)\r?\n```/g

function promptOf(artifact: unknown): string {
  const { schema, kind, content } = asRecord(artifact)
  const isPrompt = schema === 'assistant-presentation-artifact-v1' && kind === 'prompt'
  return isPrompt && typeof content === 'string' ? content : ''
}

/** Cuts out every occurrence that stands between blank lines, and none inside a sentence. */
function withoutStandalone(text: string, prompt: string): string {
  if (text.trim() === prompt) return ''
  let rest = text
  let at = rest.indexOf(prompt)
  while (at !== -1) {
    const before = rest.slice(0, at)
    const after = rest.slice(at + prompt.length)
    const isStandalone = BLANK_LINE_BEFORE.test(before) && BLANK_LINE_AFTER.test(after)
    if (isStandalone) rest = before + after
    // After a cut the search starts over, since the joined text can give an earlier copy new
    // neighbours. Each cut shortens the text, so the loop ends.
    at = rest.indexOf(prompt, isStandalone ? 0 : at + prompt.length)
  }
  return rest
}

export function removeRepeatedPresentationContentV1(body: string, artifacts: readonly unknown[] | undefined): string {
  if (typeof body !== 'string') return body
  // Skips blank prompts and other artifacts. An empty prompt would match everywhere.
  const handled = new Set([''])
  let text = body
  for (const prompt of asList(artifacts).map(promptOf)) {
    const trimmed = prompt.trim()
    if (handled.has(trimmed)) continue
    handled.add(trimmed)
    text = text.replace(FENCED_BLOCK, (block, inner: string) => (inner.trim() === trimmed ? '' : block))
    const without = withoutStandalone(text, prompt)
    // '一片海\n' takes one of the two line breaks that must follow it, so the trimmed prompt gets a
    // second try.
    text = without === text && prompt !== trimmed ? withoutStandalone(text, trimmed) : without
  }
  return text === body ? body : text.replace(/\n{3,}/g, '\n\n').trim()
}
