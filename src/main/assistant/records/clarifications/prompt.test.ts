/*
 * Exercises the clarification prompt from the model's text to the user's answer. The first test
 * reads questions out of answers and walks through malformed blocks; the second stores a prompt,
 * parses it back and answers it.
 */
import { expect, it } from 'vitest'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { RUN } from '../runs/testing.ts'
import {
  answerAssistantRuntimeClarificationPromptV1,
  assistantRuntimeClarificationMessageBodyV1,
  CLOSE,
  createAssistantRuntimeClarificationPromptV1,
  OPEN,
  parseAssistantRuntimeClarificationItemV1,
} from './prompt.ts'

/**
 * Throws the bare text, so the expectations below match the refusal messages themselves.
 */
const fail = (text: string) => {
  throw new Error(text)
}
const block = (question: string, ...choices: string[]) => `${OPEN}${JSON.stringify({ question, choices })}${CLOSE}`
const create = (output: string) => {
  // One counter serves both kinds: with two choices the ids end in 1 for the prompt and 2 and 3
  // for the choices.
  let lastId = 0
  const createId = (kind: string) => `${kind}-${(lastId += 1)}`
  return createAssistantRuntimeClarificationPromptV1(
    { output, scope: RUN, goalRevision: 1, modelCallRef: 'call', createdAt: 1, createId },
    fail,
  )
}

it('reads one question at the end of an answer, and refuses half of one', () => {
  expect(create('普通回答')).toBeNull()
  const output = `先说明。\n${block('风格？', ' 写实 ', '其他')}\n`
  const prompt = create(output)!
  expect(prompt.choices.map(({ label, allowsFreeText }) => [label, allowsFreeText])).toEqual([
    ['写实', false],
    ['其他', true],
  ])
  expect(assistantRuntimeClarificationMessageBodyV1(output, prompt, fail)).toBe('先说明。\n\n风格？')
  // The first case also lacks its closing mark, yet the second opening mark is reported because
  // that is tested earlier. The choice ` b ` equals `b` once trimmed, and 481 characters is one
  // above the limit.
  const cases: [string, string][] = [
    [OPEN + block('a', 'b', 'c'), 'duplicated'],
    [`${block('a', 'b', 'c')}。`, 'incomplete'],
    [OPEN, 'incomplete'],
    [`${OPEN}{${CLOSE}`, 'JSON is invalid'],
    [block('a', 'b'), 'choices are invalid'],
    [block('a', 'b', ' b '), 'must be distinct'],
    [block('问'.repeat(481), 'b', 'c'), 'clarification question is invalid'],
  ]
  for (const [answer, text] of cases) expect(() => create(answer)).toThrow(text)
})

it('belongs to its run, and takes free text for the last choice only', () => {
  const prompt = create(block('风格？', '写实', '其他'))!
  const stored = canonicalJson(prompt)
  expect(parseAssistantRuntimeClarificationItemV1(stored, RUN, fail)).toEqual(prompt)
  // The digest has to fail both ways: unchanged text under another run, and a changed label under
  // the right run.
  const elsewhere = { ...RUN, runId: 'other' }
  for (const [content, scope] of [
    [stored, elsewhere],
    [stored.replace('写实', '抽象'), RUN],
  ] as const) {
    expect(() => parseAssistantRuntimeClarificationItemV1(content, scope, fail)).toThrow('binding is invalid')
  }
  const [first, last] = prompt.choices.map(({ choiceId }) => choiceId)
  const answer = (given: object) => answerAssistantRuntimeClarificationPromptV1(prompt, given, fail).messageBody
  expect([answer({ optionId: first }), answer({ text: ' 油画 ' })]).toEqual(['写实', '油画'])
  // In turn: nothing given, the free-text choice without text, text beside an ordinary choice, and
  // an unknown id.
  for (const given of [{}, { optionId: last }, { optionId: first, text: '油画' }, { optionId: 'none' }]) {
    expect(() => answer(given)).toThrow('does not match its choice')
  }
})
