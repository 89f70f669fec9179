import type { PermissionRequest } from '@orvik/shared/protocol/messages';
import type { WindowMessage } from '../../app/session/types.ts';

/** What a request is about, in the agent's own words where it gave some. The command stands in the card by itself. */
export function describeRequest(request: PermissionRequest, messages: readonly WindowMessage[]): string {
  const { requestId, description, command } = request;
  const call = messages.findLast(({ toolUseId }) => toolUseId && requestId === `perm-${toolUseId}`);
  if (!command || !description.endsWith(command)) return description;
  const reason = description.slice(0, -command.length).replace(/(?:^| · )\p{L}+: $/u, '');
  return [reason, call?.toolIntent].filter(Boolean).join(' · ');
}
