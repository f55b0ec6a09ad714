/*
 * Sets the wallet rules to task protocol 4, where walletUnlimited tells whether the wallet's
 * figure is null and walletChargeExempt may only be false, and marks the finished codec.
 */
import type { ModelCodec } from '../codec-types.ts'
import { createWalletRules } from './rules.ts'

export const taskV4 = createWalletRules({
  task: 'model-task-v4',
  admission: 'model-turn-admission-v4',
  code: 'MODEL_TASK_V4_UNCONFIRMED',
  flags: { walletChargeExempt: [false], walletUnlimited: [true, false] },
  unlimitedFlag: 'walletUnlimited',
})

export const createModelTaskV4Codec = (
  capability: unknown,
  modelCodec: (capability: unknown) => ModelCodec,
): ModelCodec => Object.freeze({ ...taskV4.createCodec(capability, modelCodec), isWalletTask: true, isTaskV4: true })
