/*
 * Checks that composed failure messages can be read back, that altered ones are not recognised and
 * that foreign text stays out of them. The cases share one valid storage diagnostic and change
 * single parts of it.
 */
import { expect, it } from 'vitest'
import { cleanDiagnostic } from './execution-diagnostic.ts'
import { COPY, generationFailureMessage, knownGenerationFailureCopy } from './failure-copy.ts'

/**
 * Valid as it stands, so a refusal in the last test comes from the replaced fields alone.
 */
const diagnostic = {
  code: 'GENERATION_STORAGE_PRESSURE',
  message: '云端素材空间或处理容量暂时不足。',
  stage: 'asset_store',
  operation: 'delivery',
  httpStatus: 507,
  reasonCode: null,
  storageClass: 'storage_ENOSPC',
}

it('reads every message that it composes back as its code', () => {
  for (const code of Object.keys(COPY)) {
    const messages = [
      generationFailureMessage(code),
      generationFailureMessage(code, 'review_required'),
      generationFailureMessage(code, 'failed', diagnostic),
    ]
    // The leading space shows that outer blanks are ignored, while the returned `message` is the
    // trimmed text.
    for (const message of messages) expect(knownGenerationFailureCopy(` ${message}`)).toMatchObject({ code, message })
  }
})

it('recognises a diagnostic only to the letter', () => {
  const message = generationFailureMessage('NO_OUTPUT', undefined, diagnostic)
  expect(message).toBe(
    '未返回素材。本次生成已结束，但没有返回素材。\n故障原因：云端素材空间或处理容量暂时不足。\n发生阶段：交付处理 · 素材存储（HTTP 507）',
  )
  expect(knownGenerationFailureCopy(message)?.diagnostic?.stage).toBe('交付处理 · 素材存储（HTTP 507）')
  expect(knownGenerationFailureCopy(message.replace('507', '099'))).toBeNull()
  expect(knownGenerationFailureCopy(message.replace('素材存储', '网络传输'))).toBeNull()
})

it('lets no text of the service through', () => {
  // 'toString' exists on every ordinary object by inheritance, so it would pass a lookup that did
  // not ask for own keys.
  expect(generationFailureMessage('toString', undefined, { ...diagnostic, message: 'disk /srv full' })).toBe(
    COPY.FAILURE_REASON_UNAVAILABLE.message,
  )
})

// The last row has a matching code, message and stage, but keeps the storage class, which a
// transport failure may not carry.
it.each([
  { extra: 1 },
  { httpStatus: 600 },
  { reasonCode: 'NO_OUTPUT' },
  { code: 'GENERATION_TRANSPORT_TIMEOUT', message: '等待生成服务响应超时。', stage: 'transport' },
])('refuses a diagnostic with %j', (fields) => {
  expect(cleanDiagnostic({ ...diagnostic, ...fields })).toBeNull()
})
