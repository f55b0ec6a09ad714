/**
 * Turns the reason for a refused link into the text shown to the user; a reason without an entry,
 * such as "invalid-ports", gets the general text.
 */
const NOT_A_TARGET = '这个节点不能接入'
const NOT_CAPABLE = '当前素材不符合该节点能力'

const MESSAGES = new Map([
  ['reference-limit', '参考数量已达上限'],
  ['duplicate', '已经连接'],
  ['self', '不能连接自身'],
  ['unsupported-target', NOT_A_TARGET],
  ['missing-target', NOT_A_TARGET],
  ['missing-source', '上游节点不可用'],
  ['missing-row', '这一行已经不存在'],
  ['ports-disabled', '当前表格已隐藏行连接'],
  ['unsupported-capability', NOT_CAPABLE],
  ['unsupported-source', NOT_CAPABLE],
])

export const connectionRejectionMessage = (reason = ''): string => MESSAGES.get(reason) ?? '当前连接不受支持'
