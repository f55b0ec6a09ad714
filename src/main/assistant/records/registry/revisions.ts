/*
 * Maps the revision name saved with a run to a frozen pair of tool names and policy. The tables
 * are built from the bottom up as the module loads: flags first, then toolsets and policies, then
 * the rows, which buildRegistryRevisions checks and freezes. Readers pass in a revision name and
 * share one lookup, but they differ on a name that is not in the table: the tool list and policy
 * readers throw, while the yes-or-no readers answer false. Since rows share toolsets and policy
 * objects, an edit to a shared list reaches every row built on it.
 */
import { codedError } from '#shared/kit/errors.ts'

// A run keeps the revision that it was born with, across restarts and updates: its tools in their order, and the
// flags by which it behaves. So a row is never changed or removed once a run may have it; new behaviour gets a new
// flag and a new row.

const FLAGS = [
  // The loop, its model and what is shown of them
  'goalContinuation',
  'goalAttachments',
  'modelWaitRecovery',
  'preflightRecovery',
  'acknowledgedObservationRecovery',
  'preparationProgress',
  'messageMediaPreparation',
  'executionModes',
  'taskSpending',
  'confirmModelCharges',
  'confirmAllGenerations',
  'reliableTaskContext',
  'stableUserReferences',
  'historicalMedia',
  'onDemandHistoricalMedia',
  'nativeMediaReads',
  'userThoughtDetails',
  'publicReplyStreaming',
  'localFrameExtraction',
  'mediaResultCommit',
  // The canvas tools
  'backgroundCanvas',
  'localCanvasCommits',
  'userTextReferences',
  'knownGraphNodeReferences',
  'automaticLayout',
  'contextProjection',
  'graphOverview',
  'nodeSettings',
  'literalTextReplacement',
  'tableDrafts',
  'atomicTableGuidance',
  'qualifiedMediaTools',
  'workflowResultPlacement',
  'mjActions',
  'mjImagine',
  'mjImagineV2',
  // Generations
  'qualifiedImageCatalog',
  'generationPurposes',
  'generationRunImages',
  'generationReferences',
  'generationTextResults',
  'voiceConsent',
  'generationApprovalFacts',
  'editableGenerationSource',
  'mjActionsV3',
  'mjActionsV4',
] as const

/**
 * Taken from the array itself, so a flag name misspelled in a policy or a reader fails to compile.
 */
export type RegistryFlag = (typeof FLAGS)[number]

/**
 * Settings that have named variants and so cannot be a plain flag. An absent member means that no
 * variant was chosen.
 */
interface Choices {
  readonly workflowLayout?: 'typed-flow-v1'
  readonly generationRunProtocol?: 'generation-run-v1' | 'generation-run-v2'
  readonly imageRunProtocol?: 'image-run-v1' | 'image-run-v2'
  readonly generationSourceAspect?: 'original-metadata'
  readonly generationTargets?: 'task-reference'
}

/** A flag that is absent is off. */
export type RegistryPolicy = { readonly [Flag in RegistryFlag]?: true } & Choices

export interface RegistryRevision {
  readonly names: readonly string[]
  readonly policy: RegistryPolicy
}

/**
 * Turns a list of flags into an object of true members: policy(['mjActions']) gives { mjActions:
 * true }. Flags that are not listed get no member at all, not false. Each call makes a new object,
 * and EDIT_POLICIES relies on that identity.
 */
function policy(flags: readonly RegistryFlag[], choices: Choices = {}): RegistryPolicy {
  return Object.freeze({ ...Object.fromEntries(flags.map((flag) => [flag, true])), ...choices })
}

/**
 * Keeps the order of the list and returns a new array, so FLAGS is left as it is. Removing a flag
 * that the list lacks has no effect.
 */
const without = (flags: readonly RegistryFlag[], removed: readonly RegistryFlag[]) =>
  flags.filter((flag) => !removed.includes(flag))

/**
 * The order is part of a revision. The settings and frames toolsets are derived from this list, so
 * a change here alters every row but main-canvas-default-draft-v1.
 */
