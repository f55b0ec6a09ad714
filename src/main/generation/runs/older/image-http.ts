/*
 * Adapts the image run protocol to the shared run client. The protocol name selects a contract,
 * the contract yields the result checks, and both are merged into the one set of functions that
 * createRunClient works with. The client therefore holds no image rules of its own.
 */
import { createImageContract } from '#shared/models/protocols/image-run/contract.ts'
import type { ImageRunProtocol } from '#shared/models/protocols/image-run/core.ts'
import type { ImageRunError } from '#shared/models/protocols/image-run/errors.ts'
import type {
  ImageRunAck,
  ImageRunHandle,
  ImageRunQuote,
  ImageRunStopAck,
} from '#shared/models/protocols/image-run/replies.ts'
import type { PreparedImageRun } from '#shared/models/protocols/image-run/request.ts'
import type { ImageRunStatus } from '#shared/models/protocols/image-run/status.ts'
import { accountDigest } from '#main/platform/http/guarded-request.ts'
import { createImageResultContract, type ImageRunResult } from './image-results.ts'
import { createRunClient, type RunClient, type RunClientOptions, type RunProtocol } from './run-client.ts'

interface ImageRunRecords {
  readonly prepared: PreparedImageRun
  readonly quote: ImageRunQuote
  readonly handle: ImageRunHandle
  readonly ack: ImageRunAck
  readonly stop: ImageRunStopAck
  readonly status: ImageRunStatus
  readonly result: ImageRunResult
  readonly error: ImageRunError
}

export type ImageRunHttp = RunClient<ImageRunRecords>

/**
 * Takes an unknown value because createImageContract does the checking: an undefined protocol
 * fails with PROTOCOL.
 */
export function imageCodec(protocol: unknown) {
  const contract = createImageContract(protocol)
  const { path, quoteHeader } = contract
  return Object.freeze({ contract, results: createImageResultContract(contract), path, quoteHeader })
}

/** `expectedAccountDigest` is the image runs' own `accountDigest`. */
export function createImageRunHttp(options: RunClientOptions & { readonly protocol: ImageRunProtocol }): ImageRunHttp {
  const { contract, results } = imageCodec(options.protocol)
  // The contract is spread first, so the members written after it win where names coincide.
  const protocol: RunProtocol<ImageRunRecords> = {
    ...contract,
    codePrefix: 'IMAGE_RUN_',
    accountDigest,
    cleanStatus: results.cleanStatus,
    // The prepared request is dropped here, because an image result is checked against its status
    // alone.
    cleanResult: (value, status, _prepared, live) => results.cleanResult(value, status, live),
    // A well-formed handle is not enough. One that names 'run:2' in answer to 'run:1' is refused
    // with IDENTITY.
    ownHandle(value, { body }) {
      const handle = contract.cleanHandle(value)
      return handle.clientRunId === body.clientRunId ? handle : contract.fail('IDENTITY')
    },
  }
  return createRunClient(protocol, options)
}
