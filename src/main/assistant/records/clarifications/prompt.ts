/*
 * Finds a question block at the end of a model's answer, keeps it as a prompt bound to its run,
 * and checks the user's reply against it. Creation parses the block, draws ids and computes a
 * digest over scope, ids, question and choices; parsing a stored prompt validates each field and
 * computes that digest again. An answer carries the digest on into its own evidence. Refusals go
 * through one wrapper that first calls the caller's handler. The message text is read from the
 * original output again and must agree with the stored prompt.
 */
import { canonicalJson, deepFreeze, digest, snapshotExact } from '#shared/kit/canonical-json.ts'
import { type RunScope, runScope } from '#shared/kit/runtime-scopes.ts'
import { codePointLength } from '#shared/kit/values.ts'

// A model that cannot go on without the user ends its answer with one question and a few choices. The question is kept
// with the run, bound to it by a digest, so that an answer can only be given to what was really asked.

export const OPEN = '<<assistant-question>>'
/**
 * Does not contain the opening mark, so splitting an answer at `OPEN` never cuts a closing mark
 * apart.
 */
export const CLOSE = '<</assistant-question>>'

/** The fixed terms under which a run on the cloud service gets its tools. */
export const ACTION_CONTRACT = 'phase=forbid\nallowedActionTypes=none'

const MAX_QUESTION = 480
const MAX_LABEL = 160
const MAX_ANSWER = 1_200
const MAX_MESSAGE = 100_000
const MIN_CHOICES = 2
const MAX_CHOICES = 4

/**
 * The limits are filled in from the constants that the checks use, so what the model is told and
 * what is accepted change together.
 */
export const MODEL_INSTRUCTIONS = [
  '只有在缺少用户的决定就无法继续时，才在回答的末尾提出一个问题；其他情况直接完成任务。',
  `问题写成一个独立的块：先写 ${OPEN}，再写一个 JSON 对象，最后写 ${CLOSE}，其后不再有任何内容，整个回答中只能有一个这样的块。`,
  `JSON 对象只有两个字段：question（不超过 ${MAX_QUESTION} 字）和 choices（${MIN_CHOICES} 至 ${MAX_CHOICES} 个互不相同的选项，每个不超过 ${MAX_LABEL} 字）。`,
  '最后一个选项请用户自己填写，例如“其他想法”。',
].join('\n')

const SCHEMA = 'assistant-runtime-clarification-prompt-v1'

export interface ClarificationChoice {
  readonly choiceId: string
  readonly label: string
  /** Of the last choice only. */
  readonly allowsFreeText: boolean
}

export interface ClarificationPrompt {
  readonly schema: typeof SCHEMA
  /** Also the id of the run's item that keeps the prompt. */
  readonly clarificationId: string
  readonly goalRevision: number
  readonly modelCallRef: string
  readonly bindingDigest: string
  readonly question: string
  readonly choices: readonly ClarificationChoice[]
  readonly createdAt: number
}

export interface ClarificationAnswer {
  readonly choiceId: string
  /** Of a free answer. */
  readonly text?: string
  readonly messageBody: string
  readonly evidenceDigest: string
}

/** Is to throw the caller's own error. */
export type OnInvalid = (text: string) => unknown

type Refuse = (text: string) => never

/**
 * The handler may return despite its contract. The error thrown after it makes the `never` type
 * true, and callers rely on that: some call `refuse` without a `return` and carry on as if the
 * value were valid.
 */
const refusing =
  (onInvalid: OnInvalid): Refuse =>
  (text) => {
    onInvalid(text)
    throw new Error(`ASSISTANT_RUNTIME_CLARIFICATION_INVALID: ${text}`)
  }

/** Counted before trimming. */
function trimmed(value: unknown, max: number, label: string, refuse: Refuse): string {
  // Blank text and text with a NUL character are refused. As the length is that of the untrimmed
  // value, a label of 160 characters with one space before it is too long.
  const isText = typeof value === 'string' && value.trim() !== '' && !value.includes('\0')
  return isText && codePointLength(value) <= max ? value.trim() : refuse(`${label} is invalid`)
}