const GRAPH_TOOLS = [
  'canvas_create_draft',
  'canvas_read_context',
  'canvas_generate',
  'canvas_find_nodes',
  'canvas_read_node',
  'canvas_prepare_configuration',
  'canvas_append_text',
  'canvas_write_prompt',
  'canvas_layout',
  'canvas_replace_text',
  'canvas_edit_table',
  'canvas_read_graph',
  'canvas_group',
  'canvas_connect',
  'canvas_delete',
] as const
/**
 * Adds its one tool at the end, so the fifteen graph tools keep their places.
 */
const SETTINGS_TOOLS = [...GRAPH_TOOLS, 'canvas_set_node_settings'] as const

/**
 * Object.freeze works in place, so GRAPH_TOOLS and SETTINGS_TOOLS are themselves frozen here. The
 * frames set swaps one tool for another: it drops canvas_read_context and puts
 * canvas_extract_frames last, which again makes sixteen names.
 */
const TOOLSETS = Object.freeze({
  draft: Object.freeze(['canvas_create_draft']),
  graph: Object.freeze(GRAPH_TOOLS),
  settings: Object.freeze(SETTINGS_TOOLS),
  frames: Object.freeze([...SETTINGS_TOOLS.filter((name) => name !== 'canvas_read_context'), 'canvas_extract_frames']),
})

/**
 * Defined by what is left out. A flag added to FLAGS is therefore on in the current policy, and
 * through it in approvedTurns, unless it is named here. To leave the existing rows as they are, a
 * new flag must be removed in this list.
 */
const CURRENT_FLAGS = without(FLAGS, ['qualifiedImageCatalog', 'confirmModelCharges'])
const CURRENT_CHOICES: Choices = {
  workflowLayout: 'typed-flow-v1',
  generationRunProtocol: 'generation-run-v2',
  generationTargets: 'task-reference',
  generationSourceAspect: 'original-metadata',
}

/**
 * confirmedWrites and draftsOnly have equal contents but must stay two objects. The first is
 * listed in EDIT_POLICIES and the second is not, so sharing one object would let a draft-only row
 * offer prompt editing.
 */
const POLICIES = {
  current: policy(CURRENT_FLAGS, CURRENT_CHOICES),
  approvedTurns: policy(
    [
      ...without(CURRENT_FLAGS, [
        'onDemandHistoricalMedia',
        'contextProjection',
        'tableDrafts',
        'mjActionsV4',
        'mjImagineV2',
      ]),
      'confirmModelCharges',
    ],
    CURRENT_CHOICES,
  ),
  cappedRuns: policy(['executionModes', 'nodeSettings', 'mediaResultCommit', 'generationRunImages', 'mjActions'], {
    generationRunProtocol: 'generation-run-v2',
  }),
  imageRuns: policy(['executionModes', 'nodeSettings', 'mediaResultCommit', 'qualifiedImageCatalog'], {
    imageRunProtocol: 'image-run-v1',
    generationRunProtocol: 'generation-run-v1',
  }),
  confirmedWrites: policy([]),
  draftsOnly: policy([]),
}

/** The policies under which a prompt may be edited, by identity: equal flags do not make one. */
const EDIT_POLICIES: readonly RegistryPolicy[] = [
  POLICIES.current,
  POLICIES.approvedTurns,
  POLICIES.cappedRuns,
  POLICIES.imageRuns,
  POLICIES.confirmedWrites,
]

/**
 * Checks every row before the table can be used, then freezes the rows and the table itself. The
 * freeze is shallow: the names and policies of the table below are already frozen where they are
 * made.
 */
export function buildRegistryRevisions<Table extends Readonly<Record<string, RegistryRevision>>>(
  table: Table,
  editPolicies: readonly RegistryPolicy[],
): Table {
  for (const revision of Object.values(table)) {
    // includes compares objects by identity, so a copy of a listed policy is refused even with the
    // same flags. A row without canvas_write_prompt passes under a policy outside the list, as the
    // draft row does.
    if (revision.names.includes('canvas_write_prompt') && !editPolicies.includes(revision.policy)) {
      throw codedError('HARNESS_CANVAS_EDIT_POLICY_MISSING')
    }
    Object.freeze(revision)
  }
  return Object.freeze(table)
}

/**
 * Built at load, so a row that offers prompt editing under an unlisted policy stops the module
 * from loading. The wide type lets saved strings be used as keys, which is why a lookup has to
 * check that the name exists.
 */
