import type { ModelCodec } from '#shared/assistant/model/codec-types.ts'
import { modelCodec } from '#shared/assistant/model/model-codec.ts'
import type { ModelTurnCapability } from '#shared/assistant/model/wire-records.ts'

/** A run speaks one contract for life, and asks for its codec at every record. */
const codecs = new WeakMap<ModelTurnCapability, ModelCodec>()

export function codecOf(capability: ModelTurnCapability): ModelCodec {
  const codec = codecs.get(capability) ?? modelCodec(capability)
  if (Object.isFrozen(capability)) codecs.set(capability, codec)
  return codec
}
