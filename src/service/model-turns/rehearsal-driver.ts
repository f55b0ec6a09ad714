import type { ModelDriver } from './driver.ts'

const ANSWER = '我是本机服务的演练模型，不是真正的语言模型，目前还不会操作画布。'

/** Answers whoever talks to this service without a script. */
export const rehearsalDriver: ModelDriver = async function* () {
  yield { type: 'answer', text: ANSWER }
}
