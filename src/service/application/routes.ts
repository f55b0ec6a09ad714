/*
 * Answers two GET requests of signed-in clients: which assistant roles there are, and whether a
 * newer version is on offer. `signedIn` checks the token before either runs, and the answers do
 * not depend on the account.
 */
import { APP_ID, type Sessions } from '../accounts/sessions.ts'
import { json, type Route, type ServiceRequest } from '../http/route.ts'
import type { Updates } from '../updates/updates.ts'
import { ASSISTANT_ROLES } from './roles.ts'

function roleCapabilities() {
  const managedRoleIds = ASSISTANT_ROLES.map((role) => role.roleId)
  return json({ ok: true, appId: APP_ID, catalogState: 'configured', managedRoleIds, roles: ASSISTANT_ROLES })
}

export interface ApplicationRoutesNeeds {
  readonly sessions: Sessions
  readonly updates: Pick<Updates, 'offerFor'>
}

export function applicationRoutes({ sessions, updates }: ApplicationRoutesNeeds): Route[] {
  function appVersion({ query }: ServiceRequest) {
    // A parameter left out of the query is null, and goes to `offerFor` and into the answer as
    // such.
    const [platform, currentVersion] = [query.get('platform'), query.get('currentVersion')]
    // Without an offer, whatever version asks is the newest.
    const nothing = { latestVersion: currentVersion, updateAvailable: false }
    const offer = updates.offerFor(platform, currentVersion) ?? nothing
    // `offer` is spread last, so its fields win over those of the same name before it.
    return json({ ok: true, appId: APP_ID, channel: query.get('channel'), platform, currentVersion, ...offer })
  }

  return [
    { method: 'GET', path: '/client/role-capabilities', answer: sessions.signedIn(roleCapabilities) },
    { method: 'GET', path: '/client/app-version', answer: sessions.signedIn(appVersion) },
  ]
}
