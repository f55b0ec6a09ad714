/*
 * Keeps the text of a prompt in step with the notes of its references. The reconciling step
 * compares the remembered lines, one per item id, with the current items, takes out lines that no
 * longer apply and puts new ones ahead of the prompt. The returned seed map has to be stored along
 * with the prompt, since the next run and the two helpers at the end recognise seeded lines by
 * that map alone.
 */
import { trimmedText, unique } from '#shared/kit/values.ts'
import { textMap } from '../draft/fields.ts'
import type { ReferenceItem } from './reference-items.ts'

// The note of a reference is written into the prompt as a line of its own, and taken out again with the reference.

type Seeds = Readonly<Record<string, string>>
type SeededItem = Pick<ReferenceItem, 'id' | 'referenceName' | 'referenceNote' | 'title'>

export interface SeededPrompt {
  readonly changed: boolean
  readonly prompt: string
  readonly referencePromptSeededText: Seeds | undefined
}

/**
 * Whitespace in the note collapses to single spaces, so its line breaks cannot split the seed: the
 * name `Hero` and a note of `red` and `coat` on two lines give `Hero：red coat`. Without a note the
 * result is empty, which means no seed is wanted.
 */
export function referenceSeedText(item: SeededItem): string {
  const note = trimmedText(item.referenceNote).replace(/\s+/g, ' ')
  return note && `${trimmedText(item.referenceName) || item.title}：${note}`
}

function withoutSeed(prompt: string, seed: string): string {
  const lines = prompt.split('\n')
  const ownLine = lines.indexOf(seed)
  // A line equal to the seed goes together with its line break. If the user wrote more on that
  // line, only the first occurrence of the seed is cut out and the rest stays.
  return ownLine >= 0 ? lines.toSpliced(ownLine, 1).join('\n') : prompt.replace(seed, '')
}

export function reconcileReferencePromptSeeds(
  storedPrompt: string,
  items: readonly SeededItem[],
  storedSeeds: unknown,
): SeededPrompt {
  const seeds = new Map(Object.entries(textMap(storedSeeds) ?? {}))
  const queued: string[] = []
  let prompt = storedPrompt
  let removedAny = false
  const unseed = (itemId: string, seed: string) => {
    prompt = withoutSeed(prompt, seed)
    seeds.delete(itemId)
    removedAny = true
  }
  const sow = (itemId: string, seed: string) => {
    // Text already in the prompt, or queued for another item, is not added twice, yet the seed is
    // still remembered for this item.
    if (!prompt.includes(seed) && !queued.includes(seed)) queued.push(seed)
    seeds.set(itemId, seed)
  }

  // A Map may lose the entry being visited during iteration, so unseed can delete here.
  for (const [itemId, seed] of seeds) if (!items.some(({ id }) => id === itemId)) unseed(itemId, seed)
  for (const item of items) {
    const wanted = referenceSeedText(item)
    const seed = seeds.get(item.id)
    // When the old line is still in the prompt it is removed first, so that the next step finds no
    // seed and sows the new wording. An emptied note only removes.
    if (seed && seed !== wanted && (!wanted || prompt.includes(seed))) unseed(item.id, seed)
    if (wanted) sow(item.id, seeds.get(item.id) ?? wanted)
  }
  // A queued `A：x` and the prompt `Draw it` become two lines in that order; a blank prompt is
  // dropped. A seed that was merely noted, because the prompt already held it, does not count as a
  // change.
  return {
    changed: removedAny || queued.length > 0,
    prompt: queued.length ? [...queued, ...(prompt.trim() ? [prompt] : [])].join('\n') : prompt,
    referencePromptSeededText: textMap(Object.fromEntries(seeds)),
  }
}

/** The seeds that a prompt still holds, in its order. */
export function seededReferenceLines(prompt: string, seeds: unknown): string[] {
  return unique(Object.values(textMap(seeds) ?? {}))
    .filter((seed) => prompt.includes(seed))
    .sort((a, b) => prompt.indexOf(a) - prompt.indexOf(b))
}

export function promptWithoutSeededLines(prompt: string, seeds: unknown): string {
  // Each seed is cut from the result of the previous cut.
  return seededReferenceLines(prompt, seeds).reduce(withoutSeed, prompt).trim()
}
