/*
 * Supplies sample records that build on one another: each later capability spreads an earlier one
 * and replaces the fields that differ, and the media record takes its lifetimes from one of them.
 * `changed` then derives variants from a sample without touching it. The spreads are shallow, so
 * nested objects such as `limits` and `retention` are shared between capabilities, and writing to
 * one would alter the others.
 */
import type {
  MediaReference,
  ModelTurnCapability,
  ProcessMediaCapability,
  TaskProtocol,
  ToolDeclaration,
  TurnInput,
} from './wire-records.ts'

// Valid records of the model wire for tests, small enough to be changed field by field.

export const HEX = 'a'.repeat(64)
export const SOON = '2026-01-01T01:00:00Z'
/**
 * One hour, or 3,600,000 ms, before SOON, so an expiry of SOON still lies ahead at NOW.
 */
export const NOW = Date.parse('2026-01-01T00:00:00Z')

const CAPABILITY_V1: ModelTurnCapability = {
  protocol: 'model-turn-v1',
  inputProtocol: 'model-turn-input-v1',
  revision: 'rev-1',
  reasoning: 'summary',
  answerStreaming: true,
  toolRequests: true,
  limits: {
    requestJsonBytes: 1_000_000,
    messageCount: 400,
    toolsPerTurn: 16,
    toolCallsPerTurn: 32,
    toolArgumentsBytes: 65_536,
    toolResultTextBytes: 65_536,
    resultJsonBytes: 100_000,
    eventBytes: 65_536,
    eventsBytesPerTurn: 1_000_000,
    turnsPerTask: 16,
  },
  retention: {
    admissionSeconds: 120,
    taskLifetimeSeconds: 3_600,
    turnLifetimeSeconds: 360,
    eventSeconds: 3_600,
    resultSeconds: 3_600,
    statusSeconds: 3_600,
  },
}

/**
 * Keeps the limits and retention of the first version. The closed v1 capability table refuses this
 * record, both for its protocol names and for the added `admission`.
 */
const CAPABILITY_V2: ModelTurnCapability = {
  ...CAPABILITY_V1,
  protocol: 'model-turn-v2',
  inputProtocol: 'model-turn-input-v2',
  admission: {
    protocol: 'model-turn-admission-v2',
    capacityKinds: ['exact', 'upper_bound'],
    funding: 'contract-ceiling-v1',
    billingBasis: 'logical-turn-v1',
    fundingObservation: 'terminal-snapshot-v1',
    maxAttemptsPerTurn: 2,
    maxUnknownRecoveriesPerTask: 1,
  },
}

/**
 * Only the task protocol and the admission protocol change; the turn and input protocols stay
 * those of v2.
 */
const wallet = (
  taskProtocol: 'model-task-v3' | 'model-task-v4',
  protocol: 'model-turn-admission-v3' | 'model-turn-admission-v4',
) => ({
  ...CAPABILITY_V2,
  taskProtocol,
  admission: { ...CAPABILITY_V2.admission!, protocol },
})

/**
 * The first two entries name no `taskProtocol`; the later three do. In the last one the capacity
 * adds up: 900,000 input tokens and 100,000 for output make 1,000,000.
 */
export const CAPABILITIES: Readonly<Record<TaskProtocol, ModelTurnCapability>> = {
  'model-task-v1': CAPABILITY_V1,
  'model-task-v2': CAPABILITY_V2,
  'model-task-v3': wallet('model-task-v3', 'model-turn-admission-v3'),
  'model-task-v4': wallet('model-task-v4', 'model-turn-admission-v4'),
  'model-task-v5': {
    ...CAPABILITY_V2,
    taskProtocol: 'model-task-v5',
    inputProtocol: 'model-turn-input-v2-projection-v1',
    admission: { ...CAPABILITY_V2.admission!, protocol: 'model-turn-admission-v5' },
    contextProjection: {
      appId: 'app',
      modelId: 'model',
      limits: {
        sourceMessages: 2_048,
        sourceBytes: 12_582_912,
        projectedMessages: 256,
        projectedBytes: 1_048_576,
        segments: 64,
        excerptsPerSegment: 32,
        excerptChars: 8_192,
        excerptBytes: 32_768,
      },
      capacity: { contextTokens: 1_000_000, inputTargetTokens: 900_000, outputReserveTokens: 100_000 },
    },
  },
}

export const TOOL: ToolDeclaration = { name: 'look', description: 'Looks.', inputSchema: { type: 'object' } }
/**
 * Pairs the kind with "native-image", the one mode that MODES_OF_KIND gives images.
 */
export const PICTURE: MediaReference = { id: 'asset-1', type: 'image', sha256: HEX, mode: 'native-image' }

/**
 * Turn 1 goes with a null `previousTurnId`, and no media are named, so `inputMediaProtocol` can be
 * left out. cleanTurnInput takes version 1 only; the default of 2 is for newer protocols.
 */
export const sampleInput = (version: 1 | 2 = 2): TurnInput => ({
  protocol: `model-turn-input-v${version}`,
  appId: 'app',
  taskId: 'task-1',
  modelId: 'model',
  clientTurnId: 'client-turn-1',
  turnIndex: 1,
  previousTurnId: null,
  input: { messages: [{ role: 'user', content: [{ type: 'text', text: 'Hello' }] }], tools: [TOOL] },
  referenceAssets: [],
})

/** A copy with the value at a path like "budget.maxTurns" replaced, or removed when it is undefined. */
export function changed(record: object, path: string, value: unknown): object {
  const [key = '', ...rest] = path.split('.')
  // An array is copied as an array, so a path may step through an index, as in "modes.0.mode".
  const copy: Record<string, unknown> = Array.isArray(record) ? ([...record] as never) : { ...record }
  // Only containers on the path are copied; their siblings stay shared with the original. A
  // missing container on the way is created as an empty object.
  const next = rest.length > 0 ? changed(copy[key] as object, rest.join('.'), value) : value
  // The key is deleted, not set to undefined, because a record check still sees a key that holds
  // undefined. In an array this leaves a hole and the length unchanged.
  if (next === undefined) delete copy[key]
  else copy[key] = next
  return copy
}

/**
 * Gives 120, 3,600 and 3,600 seconds, so MEDIA_INPUT agrees with this capability when
 * cleanModelTurnMediaCapability compares the two.
 */
const { admissionSeconds, taskLifetimeSeconds, resultSeconds } = CAPABILITIES['model-task-v4'].retention
const MODE = { mimeTypes: ['image/png'], maxSourceBytes: 100, maxCount: 2 }

/** What a model of the newest kind says of the media that it takes. */
export const MEDIA_INPUT: ProcessMediaCapability = {
  protocol: 'runtime-media-input-v1',
  modes: [{ ...MODE, type: 'image', mode: 'native-image' }],
  limits: {
    maxUniqueAssetsPerRun: 2,
    maxPinnedBytesPerRun: 100,
    maxSourceBytesPerInput: 100,
    maxReferencesPerInput: 4,
  },
  lifetimes: { admissionSeconds, maxRunSeconds: taskLifetimeSeconds, terminalReplaySeconds: resultSeconds },
  toolResultMedia: true,
  readEvidence: 'none',
}
