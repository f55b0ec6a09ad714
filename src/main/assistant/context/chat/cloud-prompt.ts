/*
 * Composes titled sections into one prompt within a token limit and reports what was delivered.
 * The contract is read first for its phase, which decides what other sections must be there; then
 * the protected sections are measured together, and the ordinary ones are added one by one into
 * the room that is left. A refusal carries an error code and the same kind of report as a success.
 * The room is measured on the rendered text, so titles and blank lines count as well.
 */
import { codePointLength, isFiniteNumber, unique } from '#shared/kit/values.ts'
import { estimateAssistantContextTokensV1 as tokensOf } from '../token-estimate.ts'

// The one text that a cloud model gets. What the user and the canvas say reaches it whole, or the turn is refused; only
// its style and older guidance may be shortened.

/** For a model that says nothing of its size; in estimated tokens. */
export const CLOUD_AGENT_PROMPT_LIMIT = 7800
const COMPACTED_MARKER = '\n...（普通上下文已压缩）'
const MAX_PROOFS = 16
const MAX_ACTION_TYPES = 16

/**
 * `order` is the place in the finished text, shared with the ordinary sections: the style at 20
 * stands between the system text at 10 and the procedure at 30.
 */
const PROTECTED = {
  systemText: { title: '系统指令（受保护）', order: 10 },
  skillProcedure: { title: '当前专业 Skill 规程（受保护）', order: 30 },
  actionContract: { title: '当前回合动作合同（受保护）', order: 40 },
  canonicalGoal: { title: '当前工作目标（受保护）', order: 50 },
  modelEnvelope: { title: '本轮主机执行说明（受保护）', order: 60 },
  turnStateText: { title: '当前计划与工作状态（受保护）', order: 65 },
  requiredContextText: { title: '当前来源与画布事实（受保护）', order: 70 },
  userMessage: { title: '用户本次输入（受保护）', order: 100 },
} as const
/** In the order in which they get their room; without a `cap` they come whole or not at all. */
const ORDINARY = {
  contextText: { title: '当前上下文包', order: 80, cap: undefined },
  historyText: { title: '最近对话', order: 70, cap: undefined },
  legacyActionInstructions: { title: '兼容动作指导', order: 45, cap: 1400 },
  styleText: { title: '表达风格', order: 20, cap: 500 },
} as const
type ProtectedField = keyof typeof PROTECTED
type OrdinaryField = keyof typeof ORDINARY

/** A turn that may change the canvas needs all of these. */
const NEEDED_FOR_CHANGES = [
  'actionContract',
  'canonicalGoal',
  'modelEnvelope',
  'turnStateText',
  'requiredContextText',
  'skillProcedure',
  'userMessage',
] as const satisfies readonly ProtectedField[]
/**
 * If one of these has text, there must be a contract with a readable phase as well.
 */
const NEED_CONTRACT = ['canonicalGoal', 'modelEnvelope', 'turnStateText', 'requiredContextText'] as const

export type CloudPromptInput = { readonly [Field in ProtectedField | OrdinaryField]?: unknown } & {
  /** The contract from which phase and action types are read, where the model sees another text. */
  readonly actionContractPolicy?: unknown
  readonly runtimeLimit?: unknown
}

/**
 * The `Chars` fields are string lengths as given, before any check of room, so they are filled in
 * for a refused turn too.
 */
export interface PromptDelivery {
  readonly actionContractChars: number
  readonly allowedActionTypes: readonly string[]
  readonly complete: boolean
  readonly deliveredActionTypes: readonly string[]
  readonly ordinarySectionsRetained: readonly string[]
  readonly ordinaryTruncated: boolean
  readonly promptLength: number
  readonly requiredContextChars: number
  /**
   * False for blank text as well, not just for a source block without its end.
   */
  readonly requiredContextDelivered: boolean
  readonly requiredContextDeliveredChars: number
  readonly requiredSourceProofs: readonly string[]
  readonly deliveredSourceProofs: readonly string[]
  readonly protected: Readonly<Record<string, number>>
  readonly protectedSectionsComplete: boolean
  readonly runtimeLimit: number
  /** Estimated tokens of each section. */
  readonly sectionCharacters: Readonly<Record<string, number>>
  readonly version: 1
}

export type CloudPrompt =
  | { readonly ok: true; readonly delivery: PromptDelivery; readonly prompt: string; readonly truncated: boolean }
  | { readonly ok: false; readonly delivery: PromptDelivery; readonly error: string }

