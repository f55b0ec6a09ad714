/*
 * Holds the built-in generation presets and turns one, with a set of variable values, into a
 * prompt. Values may be picked out of a table row by column role or title, and are trimmed,
 * bounded and stripped of blanks before use. Applying a preset fills its template and reports
 * which required values are absent. A node stores a record of the applied preset, which is cleaned
 * on reading, and the prompt that runs is rebuilt from that record rather than read from it.
 */
import { matches } from '#shared/kit/records.ts'
import { asList, asRecord, isRecord, trimmedText } from '#shared/kit/values.ts'
import { cutText, nonBlank, positive } from '../draft/fields.ts'
import type { AppliedGenerationPreset, MediaKind } from '../types.ts'

export interface PresetVariable {
  readonly id: string
  readonly label: string
  /** Column titles that name the variable. */
  readonly aliases: readonly string[]
  /** Column roles that name it; a role wins over a title. */
  readonly roles: readonly string[]
  /**
   * A missing required value is reported but does not stop the prompt from being built.
   */
  readonly required: boolean
  /**
   * Goes into the prompt when no value is given; it does not count as filled.
   */
  readonly fallback?: string
}

export interface GenerationPreset {
  readonly id: string
  readonly label: string
  readonly targetNodeKind: MediaKind
  readonly purpose: string
  readonly layoutSummary: string
  readonly promptSummary: string
  readonly promptTemplate: string
  readonly recommendedAspectRatio?: string
  readonly variables: readonly PresetVariable[]
}

export interface PresetApplication {
  /**
   * Holds given values only, without fallbacks, and may include ids that the preset does not
   * define.
   */
  readonly filledVariables: Readonly<Record<string, string>>
  readonly layoutSummary: string
  readonly missingVariables: readonly string[]
  readonly preset: GenerationPreset
  readonly prompt: string
  readonly promptSummary: string
}

/**
 * Here `columns` and `aliases` limit how many entries are read; the other members limit the length
 * of a text.
 */
const BOUNDS = { columns: 80, id: 120, value: 600, label: 80, summary: 240, aliases: 8 }
/**
 * The placeholders in a template admit the same letters and digits, so a variable id with a hyphen
 * or underscore could be neither stored nor replaced.
 */
const VARIABLE_ID = /^[A-Za-z0-9]{1,64}$/

/**
 * Each placeholder in a template needs a variable of the same id; without one, and without a given
 * value, it is replaced by nothing. Roles must be written in lower case, because column roles are
 * lowered before they are compared.
 */
const GENERATION_PRESETS: readonly GenerationPreset[] = [
  {
    id: 'character-four-view',
    label: '角色四视图',
    targetNodeKind: 'image',
    purpose: '为角色建立统一的外观参考，供后续图片和视频引用。',
    layoutSummary: '一张横图，从左到右依次为面部特写、全身正面、全身侧面和全身背面。',
    promptSummary: '同一角色的四个视图，纯色背景，外貌与服装保持一致。',
    promptTemplate: [
      '角色四视图设定图：{name}。',
      '外貌：{appearance}。服装：{costume}。状态：{state}。参考：{reference}。',
      '一张横图，从左到右依次为面部特写、全身正面、全身侧面和全身背面。',
      '四个视图是同一个角色，五官、发型、体型和服装完全一致；纯色背景，光线均匀，不要文字和水印。',
    ].join('\n'),
    recommendedAspectRatio: '16:9',
    variables: [
      {
        id: 'name',
        label: '角色名称',
        aliases: ['角色名称', '角色', '人物', '姓名', '名称', '资产名称'],
        roles: ['name'],
        required: true,
        fallback: '角色',
      },
      {
        id: 'appearance',
        label: '外貌特征',
        aliases: ['外貌特征', '外貌', '外观', '形象', '描述'],
        roles: ['appearance', 'description'],
        required: false,
        fallback: '符合角色设定',
      },
      {
        id: 'costume',
        label: '服装',
        aliases: ['服装', '服饰', '造型'],
        roles: ['costume'],
        required: false,
        fallback: '符合角色身份',
      },
      {
        id: 'state',
        label: '时段 / 状态',
        aliases: ['时段 / 状态', '状态', '时段'],
        roles: ['time-state'],
        required: false,
        fallback: '自然站立，表情平静',
      },
      {
        id: 'reference',
        label: '所需参考',
        aliases: ['所需参考', '参考素材', '参考'],
        roles: ['reference'],
        required: false,
        fallback: '以连接的参考素材为准',
      },
    ],
  },
]

/**
 * Trimmed again after the cut, which may fall just behind a space.
 */
const bounded = (value: unknown, limit: number) => cutText(trimmedText(value), limit).trimEnd()

export function findGenerationPreset(presetId: unknown): GenerationPreset | undefined {
  return GENERATION_PRESETS.find(({ id }) => id === trimmedText(presetId))
}

/**
 * Blank values are dropped here so that they count as missing and the fallback takes their place.
 */
function normalizeValues(values: unknown): Map<string, string> {
  const entries = Object.entries(asRecord(values)).map(([id, value]) => [id, bounded(value, BOUNDS.value)] as const)
  return new Map(entries.filter(([id, value]) => VARIABLE_ID.test(id) && value !== ''))
}

