/*
 * Creates accounts and checks their passwords, of which only a salt and a scrypt hash are stored.
 * The first account and every registration go through `add`, which hashes, checks the name, and
 * then writes the account and its opening points in one transaction. Names are compared without
 * regard to case. Balances live in `billing` under the account's id, and whole points become micro
 * points on the way there.
 */
import { randomBytes, scrypt, timingSafeEqual } from 'node:crypto'
import { promisify } from 'node:util'
import { refusal } from '../http/route.ts'
import { type NextId, randomHex } from '../ids.ts'
import type { Store } from '../store.ts'
import { type Billing, toMicroPoints } from './billing.ts'

const FIRST_ACCOUNT = { username: 'creator', displayName: '本地创作者', role: 'developer', points: 10_000 } as const
const POINTS_OF_NEW_ACCOUNT = 1000
const MIN_PASSWORD_LENGTH = 8
const USERNAME_PATTERN = /^[\p{L}\p{N}._@-]{2,64}$/u

export interface Account {
  readonly id: string
  readonly username: string
  readonly displayName: string
  readonly role: 'developer' | 'member'
  readonly passwordSalt: string
  readonly passwordHash: string
}

export interface Credentials {
  readonly account: string
  readonly password: string
}

export interface Registration {
  readonly username: string
  readonly displayName: string
  readonly password: string
  readonly inviteCode: string
}

export interface Accounts {
  readonly inviteCode: string
  readonly byId: (id: string) => Account | undefined
  /** Every account has this many points from now on. */
  readonly setBalance: (points: number) => void
  /** Answers the credentials only when it made the account: the password is kept nowhere. */
  readonly ensureFirstAccount: () => Promise<Credentials | undefined>
  readonly register: (registration: Registration) => Promise<Account>
  readonly verify: (credentials: Credentials) => Promise<Account>
}

export interface AccountsNeeds {
  readonly store: Store
  readonly nextId: NextId
  readonly billing: Pick<Billing, 'balance' | 'grant'>
}

/**
 * Making and checking a password must use the same salt text and the same length of 32 bytes, or
 * no stored hash would match again.
 */
function hashPassword(password: string, salt: string): Promise<Buffer> {
  return promisify<string, string, number, Buffer>(scrypt)(password, salt, 32)
}

export function createAccounts({ store, nextId, billing }: AccountsNeeds): Accounts {
  const accounts = store.table<Account>('accounts')
  const invitations = store.table<string>('invitations')
  // Made once and then read from the table, so the code stays the same as long as the table keeps
  // it. It is in upper case because `register` raises what was typed before comparing.
  const inviteCode = invitations.get('reusable') ?? invitations.put('reusable', randomHex(5).toUpperCase())
  const byName = (name: string) => accounts.rows().find((row) => row.username.toLowerCase() === name.toLowerCase())

  async function add(who: Pick<Account, 'username' | 'displayName' | 'role'>, password: string, points: number) {
    const passwordSalt = randomHex(16)
    const passwordHash = (await hashPassword(password, passwordSalt)).toString('hex')
    // Checked after the hashing, because two registrations of one name can overlap during that
    // await. From here to the `put` nothing awaits, so the second one finds the row of the first.
    if (byName(who.username)) throw refusal(409, 'USERNAME_TAKEN', '这个账号已被注册，请换一个或直接登录。')
    return store.transaction(() => {
      const id = nextId('user')
      billing.grant(id, toMicroPoints(points))
      return accounts.put(id, { id, ...who, passwordSalt, passwordHash })
    })
  }

  return Object.freeze<Accounts>({
    inviteCode,
    byId: accounts.get,
    setBalance: (points) =>
      store.transaction(() => {
        // Grants add to a balance, so the difference is granted: to reach 100 points, an account
        // with 30 gets 70 and one with 250 gets -150.
        for (const { id } of accounts.rows()) billing.grant(id, toMicroPoints(points) - billing.balance(id))
      }),
    async ensureFirstAccount() {
      // An account of whatever name is enough to skip this.
      if (accounts.rows().length > 0) return undefined
      const { points, ...who } = FIRST_ACCOUNT
      // Twelve bytes give 16 characters in base64url. The caller has to pass them on, since after
      // this only the hash remains.
      const password = randomBytes(12).toString('base64url')
      await add(who, password, points)
      return { account: who.username, password }
    },
    async register({ username, displayName, password, inviteCode: given }) {
      // Tested before the other fields, so without a valid code the answer is 403 whatever they
      // hold.
      if (given.toUpperCase() !== inviteCode) throw refusal(403, 'INVITE_CODE_INVALID', '邀请码无效，请检查后重试。')
      if (!USERNAME_PATTERN.test(username)) {
        throw refusal(400, 'USERNAME_INVALID', '账号需为 2 到 64 个字符，只能包含文字、数字和 . _ @ -。')
      }
      if (password.length < MIN_PASSWORD_LENGTH) {
        throw refusal(400, 'PASSWORD_TOO_SHORT', `密码至少需要 ${MIN_PASSWORD_LENGTH} 位。`)
      }
      return add({ username, displayName, role: 'member' }, password, POINTS_OF_NEW_ACCOUNT)
    },
    async verify({ account: name, password }) {
      const account = byName(name)
      // An unknown name costs a hash too, so it takes about as long as a wrong password and ends
      // in the same 401.
      const hash = await hashPassword(password, account?.passwordSalt ?? '')
      // `timingSafeEqual` throws on buffers of unequal length. Both have 32 bytes here because
      // `add` stores the hex of the same `hashPassword`.
      if (account && timingSafeEqual(hash, Buffer.from(account.passwordHash, 'hex'))) return account
      throw refusal(401, 'INVALID_CREDENTIALS', '账号或密码不正确。')
    },
  })
}
