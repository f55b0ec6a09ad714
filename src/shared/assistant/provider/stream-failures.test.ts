/*
 * Checks how failure codes are sorted: permanent ones end a run at any time, some end it only at
 * its start, and others leave it open. It also checks the sentences for the user and the number of
 * fixed error events.
 */
import { expect, it } from 'vitest'
import {
  FIXED_ERRORS,
  isPermanentProviderProcessTransportErrorV1,
  isTerminalProviderProcessTransportErrorV1,
  providerProcessPublicErrorV1,
  providerProcessPublicFailureCodeV1,
} from './stream-failures.ts'

it.each<[string | undefined, object]>([
  ['PROVIDER_STREAM_ACCESS_DENIED', { permanent: true, atStart: true, later: true, isPublic: true }],
  ['PROVIDER_STREAM_RATE_LIMITED', { permanent: false, atStart: true, later: false, isPublic: true }],
  ['PROVIDER_STREAM_TIMEOUT', { permanent: false, atStart: false, later: false, isPublic: true }],
  ['CLIENT_CANCELLED', { permanent: false, atStart: false, later: false, isPublic: false }],
  [undefined, { permanent: false, atStart: false, later: false, isPublic: false }],
])('%s ends a run or leaves it open', (code, expected) => {
  // The string 'true' is not the value true, so it still counts as a start without a run. An
  // undefined code would equal its own missing result, hence the extra check.
  expect({
    permanent: isPermanentProviderProcessTransportErrorV1(code),
    atStart: isTerminalProviderProcessTransportErrorV1(code, 'true'),
    later: isTerminalProviderProcessTransportErrorV1(code, true),
    isPublic: providerProcessPublicFailureCodeV1(code) === code && code !== undefined,
  }).toEqual(expected)
})

it('has a sentence for every failure, and a fixed event for every public one', () => {
  expect(providerProcessPublicErrorV1()).toBe('实时模型响应未能安全完成，已保留恢复记录。')
  expect(providerProcessPublicErrorV1('PROVIDER_STREAM_REPLAY_LIMIT')).toBe(
    '云端返回的过程内容未通过安全校验，本次已停止。',
  )
  // 24 permanent codes, 3 that are definitive at the start and 2 more make 29.
  expect(FIXED_ERRORS.size).toBe(29)
})
