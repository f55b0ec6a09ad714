/*
 * Checks the two things a user gets from a failure: the sentence, and the fields beside it.
 * Failures are given both as plain objects and as errors built from a service reply, since both
 * kinds reach this code.
 */
import { expect, it } from 'vitest'
import { cloudRuntimeFailureResult } from './failure-results.ts'
import { friendlyCloudRuntimeError } from '#main/account/cloud/runtime-error-texts.ts'
import { cloudRuntimeErrorFromPayload as fromReply } from '#main/account/cloud/runtime-errors.ts'

const concurrency = { scope: 'account', resource: 'provider_dispatch', reason: 'queue_limit', state: 'busy' }

// A 402 outweighs the words `rate limit`. The hint about a line stays hidden, while the one inside
// `error` is shown. A text of 300 characters is cut to 220 and dots.
it.each([
  [{ code: 'runtime_concurrency_limit', upstreamCalled: true, failureHint: '稍后' }, '云端可能已经开始处理'],
  [fromReply({ code: 'MODEL_LINE_NOT_FOUND', failureHint: '内部线路' }, { statusCode: 404 }), '所选线路已停用'],
  [fromReply({ message: 'a', error: { hint: '请换一张图' } }, { statusCode: 402 }), '请换一张图'],
  [{ code: 'CONTENT_POLICY_VIOLATION', failureHint: '命中词表' }, '未通过内容审核'],
  [fromReply({ message: 'rate limit' }, { statusCode: 402 }), '余额或额度不足'],
  [new Error('请求超过 30 秒未完成，请稍后重试。'), '生成等待超时'],
  ['Upstream quota', '生成服务暂时不可用'],
  ['sent\n Bearer abc.def here', 'sent Bearer [已隐藏] here'],
  ['字'.repeat(300), `${'字'.repeat(220)}...`],
  [null, 'Nimbrel运行失败，请稍后重试。'],
])('words %j for the user', (failure, sentence) => expect(friendlyCloudRuntimeError(failure)).toContain(sentence))

// `toEqual` fails on any further defined field, so nothing else may leak. The header's 7 seconds
// beat the body's 1, a negative count drops the whole concurrency block, and `failed` is dropped
// beside `recoverable`.
it.each([
  [
    fromReply(
      { code: 'RUNTIME_RESOURCE_BUSY', concurrency, retryAfterSeconds: 1 },
      { statusCode: 503, retryAfterHeader: '7' },
    ),
    { errorCode: 'RUNTIME_RESOURCE_BUSY', statusCode: 503, retryAfterSeconds: 7, concurrency },
  ],
  [
    fromReply(
      { code: 'RUNTIME_CONCURRENCY_LIMIT', concurrency: { ...concurrency, activeOperations: -1 } },
      { statusCode: 503 },
    ),
    { errorCode: 'RUNTIME_CONCURRENCY_LIMIT' },
  ],
  [fromReply({ code: 'INTERNAL', retryable: true }, { statusCode: 409 }), {}],
  [
    { code: 'INTERNAL', taskDisposition: 'terminal', terminalTaskStatus: 'canceled', retryMode: 'none' },
    { errorCode: 'TASK_CANCELLED', taskDisposition: 'terminal', terminalTaskStatus: 'canceled', retryMode: 'none' },
  ],
  [
    { taskDisposition: 'recoverable', terminalTaskStatus: 'failed', retryMode: 'now' },
    { taskDisposition: 'recoverable' },
  ],
])('tells a page only the public facts of %j', (failure, facts) => {
  expect(cloudRuntimeFailureResult(failure)).toEqual({ ok: false, error: expect.any(String), ...facts })
})
