/** Said by the page of a node that was not made, and kept by the main process as it is. */
export const CONFIGURATION_SNAPSHOT_CHANGED_SUMMARY =
  '当前节点配置已经更新，本次没有创建节点。请在下一项任务中重新读取节点设置后再试。'