/**
 * An unknown preset or cells that are not a record give an empty object rather than an error.
 */
export function fillPresetVariablesFromTable(
  presetId: string,
  columns: unknown,
  cells: unknown,
): Record<string, string> {
  const preset = findGenerationPreset(presetId)
  if (!preset || !isRecord(cells)) return {}
  const filledColumns = asList(columns)
    .slice(0, BOUNDS.columns)
    .map(asRecord)
    .map(({ id, role, title }) => {
      const key = bounded(id, BOUNDS.id)
      // A column without an id yields an empty string and is filtered out below, together with
      // columns whose cell is blank.
      const value = key && bounded(cells[key], BOUNDS.value)
      return { role: trimmedText(role).toLowerCase(), title: trimmedText(title), value }
    })
    .filter(({ value }) => value !== '')
  return Object.fromEntries(
    preset.variables.flatMap(({ id, roles, aliases }) => {
      // Since blank columns are already gone, a later filled column can serve when an earlier
      // match is empty. Each variable searches on its own, so one column may fill two: with role
      // "costume" and title 描述 it fills costume by role, and appearance by title if no filled
      // column has a role for appearance.
      const column =
        filledColumns.find(({ role }) => roles.includes(role)) ??
        filledColumns.find(({ title }) => aliases.includes(title))
      return column ? [[id, column.value]] : []
    }),
  )
}

/**
 * Leaves out the prompt template, the roles and the fallbacks, and cuts the texts and the alias
 * lists to their bounds.
 */
export function summarizeGenerationPreset(presetId: unknown) {
  const preset = findGenerationPreset(presetId)
  if (!preset) return undefined
  return {
    id: preset.id,
    label: bounded(preset.label, BOUNDS.label),
    layoutSummary: bounded(preset.layoutSummary, BOUNDS.summary),
    promptSummary: bounded(preset.promptSummary, BOUNDS.summary),
    purpose: bounded(preset.purpose, BOUNDS.summary),
    targetNodeKind: preset.targetNodeKind,
    variables: preset.variables.map(({ aliases, id, label, required }) => ({
      aliases: aliases.slice(0, BOUNDS.aliases).map((alias) => bounded(alias, BOUNDS.label)),
      id,
      label: bounded(label, BOUNDS.label),
      required,
    })),
  }
}

/**
 * Throws on an unknown id, unlike the other functions here, so callers with unchecked ids should
 * look the preset up first.
 */
export function applyGenerationPreset(presetId: string, givenValues: unknown): PresetApplication {
  const preset = findGenerationPreset(presetId)
  if (!preset) throw new Error(`Unknown node generation preset: ${presetId}`)
  const values = normalizeValues(givenValues)
  // With only a name of "Mira", the template's first line ends in "Mira。" and the costume reads
  // 符合角色身份, its fallback. With no values at all the name becomes 角色 and "name" is listed as
  // missing.
  const valueOf = (name: string) => values.get(name) ?? preset.variables.find(({ id }) => id === name)?.fallback ?? ''
  return {
    filledVariables: Object.fromEntries(values),
    layoutSummary: preset.layoutSummary,
    missingVariables: preset.variables.filter(({ id, required }) => required && !values.has(id)).map(({ id }) => id),
    preset,
    prompt: preset.promptTemplate.replace(/\{([A-Za-z0-9]+)\}/g, (_, name: string) => valueOf(name)),
    promptSummary: preset.promptSummary,
  }
}

/**
 * Undefined when the stored preset id is no longer known. Blank texts are taken from the preset
 * again, while the missing ids are kept as stored and not worked out anew.
 */
export function normalizeAppliedGenerationPreset(value: unknown): AppliedGenerationPreset | undefined {
  const stored = asRecord(value)
  const preset = findGenerationPreset(stored.presetId)
  if (!preset) return undefined
  // Without a positive stored time the current time is used, so two reads of such a record can
  // differ.
  return {
    appliedAt: positive(stored.appliedAt) ?? Date.now(),
    filledVariables: Object.fromEntries(normalizeValues(stored.filledVariables)),
    label: nonBlank(stored.label) ?? preset.label,
    layoutSummary: nonBlank(stored.layoutSummary) ?? preset.layoutSummary,
    missingVariables: asList(stored.missingVariables).filter((id) => matches(id, VARIABLE_ID)),
    presetId: preset.id,
    promptSummary: nonBlank(stored.promptSummary) ?? preset.promptSummary,
  }
}

/** The prompt that runs: the filled preset, then the node's own words. */
export function presetAppliedPrompt(prompt: string, generationPreset: unknown): string {
  const applied = normalizeAppliedGenerationPreset(generationPreset)
  if (!applied) return prompt
  const presetPrompt = applyGenerationPreset(applied.presetId, applied.filledVariables).prompt
  // The test for inclusion keeps the preset from being added twice when a prompt that was already
  // combined comes back. A blank prompt gives the preset text alone, with no empty lines after it.
  return prompt.includes(presetPrompt) ? prompt : [presetPrompt, prompt.trim()].filter(Boolean).join('\n\n')
}
