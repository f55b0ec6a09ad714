/*
 * Sends GET requests for the one account that expectedAccountDigest stands for and returns the
 * status with the parsed body. get reads the connection, checks it, sends under a time limit, then
 * reads the connection again before it parses. checkAccount tests the app and the digest without
 * sending anything.
 */
import { fail, parse } from '#shared/models/protocols/run-v2/core.ts'
import type { UnknownRecord } from '#shared/kit/values.ts'
import { withTimeLimit } from '#shared/kit/waiting.ts'
import {
  type AccountAccess,
  modelAccountDigest,
  type ModelConnection,
  sendOnce,
} from '#main/account/cloud/model-http/model-account.ts'
import { checkOrigin } from '#main/platform/http/guarded-request.ts'
import { exchangeJson, isOwnConnection } from '../run/json-exchange.ts'

const TIME_LIMIT_MS = 15_000

export interface ActionReply {
  readonly status: number
  readonly body: UnknownRecord
}

/** Reads for one account, fenced before and after: a switch in between must not mix two accounts' answers. */
export function createActionRequests(access: AccountAccess) {
  const { readConnection, expectedAccountDigest, allowLoopback = false, readHttpQuery = sendOnce } = access
  const isExpected = (connection: ModelConnection) => modelAccountDigest(connection) === expectedAccountDigest

  function originOf(connection: ModelConnection): string {
    const origin = checkOrigin(connection.baseUrl, allowLoopback)
    return isOwnConnection(connection, connection.appId, expectedAccountDigest) ? origin : fail('ACCOUNT')
  }

  async function get(path: string, maxBytes: number, stop?: AbortSignal): Promise<ActionReply> {
    const connection = await readConnection()
    // The origin is thrown away here: the call makes a wrong origin or account fail before the
    // timer starts. send checks again, because the connection it is handed need not be this one.
    originOf(connection)
    return withTimeLimit(TIME_LIMIT_MS, stop, async (signal) => {
      const send = (current: ModelConnection) =>
        exchangeJson({
          url: originOf(current) + path,
          method: 'GET',
          accessToken: current.accessToken,
          maxBytes,
          signal,
          mayBeCached: !path.startsWith('/runtime/'),
          refuseReply: () => fail('ACTION_HTTP_RESPONSE'),
        })
      const { status, bytes } = await readHttpQuery(connection, path, 'GET', send, signal)
      // The second read comes after the reply, so an account switched during the exchange fails
      // here, before the bytes are parsed.
      if (signal.aborted || !isExpected(await readConnection())) fail('ACTION_ACCOUNT')
      return { status, body: parse(bytes, maxBytes) }
    })
  }

  async function checkAccount(appId: string): Promise<void> {
    const connection = await readConnection()
    if (connection.appId !== appId || !isExpected(connection)) fail('ACCOUNT')
  }

  return Object.freeze({ get, checkAccount })
}