interface Section {
  readonly id: string
  readonly title: string
  readonly text: string
  readonly order: number
}

const textOf = (value: unknown) => (value === undefined || value === null ? '' : String(value as string))

/**
 * The sort keeps equal orders as they came. Recent history and required context share 70, and the
 * protected one is put in first, so it stays ahead.
 */
const render = (sections: readonly Section[]) =>
  sections
    .toSorted((a, b) => a.order - b.order)
    .map(({ text, title }) => `## ${title}\n${text}`)
    .join('\n\n')
    .trim()

/**
 * The word must end where the phase ends: `phase=plan;` is read as plan, while `phase=planning`
 * gives undefined. The first match counts.
 */
const phaseOf = (contract: string) => /(?:^|[\r\n;]) *phase=(plan|execute|forbid)(?=[\r\n;]|$)/.exec(contract)?.[1]

function actionTypesOf(contract: string): readonly string[] {
  const listed = /allowedActionTypes=([^\r\n]*)/.exec(contract)?.[1]?.trim()
  // Without a list, or with `none`, the whole contract is searched for names that start with
  // `v2_`, so a type named elsewhere in it is reported too.
  const words = (listed && listed !== 'none' ? listed : contract).match(/\bv2_\w{1,72}\b/gi) ?? []
  return unique(words)
    .map((word) => word.toLowerCase())
    .slice(0, MAX_ACTION_TYPES)
}

/** A source block is there when its end is there too. */
function proofsOf(text: string) {
  const [declared, opened, delivered] = [new Set<string>(), new Set<string>(), new Set<string>()]
  // A marker with neither begin nor end still declares its source, which then counts as missing
  // until a begin and, after it, an end are found. Ids are compared in lower case.
  for (const [, id, boundary] of text.matchAll(/\[AssistantSourceDeliveryProof:([\w-]{1,80})(?::(begin|end))?\]/gi)) {
    const proof = id!.toLowerCase()
    if (declared.size < MAX_PROOFS) declared.add(proof)
    if (boundary?.toLowerCase() === 'begin') opened.add(proof)
    if (boundary?.toLowerCase() === 'end' && opened.has(proof) && delivered.size < MAX_PROOFS) delivered.add(proof)
  }
  return { declared: [...declared], delivered: [...delivered] }
}

function compactHead(text: string, count: number): string {
  // Counted in code points, so that a cut cannot split a surrogate pair.
  const points = Array.from(text)
  if (points.length <= count) return text
  const marker = codePointLength(COMPACTED_MARKER)
  // The marker has 14 code points, so a longer text cut to 38 or fewer gives nothing, and at 39 it
  // keeps 25 of its own. A scrap shorter than that is dropped with its marker.
  return count <= marker + 24
    ? ''
    : points
        .slice(0, count - marker)
        .join('')
        .trimEnd() + COMPACTED_MARKER
}

/**
 * Searches by halves for the longest head that fits. With 2000 code points and a cap of 500 it
 * starts between 0 and 500 and tries 250 first. Counts too small for any text give an empty
 * candidate, which fits and sends the search upwards. This relies on a longer head never costing
 * fewer tokens.
 */
function largestFitting(full: string, cap: number | undefined, fits: (text: string) => boolean): string {
  let [low, high] = [0, Math.min(codePointLength(full), cap ?? Infinity)]
  let best = ''
  while (low <= high) {
    const count = Math.floor((low + high) / 2)
    const candidate = count === 0 ? '' : compactHead(full, count)
    if ((cap === undefined || tokensOf(candidate) <= cap) && fits(candidate)) {
      best = candidate
      low = count + 1
    } else high = count - 1
  }
  return best
}