function identifier(value: unknown, label: string, refuse: Refuse): string {
  const id = trimmed(value, 160, label, refuse)
  // Tested after trimming: a newline at either end is dropped and accepted, while one in the
  // middle is refused, as are slashes and backslashes.
  return /[/\\\u0000-\u001f\u007f]/.test(id) ? refuse(`${label} is invalid`) : id
}

/**
 * Safe integers only, which rules out fractions, NaN and numeric strings.
 */
const isCount = (value: unknown, min: number): value is number =>
  Number.isSafeInteger(value) && (value as number) >= min

/**
 * Any error is replaced by the given text, so `work` should not call `refuse` itself: its more
 * exact message would be lost.
 */
function attempt<Value>(work: () => Value, text: string, refuse: Refuse): Value {
  try {
    return work()
  } catch {
    return refuse(text)
  }
}

interface Question {
  readonly preamble: string
  readonly question: string
  readonly labels: readonly string[]
}

function readLabels(choices: unknown, refuse: Refuse): readonly string[] {
  if (!Array.isArray(choices) || choices.length < MIN_CHOICES || choices.length > MAX_CHOICES) {
    return refuse('clarification choices are invalid')
  }
  const labels = choices.map((label) => trimmed(label, MAX_LABEL, 'clarification choice', refuse))
  // Compared after trimming, so `b` and ` b ` are duplicates, while labels that differ in case are
  // not.
  return new Set(labels).size === labels.length ? labels : refuse('clarification choices must be distinct')
}

/** Null for an ordinary answer. */
function readQuestion(output: string, refuse: Refuse): Question | null {
  // Without an opening mark the split gives one piece and `block` is undefined; with one mark it
  // gives two, and each further mark adds to `others`. A closing mark on its own is thus part of
  // an ordinary answer.
  const [preamble = '', block, ...others] = output.trim().split(OPEN)
  if (block === undefined) return null
  if (others.length > 0) return refuse('clarification wrapper is duplicated')
  const parts = block.split(CLOSE)
  // A well-formed block splits into the JSON and an empty rest. No closing mark gives one part and
  // a second one gives three, even when it stands inside the question's own text; both are
  // refused, like text after the block.
  if (parts.length !== 2 || parts[1]!.trim() !== '') return refuse('clarification wrapper is incomplete')
  const payload = attempt<unknown>(() => JSON.parse(parts[0]!), 'clarification JSON is invalid', refuse)
  const { question, choices } = attempt(
    () => snapshotExact(payload, ['question', 'choices']),
    'clarification payload is invalid',
    refuse,
  )
  return {
    preamble: preamble.trim(),
    question: trimmed(question, MAX_QUESTION, 'clarification question', refuse),
    labels: readLabels(choices, refuse),
  }
}

type Bound = Pick<ClarificationPrompt, 'clarificationId' | 'goalRevision' | 'modelCallRef' | 'question' | 'choices'>

/**
 * The fields are picked one by one, so a wider object gives the same digest. Adding a field or
 * changing the domain string alters every digest, and prompts stored before would no longer parse.
 */
function bindingDigestOf(scope: RunScope, prompt: Bound): string {
  const { clarificationId, goalRevision, modelCallRef, question, choices } = prompt
  const bound = { scope, clarificationId, goalRevision, modelCallRef, question, choices }
  return digest('assistant-runtime-clarification-binding-v1', bound)
}

export interface PromptCreation {
  /** The model's whole final answer. */
  readonly output: string
  readonly scope: RunScope
  readonly goalRevision: number
  readonly modelCallRef: string
  readonly createdAt: number
  /** Asked once for the prompt, then for each choice in order. */
  readonly createId: (kind: 'clarification' | 'clarification-choice') => string
}