export const HARNESS_REGISTRY_VERSIONS: Readonly<Record<string, RegistryRevision>> = buildRegistryRevisions(
  {
    'main-canvas-tools-v60': { names: TOOLSETS.frames, policy: POLICIES.current },
    'main-canvas-tools-v50': { names: TOOLSETS.frames, policy: POLICIES.approvedTurns },
    'main-canvas-tools-v40': { names: TOOLSETS.settings, policy: POLICIES.cappedRuns },
    'main-canvas-tools-v30': { names: TOOLSETS.settings, policy: POLICIES.imageRuns },
    'main-canvas-tools-v2': { names: TOOLSETS.graph, policy: POLICIES.confirmedWrites },
    'main-canvas-default-draft-v1': { names: TOOLSETS.draft, policy: POLICIES.draftsOnly },
  },
  EDIT_POLICIES,
)

/** The revision of a saved offer that names none. */
export const UNNAMED_REVISION = 'main-canvas-default-draft-v1'

/** What normal start-up gives new tasks. */
export const NORMAL_MAIN_ENTRY = Object.freeze({
  enabled: true,
  registryRevision: 'main-canvas-tools-v60',
  modelTurnProtocol: 'model-turn-v2',
  taskBudget: Object.freeze({ currency: 'points', funding: 'per-turn-wallet-v1', maxTurns: 16 }),
  generationBudget: Object.freeze({ currency: 'points', maxRequests: 8 }),
} as const)

/**
 * Uses hasOwn and not a plain index, because a name such as 'toString' would otherwise find a
 * member inherited from Object.prototype.
 */
function revisionOf(revision: string): RegistryRevision {
  if (!Object.hasOwn(HARNESS_REGISTRY_VERSIONS, revision)) throw codedError('HARNESS_CANVAS_REGISTRY_CHANGED')
  return HARNESS_REGISTRY_VERSIONS[revision]!
}

export const harnessToolNames = (revision: string): readonly string[] => revisionOf(revision).names
export const harnessRegistryPolicy = (revision: string): RegistryPolicy => revisionOf(revision).policy

/** False for an unknown revision, so that a tool with a registry of its own never switches a flag on. */
const uses = (flag: RegistryFlag) => (revision: string | undefined) =>
  revision !== undefined &&
  Object.hasOwn(HARNESS_REGISTRY_VERSIONS, revision) &&
  revisionOf(revision).policy[flag] === true

/**
 * True for main-canvas-tools-v30 alone: the current flags leave this one out and the capped policy
 * does not list it.
 */
export const harnessUsesQualifiedImageCatalog = uses('qualifiedImageCatalog')
export const harnessUsesExecutionModes = uses('executionModes')
export const harnessUsesUserTextReferences = uses('userTextReferences')
export const harnessUsesNativeMediaReads = uses('nativeMediaReads')
export const harnessUsesHistoricalMedia = uses('historicalMedia')
export const harnessUsesLocalCanvasCommits = uses('localCanvasCommits')
export const harnessUsesBackgroundCanvas = uses('backgroundCanvas')
export const harnessUsesGoalContinuation = uses('goalContinuation')
export const harnessUsesPreparationProgress = uses('preparationProgress')
export const harnessUsesMessageMediaPreparation = uses('messageMediaPreparation')
export const harnessUsesWorkflowResultPlacement = uses('workflowResultPlacement')
/**
 * On from main-canvas-tools-v40 upwards. The v30 row has execution modes but not this flag.
 */
export const harnessUsesGenerationRunImages = uses('generationRunImages')
export const harnessUsesReliableContext = uses('reliableTaskContext')
export const harnessUsesModelWaitRecovery = uses('modelWaitRecovery')
export const harnessUsesPreflightRecovery = uses('preflightRecovery')
export const harnessUsesAcknowledgedObservationRecovery = uses('acknowledgedObservationRecovery')

/**
 * Cannot be made with uses, which compares a member with true, while this choice holds a string.
 * It is on for v60 and v50, the two rows that take CURRENT_CHOICES.
 */
export const harnessUsesWorkflowLayout = (revision: string | undefined): boolean =>
  revision !== undefined &&
  Object.hasOwn(HARNESS_REGISTRY_VERSIONS, revision) &&
  revisionOf(revision).policy.workflowLayout === 'typed-flow-v1'