export function composeCloudAgentPrompt(input: CloudPromptInput): CloudPrompt {
  const { runtimeLimit: given } = input
  // A missing, infinite, zero or negative limit gives the default of 7800; 7999.6 becomes 7999.
  const limit = isFiniteNumber(given) && given > 0 ? Math.floor(given) : CLOUD_AGENT_PROMPT_LIMIT
  const texts = Object.fromEntries(
    Object.keys({ ...PROTECTED, ...ORDINARY }).map((key) => [key, textOf(input[key as ProtectedField])]),
  ) as Readonly<Record<ProtectedField | OrdinaryField, string>>
  const isBlank = (field: ProtectedField) => texts[field].trim() === ''
  // Phase and action types come from the policy text if there is one, since the text shown to the
  // model may not name them.
  const contract = textOf(input.actionContractPolicy) || texts.actionContract
  const required = texts.requiredContextText
  const proofs = proofsOf(required)
  // Also true when the text declares no source at all.
  const isDelivered = proofs.declared.every((proof) => proofs.delivered.includes(proof))
  const allowedActionTypes = actionTypesOf(contract)
  // Filled by the loop over the ordinary sections and copied by `deliveryOf`, so the report of a
  // success has to be made after that loop.
  const retained: OrdinaryField[] = []

  // A null prompt marks a refusal: both completeness flags turn false and the length is 0.
  const deliveryOf = (
    prompt: string | null,
    sections: readonly Section[],
    ordinaryTruncated: boolean,
  ): PromptDelivery => ({
    actionContractChars: texts.actionContract.length,
    allowedActionTypes,
    complete: prompt !== null,
    deliveredActionTypes: allowedActionTypes,
    ordinarySectionsRetained: [...retained],
    ordinaryTruncated,
    promptLength: prompt?.length ?? 0,
    requiredContextChars: required.length,
    requiredContextDelivered: required.trim() !== '' && isDelivered,
    requiredContextDeliveredChars: required.trim().length,
    requiredSourceProofs: proofs.declared,
    deliveredSourceProofs: proofs.delivered,
    protected: {
      actionContractChars: texts.actionContract.length,
      canonicalGoalChars: texts.canonicalGoal.length,
      modelEnvelopeChars: texts.modelEnvelope.length,
      skillProcedureChars: texts.skillProcedure.length,
      turnStateChars: texts.turnStateText.length,
      userMessageChars: texts.userMessage.length,
    },
    protectedSectionsComplete: prompt !== null,
    runtimeLimit: limit,
    sectionCharacters: Object.fromEntries(sections.map(({ id, text }) => [id, tokensOf(text)])),
    version: 1,
  })
  const refuse = (error: string): CloudPrompt => ({ ok: false, error, delivery: deliveryOf(null, [], true) })

  const phase = phaseOf(contract)
  if (!phase && !isBlank('actionContract')) return refuse('action-contract-phase-invalid')
  if (!phase && !NEED_CONTRACT.every(isBlank)) return refuse('protected-section-missing:actionContract')
  // A turn in phase `forbid` skips these checks; an unfinished source block then shows in the
  // report but does not stop it.
  if (phase === 'plan' || phase === 'execute') {
    const missing = NEEDED_FOR_CHANGES.filter(isBlank)
    if (missing.length > 0) return refuse(`protected-section-missing:${missing.join(',')}`)
    if (!isDelivered) return refuse('required-context-incomplete')
  }

  const sections: Section[] = Object.entries(PROTECTED)
    .map(([id, section]) => ({ ...section, id, text: texts[id as ProtectedField] }))
    .filter(({ text }) => text !== '')
  const fits = (candidates: readonly Section[]) => tokensOf(render(candidates)) <= limit
  // Checked before any ordinary section is added, because protected text is never shortened to
  // make room.
  if (tokensOf(texts.actionContract) > limit || !fits(sections)) return refuse('protected-contract-overflow')

  let truncated = false
  // The order of `ORDINARY` is the order of claims on the room: facts and history come before
  // older guidance and style, which get what is left.
  for (const [id, { cap, order, title }] of Object.entries(ORDINARY)) {
    const full = texts[id as OrdinaryField].trim()
    if (full === '') continue
    const sectionOf = (text: string) => ({ id, title, order, text })
    const isWhole = cap === undefined && fits([...sections, sectionOf(full)])
    if (cap === undefined && !isWhole) return refuse('canonical-context-overflow')
    // A capped section comes this way even when it is short; the search then ends at its full
    // length and gives it back unchanged.
    const text = isWhole
      ? full
      : largestFitting(full, cap, (candidate) => fits(candidate ? [...sections, sectionOf(candidate)] : sections))
    // Also set when nothing of the section was kept.
    if (text !== full) truncated = true
    if (text === '') continue
    // Added at once, so that the next section is measured against what is already in.
    sections.push(sectionOf(text))
    retained.push(id as OrdinaryField)
  }
  const prompt = render(sections)
  return { ok: true, prompt, truncated, delivery: deliveryOf(prompt, sections, truncated) }
}
