/*
 * Checks that a saved text or media node is the one that was planned, and throws a coded error at
 * the first difference. Both inputs pass a size bound before their fields are read. Identity, type
 * and kind are compared first; then a text node is held to its content and title, and a media node
 * to its prompt, name and stored choices.
 */
import { sha256 } from '#primitives'
import type { CanvasDraftNode, MediaKind } from '#shared/canvas/types.ts'
import { canonicalJson } from '#shared/kit/canonical-json.ts'
import { codedError } from '#shared/kit/errors.ts'
import { exactRecord, type Fail, matches } from '#shared/kit/records.ts'
import { asRecord, isOneOf } from '#shared/kit/values.ts'
import { projectAssistantStoredNodeChoicesV1 } from '../catalogue/node-choice.ts'
import { assertBoundedTablePlanData } from '../formats/bounded-plan-data.ts'
import { cleanExpectedBasicConfigurationV2, type ExpectedBasicConfiguration } from './expected-configuration.ts'

const fail: Fail = () => {
  throw codedError('ASSISTANT_PROVIDER_CANVAS_BASIC_CONFIGURATION_V2_INVALID')
}
const demand = (holds: boolean): void => (holds ? undefined : fail())

/**
 * The saved node may take up to 2 MiB, the plan up to 128 KiB.
 */
const MAX_NODE_BYTES = 2_097_152
const MAX_PLAN_BYTES = 131_072
/** How the canvas numbers media nodes that got no title. */
const GIVEN_NAMES: Readonly<Record<MediaKind, RegExp>> = {
  image: /^图片[1-9][0-9]{0,177}$/,
  video: /^视频[1-9][0-9]{0,177}$/,
  audio: /^音频[1-9][0-9]{0,177}$/,
}

/** As much of a plan for one new node as its saved node is held against. */
export interface BasicNodePlan {
  readonly arguments: {
    readonly kind: MediaKind | 'text'
    readonly title?: string
    readonly content?: string
    readonly configuration?: { readonly voiceDescription?: string }
  }
  readonly primitiveIntent: { readonly nodeIdentity: string }
  readonly expectedConfiguration: ExpectedBasicConfiguration
}

/** Whether the saved node is exactly the planned one. */
export function assertAssistantProviderCanvasBasicSavedNodeV2(value: unknown, plan: BasicNodePlan): CanvasDraftNode {
  const node = assertBoundedTablePlanData(value, MAX_NODE_BYTES)
  const planned = assertBoundedTablePlanData(plan, MAX_PLAN_BYTES)
  const { kind, title = '', content = '', configuration } = planned.arguments
  const expected = cleanExpectedBasicConfigurationV2(planned.expectedConfiguration)
  const { id, type, data: saved } = exactRecord(node, ['id', 'type', 'position', 'style', 'data'], fail)
  const data = asRecord(saved)
  const isNode = id === planned.primitiveIntent.nodeIdentity && type === `tessary-v2-basic-${kind}`
  // A node without a locked field counts as unlocked, but autoFocus must be present and false.
  demand(
    isNode &&
      expected.kind === kind &&
      data.kind === kind &&
      data.autoFocus === false &&
      isOneOf(data.locked, [undefined, false]),
  )
  if (expected.kind === 'text') {
    demand(data.text === content && data.title === title)
  } else {
    const { displayName } = data
    // Without a planned title the name must be one the canvas gives: for an image, '图片12' passes,
    // while '图片0' and '图片012' fail.
    demand(
      data.prompt === content && (title ? displayName === title : matches(displayName, GIVEN_NAMES[expected.kind])),
    )
    // Compares choices derived from the saved data, in canonical JSON, so the order of keys makes
    // no difference.
    const stored = projectAssistantStoredNodeChoicesV1(expected.kind, data, sha256)
    demand(canonicalJson(stored) === canonicalJson(expected.selection))
    // A missing voice description equals an empty one on either side.
    if (kind === 'audio') demand((data.voiceDescription ?? '') === (configuration?.voiceDescription ?? ''))
  }
  return node as CanvasDraftNode
}
