import type { CloudSettings } from '#shared/models/cloud/cloud-settings.ts'
import { SESSION_EXPIRED } from './failures.ts'

const READ_QUERIES: Readonly<Record<string, readonly RegExp[]>> = {
  GET: [
    /^\/client\/(?:billing-details|model-catalog)$/,
    /^\/runtime\/v2\/generation-observation-capability$/,
    /^\/runtime\/v2\/generation-runs\/(?:tasks|by-client-id)\/[^/]+(?:\/(?:overview|result|mj-actions))?$/,
    /^\/runtime\/tasks\/[^/]+(?:\/result)?$/,
  ],
  POST: [/^\/runtime\/v2\/generation-price-bounds$/],
}

/** Whose read it is: a cloud block, or a connection that names its account by id. */
export interface CloudReader extends Pick<CloudSettings, 'baseUrl' | 'appId'> {
  readonly user?: CloudSettings['user']
  readonly accountId?: string
}

export interface ReadQueryOwner {
  readonly readQuery: <Value>(
    reader: CloudReader,
    read: (current: CloudSettings) => Promise<Value>,
    signal?: AbortSignal,
  ) => Promise<Value>
}

type Query<Reader, Value> = [
  reader: Reader,
  path: string,
  method: string,
  read: (current: Reader) => Promise<Value>,
  signal?: AbortSignal,
]

export interface ReadOwner {
  readonly installReadOwner: (owner: ReadQueryOwner) => void
  /** A read query runs with the latest credentials and once more after a renewal; anything else runs once as given. */
  readonly readCloudQuery: <Reader extends CloudReader, Value>(...query: Query<Reader, Value>) => Promise<Value>
  /** The same for reads that answer a raw response: a last 401 is handed back, not thrown. */
  readonly readHttpQuery: <Reader extends CloudReader, Answer extends { readonly status: number }>(
    ...query: Query<Reader, Answer>
  ) => Promise<Answer>
}

/** Requests that cost and change nothing, and may therefore be sent a second time. */
export function isReadQuery(path: string, method = 'GET'): boolean {
  const [pathname = ''] = path.split('?')
  return READ_QUERIES[method.toUpperCase()]?.some((pattern) => pattern.test(pathname)) ?? false
}

export function createReadOwner(): ReadOwner {
  let owner: ReadQueryOwner | undefined

  const readCloudQuery: ReadOwner['readCloudQuery'] = (reader, path, method, read, signal) => {
    if (!owner || !isReadQuery(path, method)) return read(reader)
    const readWith = (current: CloudSettings) =>
      read({ ...reader, ...current, ...(reader.accountId !== undefined && { accountId: current.user?.id }) })
    return owner.readQuery(reader, readWith, signal)
  }

  async function readHttpQuery<Reader extends CloudReader, Answer extends { readonly status: number }>(
    ...[reader, path, method, read, signal]: Query<Reader, Answer>
  ): Promise<Answer> {
    const refusedAnswers = new Map<unknown, Answer>()
    async function readOrFail(current: Reader): Promise<Answer> {
      const answer = await read(current)
      if (answer.status !== 401) return answer
      const failure = Object.assign(new Error(SESSION_EXPIRED), { statusCode: 401, code: 'AUTH_REQUIRED' })
      refusedAnswers.set(failure, answer)
      throw failure
    }
    try {
      return await readCloudQuery(reader, path, method, readOrFail, signal)
    } catch (failure) {
      const answer = refusedAnswers.get(failure)
      if (answer) return answer
      throw failure
    }
  }

  return Object.freeze<ReadOwner>({
    installReadOwner(installed) {
      owner = installed
    },
    readCloudQuery,
    readHttpQuery,
  })
}
