const PARENT_TASK_TOOLS = new Set(['Task', 'Agent']);

/** Whether a tool starts a sub-agent, whose own tool calls are then grouped under it. */
export function isParentTaskTool(toolName: string): boolean {
  return PARENT_TASK_TOOLS.has(toolName);
}
