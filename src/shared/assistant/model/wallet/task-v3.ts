/*
 * Sets the wallet rules to task protocol 3, where walletChargeExempt may take both values and is
 * true exactly when the wallet's figure is null, and marks the finished codec.
 */
import type { ModelCodec } from '../codec-types.ts'
import { createWalletRules } from './rules.ts'

export const taskV3 = createWalletRules({
  task: 'model-task-v3',
  admission: 'model-turn-admission-v3',
  code: 'MODEL_TASK_V3_UNCONFIRMED',
  flags: { walletChargeExempt: [true, false] },
  unlimitedFlag: 'walletChargeExempt',
})

export const createModelTaskV3Codec = (
  capability: unknown,
  modelCodec: (capability: unknown) => ModelCodec,
): ModelCodec => Object.freeze({ ...taskV3.createCodec(capability, modelCodec), isWalletTask: true, isTaskV3: true })
