/*
 * Exercises the readers of this folder at their limits, and the removal of prompts that already
 * have a card. Small builders make valid rows, and a test then spoils one property at a time and
 * expects the error code of the reader concerned. Accepted input is compared with what comes back,
 * by identity where the reader promises the same record.
 */
import { describe, expect, it } from 'vitest'
import { clean as cleanReferences } from './activity-references.ts'
import { clean as cleanActivities, cleanMediaPreparations, describe as describeActivity } from './main-activities.ts'
import { clean as cleanNotes } from './public-progress.ts'
import { clean as cleanReply } from './public-reply.ts'
import { removeRepeatedPresentationContentV1 } from './repeated-prompts.ts'
import { clean as cleanThoughts } from './user-thoughts.ts'

/**
 * Decimal digits padded with zeros are valid hex, so the result fits the id patterns. Most ids
 * take 32 digits, while media references need 48.
 */
const id = (prefix: string, index = 0, length = 32) => `${prefix}-${String(index).padStart(length, '0')}`
const activity = (index: number, phase = 'model', label = '') => ({
  id: id('main-activity', index),
  ordinal: index,
  phase,
  label,
})
const note = (index: number, text: string, current = false) => ({
  id: id('main-note', index),
  ordinal: index,
  text,
  current,
})
const range = (length: number) => Array.from({ length }, (_, index) => index + 1)

describe('the activities of a run', () => {
  it('are described by their phase and label', () => {
    const [found, reading] = cleanActivities([activity(1, 'found', '3 个节点'), activity(2, 'media-reading', '海')])
    expect(describeActivity(found!).summary).toBe('3 个节点')
    expect(describeActivity(reading!).summary).toMatch(/ · 海$/)
  })

  // In turn: 65 rows against a limit of 64, a repeated ordinal under a fresh id, and a phase that
  // the table does not hold.
  it.each([
    [range(65).map((index) => activity(index))],
    [[activity(3), { ...activity(3), id: id('main-activity', 4) }]],
    [[activity(1, 'dancing')]],
  ])('are refused %#', (rows) => expect(() => cleanActivities(rows)).toThrow('MAIN_ACTIVITIES_INVALID'))

  it('count prepared media honestly', () => {
    const row = { messageId: 'm', phase: 'ready', prepared: 2, total: 2 }
    expect(cleanMediaPreparations([row])).toEqual([row])
    // Ready with 1 of 2, a total below 1, and a total above 4 even though its prepared count
    // matches.
    for (const wrong of [{ prepared: 1 }, { total: 0 }, { total: 5, prepared: 5 }]) {
      expect(() => cleanMediaPreparations([{ ...row, ...wrong }])).toThrow('MAIN_MEDIA_PREPARATIONS_INVALID')
    }
  })
})

describe('what a run says while it works', () => {
  it('is bounded in sum', () => {
    // 15 notes of 80 characters make exactly 1200, the most a run may say.
    const notes = range(15).map((index) => note(index, '字'.repeat(80)))
    expect(cleanNotes(notes)).toEqual(notes)
    // A sixteenth note is still within the count of notes, so it is the sum of 1201 that fails.
    expect(() => cleanNotes([...notes, note(16, '字')])).toThrow('MAIN_PUBLIC_PROGRESS_INVALID')
    // Only the last note may be current.
    expect(() => cleanNotes([note(1, 'a', true), note(2, 'b')])).toThrow('MAIN_PUBLIC_PROGRESS_INVALID')
  })

  it('never holds half a character or a blank text', () => {
    const reply = {
      id: id('main-reply'),
      noteId: id('main-note'),
      text: '字'.repeat(16_000),
      current: true,
      truncated: false,
    }
    expect(cleanReply(reply)).toBe(reply)
    expect(() => cleanReply({ ...reply, text: `${reply.text}字` })).toThrow('MAIN_PUBLIC_REPLY_INVALID')
    // The code differs from the line above because the half character is caught while measuring,
    // in fields.ts, before the reply's own failure is reached.
    expect(() => cleanReply({ ...reply, text: '\ud83d' })).toThrow('MAIN_PUBLIC_PROGRESS_INVALID')
    const thought = { id: id('main-thought'), activityId: id('main-activity'), text: '先看\n\t画布', current: false }
    expect(cleanThoughts([thought])).toEqual([thought])
    expect(() => cleanThoughts([{ ...thought, text: ' ' }])).toThrow('ASSISTANT_USER_THOUGHTS_INVALID')
    expect(() => cleanThoughts([thought, thought])).toThrow('ASSISTANT_USER_THOUGHTS_INVALID')
  })

  it('points at media, also at those without a node', () => {
    const reference = {
      id: id('activity-ref', 1, 48),
      activityId: id('main-activity'),
      kind: 'image',
      nodeId: '',
      title: '海',
    }
    expect(cleanReferences([reference])).toEqual([reference])
    expect(() => cleanReferences([{ ...reference, kind: 'text' }])).toThrow('ASSISTANT_ACTIVITY_REFERENCES_INVALID')
  })
})

describe('a prompt that has its own card', () => {
  const card = { schema: 'assistant-presentation-artifact-v1', kind: 'prompt', content: '一片海\n' }

  // The third body leaves five line breaks once its fence is cut, and they shrink to two. In the
  // last, 65 characters after the backticks are one too many for a fence, and no blank line
  // surrounds the prompt, so nothing is cut.
  it.each([
    ['\n\n一片海\n\n', ''],
    ['给你：\n\n一片海\n\n请复制。', '给你：\n\n请复制。'],
    ['给你：\n\n```text\n一片海\n```\n\n\n请复制。', '给你：\n\n请复制。'],
    ['我画了一片海。', '我画了一片海。'],
    ['```' + 'x'.repeat(65) + '\n一片海\n```', '```' + 'x'.repeat(65) + '\n一片海\n```'],
  ])('is not repeated in %j', (body, shown) => {
    // The second card is skipped as already handled, and the artifact of another kind yields no
    // prompt.
    expect(removeRepeatedPresentationContentV1(body, [card, card, { kind: 'other' }])).toBe(shown)
  })
})
