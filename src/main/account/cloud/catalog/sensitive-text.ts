// Texts that would tell a page about suppliers, prices, routes, keys or hosts. The texts come from outside, so
// every pattern is bounded or starts only at the edge of a run: the time stays linear in their length.

const HOST_LABEL = '[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?'

const SENSITIVE_PATTERNS = {
  serviceWord: /provider|authorization|billing|price|upstream|base\s*url/i,
  servicePair:
    /(?:api|access|secret|private)[_\s-]*key|(?:access|refresh)[_\s-]*token|cost[_\s-]*points|route[_\s-]*id/i,
  address: /(?:https?|wss?|ftp):\/\/[^\s"'<>]/i,
  bearer: /\bbearer\s+[\w.~+/=-]{4}/i,
  webToken: /\bjwt\b|(?<![\w-])(?=[\w-]*?\beyJ[\w-]{5})[\w-]+\.[\w-]{5,}\.[\w-]{5}/i,
  publishedKey:
    /\b(?:sk-[\w-]{5}|AIza[\w-]{10}|A[KS]IA[A-Z0-9]{12,}\b|gh[pousr]_[A-Za-z0-9]{10}|github_pat_\w{10}|xox[abprs]-[A-Za-z0-9-]{8})/,
  supplier:
    /\b(?:(?:azure)?openai|anthropic|claude|gemini|mimo|grsai|comfly|midjourney|kling|seedance|sora|suno|minimax|deepseek|llama)\b/i,
  chineseSupplier: /小米|时识科技|可灵|火山引擎|阿里云|腾讯云|豆包|通义|智谱/,
  chineseAssignment:
    /(?:供应商|上游模型|上游|模型密钥|接口密钥|访问密钥|接口地址|基础地址|价格|计费|扣费)\s*[:：=]\s*\S/,
  versionedName:
    /(?<![a-z0-9])[a-z][a-z0-9]{1,31}(?:\d+\.\d+(?!\d)|[-_]\d+(?:\.\d+(?!\d)|[a-z]+(?![a-z])))[\w.-]{0,32}(?![a-z0-9])/i,
  hostName: new RegExp(`(?<![a-z0-9])(?:${HOST_LABEL}\\.){2}[a-z]{2,63}(?![a-z0-9])`, 'i'),
}

const MAX_FIELD_NAME_LENGTH = 65
const SENSITIVE_KEY_ENDING = /^$|^route$|(?:key|keyid|keyname|fee|routeid)$/
const SENSITIVE_KEY_PART =
  /provider|baseurl|endpoint|upstream|model|price|billing|billable|cost|charge|currency|amount|credential|password|secret|token|supplier|vendor|routing/

function isSensitiveRoleCapabilityKey(name: string): boolean {
  const key = name.replace(/[^a-z0-9]/gi, '').toLowerCase()
  return SENSITIVE_KEY_ENDING.test(key) || SENSITIVE_KEY_PART.test(key)
}

function assignsSensitiveField(text: string): boolean {
  // Each piece but the last stands before a ":" or "=" that has something after it.
  const pieces = text.split(/[:=](?=\s*\S)/).slice(0, -1)
  return pieces.some((piece) => {
    const name = /[a-z][\w\s-]*$/i.exec(piece.trimEnd().slice(-MAX_FIELD_NAME_LENGTH))
    return name !== null && isSensitiveRoleCapabilityKey(name[0])
  })
}

export function isSensitiveText(value: unknown): boolean {
  if (typeof value !== 'string') return false
  return Object.values(SENSITIVE_PATTERNS).some((pattern) => pattern.test(value)) || assignsSensitiveField(value)
}