/** Null for an answer that asks nothing. */
export function createAssistantRuntimeClarificationPromptV1(
  input: PromptCreation,
  onInvalid: OnInvalid,
): ClarificationPrompt | null {
  const refuse = refusing(onInvalid)
  const asked = readQuestion(input.output, refuse)
  // An ordinary answer leaves here, before the scope and numbers are checked and before any id is
  // drawn.
  if (!asked) return null
  const scope = runScope(input.scope)
  const { goalRevision, createdAt, createId } = input
  if (!isCount(goalRevision, 1)) return refuse('clarification goal revision is invalid')
  const modelCallRef = identifier(input.modelCallRef, 'clarification model call', refuse)
  if (!isCount(createdAt, 0)) return refuse('clarification time is invalid')
  const clarificationId = identifier(createId('clarification'), 'clarification id', refuse)
  // Position alone decides which choice takes free text, whatever its label says: of three labels
  // it is the one at index 2.
  const choices = asked.labels.map((label, index) => ({
    choiceId: identifier(createId('clarification-choice'), 'clarification choice id', refuse),
    label,
    allowsFreeText: index === asked.labels.length - 1,
  }))
  const prompt = { clarificationId, goalRevision, modelCallRef, question: asked.question, choices }
  return deepFreeze({ schema: SCHEMA, ...prompt, bindingDigest: bindingDigestOf(scope, prompt), createdAt })
}

export const serializeAssistantRuntimeClarificationPromptV1 = (prompt: ClarificationPrompt): string =>
  canonicalJson(prompt)

function readStoredChoices(choices: unknown, refuse: Refuse): readonly ClarificationChoice[] {
  if (!Array.isArray(choices) || choices.length < MIN_CHOICES || choices.length > MAX_CHOICES) {
    return refuse('stored clarification choices are invalid')
  }
  const read = choices.map((value: unknown, index) => {
    const choice = attempt(
      () => snapshotExact(value, ['choiceId', 'label', 'allowsFreeText']),
      'stored clarification choice is invalid',
      refuse,
    )
    // The flag is derived from the position and compared strictly, so a stored prompt with the
    // flag on another choice, or with a value that is not a boolean, is refused.
    const allowsFreeText = index === choices.length - 1
    if (choice.allowsFreeText !== allowsFreeText) refuse('stored clarification free-text choice is invalid')
    return {
      choiceId: identifier(choice.choiceId, 'clarification choice id', refuse),
      label: trimmed(choice.label, MAX_LABEL, 'clarification choice label', refuse),
      allowsFreeText,
    }
  })
  // Answers look a choice up by its id and take the first match, so two choices under one id would
  // leave the second out of reach.
  const ids = new Set(read.map(({ choiceId }) => choiceId))
  return ids.size === read.length ? read : refuse('stored clarification choice identities conflict')
}

/** A prompt that was stored for another run never parses. */
export function parseAssistantRuntimeClarificationItemV1(
  content: string,
  ofRun: RunScope,
  onInvalid: OnInvalid,
): ClarificationPrompt {
  const refuse = refusing(onInvalid)
  const value = attempt<unknown>(() => JSON.parse(content), 'clarification item JSON is invalid', refuse)
  const keys = [
    'schema',
    'clarificationId',
    'goalRevision',
    'modelCallRef',
    'bindingDigest',
    'question',
    'choices',
    'createdAt',
  ] as const
  const stored = attempt(() => snapshotExact(value, keys), 'stored clarification is invalid', refuse)
  if (stored.schema !== SCHEMA) refuse('stored clarification schema is invalid')
  // The scope comes from the caller and is not a field of the stored text. That is what ties the
  // prompt to the run asking for it.
  const scope = runScope(ofRun)
  const clarificationId = identifier(stored.clarificationId, 'clarification id', refuse)
  const modelCallRef = identifier(stored.modelCallRef, 'clarification model call', refuse)
  const { goalRevision, createdAt } = stored
  if (!isCount(goalRevision, 1) || !isCount(createdAt, 0)) return refuse('stored clarification numbers are invalid')
  const question = trimmed(stored.question, MAX_QUESTION, 'clarification question', refuse)
  const prompt = {
    clarificationId,
    goalRevision,
    modelCallRef,
    question,
    choices: readStoredChoices(stored.choices, refuse),
  }
  // Computed over the values as read, after trimming. A different run, id, revision, question,
  // label or order of choices gives another digest and is refused.
  const bindingDigest = bindingDigestOf(scope, prompt)
  if (stored.bindingDigest !== bindingDigest) refuse('stored clarification binding is invalid')
  return deepFreeze({ schema: SCHEMA, ...prompt, bindingDigest, createdAt })
}

