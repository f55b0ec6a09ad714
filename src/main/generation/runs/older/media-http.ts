/*
 * Connects media runs, audio and video, to the shared run client. The rules come from the protocol
 * modules and are gathered once in a constant table, since there is only one protocol to serve;
 * each client adds just its own options. What is decided here is when a returned handle belongs to
 * the request.
 */
import * as core from '#shared/models/protocols/run-v1/core.ts'
import { cleanError, type MediaRunError } from '#shared/models/protocols/run-v1/errors.ts'
import {
  cleanAck,
  cleanHandle,
  cleanQuote,
  cleanStop,
  type MediaRunAck,
  type MediaRunHandle,
  type MediaRunQuote,
  type MediaRunStopAck,
} from '#shared/models/protocols/run-v1/replies.ts'
import { assertPrepared, type MediaRunPrepared, QUOTE_HEADER, ROOT } from '#shared/models/protocols/run-v1/request.ts'
import { cleanStatus, type MediaRunStatus } from '#shared/models/protocols/run-v1/status.ts'
import { modelAccountDigest } from '#main/account/cloud/model-http/model-account.ts'
import { cleanResult, type MediaRunResult } from './media-results.ts'
import { createRunClient, type RunClient, type RunClientOptions, type RunProtocol } from './run-client.ts'

interface MediaRunRecords {
  readonly prepared: MediaRunPrepared
  readonly quote: MediaRunQuote
  readonly handle: MediaRunHandle
  readonly ack: MediaRunAck
  readonly stop: MediaRunStopAck
  readonly status: MediaRunStatus
  readonly result: MediaRunResult
  readonly error: MediaRunError
}

export type MediaRunHttp = RunClient<MediaRunRecords>

/**
 * The spread stands first, so the named members after it take precedence over core members of the
 * same name.
 */
const MEDIA_RUN: RunProtocol<MediaRunRecords> = {
  ...core,
  codePrefix: 'GENERATION_RUN_',
  path: ROOT,
  quoteHeader: QUOTE_HEADER,
  accountDigest: modelAccountDigest,
  assertPrepared,
  cleanQuote,
  cleanAck,
  cleanStop,
  cleanError,
  cleanStatus,
  cleanResult,
  // Both the run id and the media kind must match. A video handle returned for an audio request
  // with the right id still fails with IDENTITY.
  ownHandle(value, { body }) {
    const handle = cleanHandle(value)
    return handle.clientRunId === body.clientRunId && handle.mediaKind === body.mediaKind
      ? handle
      : core.fail('IDENTITY')
  },
}

/** `expectedAccountDigest` is a `modelAccountDigest`. */
export const createGenerationRunHttp = (options: RunClientOptions): MediaRunHttp => createRunClient(MEDIA_RUN, options)