/**
 * Valid are the id of an ordinary choice, a text alone, or a text together with the id of the last
 * choice.
 */
export interface GivenAnswer {
  readonly optionId?: string
  readonly text?: string
}

export function answerAssistantRuntimeClarificationPromptV1(
  { clarificationId, bindingDigest, choices }: ClarificationPrompt,
  given: GivenAnswer,
  onInvalid: OnInvalid,
): ClarificationAnswer {
  const refuse = refusing(onInvalid)
  const optionId =
    given.optionId === undefined ? undefined : identifier(given.optionId, 'clarification option id', refuse)
  const text = given.text === undefined ? undefined : trimmed(given.text, MAX_ANSWER, 'clarification answer', refuse)
  // An id takes precedence and has to exist; a text without one goes to the last choice.
  const chosen = optionId ? choices.find(({ choiceId }) => choiceId === optionId) : text ? choices.at(-1) : undefined
  // Text must be present exactly when the choice takes it. An ordinary choice without text passes
  // (false and false), an ordinary choice with text fails (false and true), and so does the last
  // choice without text (true and false).
  if (!chosen || chosen.allowsFreeText !== (text !== undefined)) {
    return refuse('clarification answer does not match its choice')
  }
  const { choiceId, label } = chosen
  // The binding digest ties this evidence to the question as it was asked. `text` is left out when
  // none was given, so a picked choice and a written answer have different shapes.
  const evidence = { clarificationId, bindingDigest, choiceId, ...(text !== undefined && { text }) }
  return Object.freeze({
    choiceId,
    ...(text !== undefined && { text }),
    messageBody: text ?? label,
    evidenceDigest: digest('assistant-runtime-clarification-answer-v1', evidence),
  })
}

/** What the thread shows of an answer that ends with a question. */
export function assistantRuntimeClarificationMessageBodyV1(
  output: string,
  { question, choices }: ClarificationPrompt,
  onInvalid: OnInvalid,
): string {
  const refuse = refusing(onInvalid)
  const asked = readQuestion(output, refuse)
  const labels = choices.map(({ label }) => label)
  // An output without a question leaves `asked` null, which fails the first comparison, so the
  // lines below can rely on it. Labels are compared in order.
  if (asked?.question !== question || canonicalJson(asked.labels) !== canonicalJson(labels)) {
    return refuse('clarification message does not match its durable prompt')
  }
  const body = asked.preamble ? `${asked.preamble}\n\n${question}` : question
  // The limit applies to the preamble and question together, so a long preamble can be refused
  // here although its question was valid.
  return trimmed(body, MAX_MESSAGE, 'clarification assistant message', refuse)
}

/**
 * Derived from scope and clarification id only, so repeating a step yields the same message id.
 * The kind appears in the prefix and each kind has its own domain, which keeps the ids of a
 * question and its answer apart.
 */
function messageIdOf(kind: 'prompt' | 'answer', domain: string, scope: RunScope, clarificationId: string): string {
  return `clarification-${kind}-${digest(domain, { scope, clarificationId }).slice(0, 24)}`
}

export const clarificationMessageId = (scope: RunScope, clarificationId: string): string =>
  messageIdOf('prompt', 'assistant-runtime-clarification-message-v1', scope, clarificationId)
export const clarificationAnswerMessageId = (scope: RunScope, clarificationId: string): string =>
  messageIdOf('answer', 'assistant-runtime-clarification-answer-message-v1', scope, clarificationId)
